/*
 * Parses OBJ text into an ObjMesh and lets that build the document. For each statement
 * ObjReader::Read takes the values: vertex data is appended to the lists of the mesh, while a face
 * goes to AddFace at once, which resolves its references against the vertices read so far.
 * Statements must therefore arrive in the order of the text. g and usemtl begin a new component,
 * to which the faces after them belong.
 */
#include "numeric/geometry/serialization/formats.hpp"
#include "numeric/geometry/serialization/obj_mesh.hpp"
#include "numeric/geometry/serialization/wavefront_scanner.hpp"
#include "runtime/bits/container/ttree/navigation.hpp"

namespace orvan::numeric::geometry
{

using namespace rt::bits;

namespace
{

enum class Kind
{
    Position,
    Texcoord,
    Normal,
    Face,
    Comment,
    Group,
    Material,
    Library,
    // Known statements that have no place in the document; their text is passed over and counts as
    // read.
    Dropped,
};

struct Statement
{
    std::string_view keyword;
    Kind kind;
};

constexpr Statement kStatements[] = {
    {"v", Kind::Position},         {"vt", Kind::Texcoord},
    {"vn", Kind::Normal},          {"f", Kind::Face},
    {"#", Kind::Comment},          {"g", Kind::Group},
    {"usemtl", Kind::Material},    {"mtllib", Kind::Library},
    {"vp", Kind::Dropped},         {"cstype", Kind::Dropped},
    {"deg", Kind::Dropped},        {"bmat", Kind::Dropped},
    {"step", Kind::Dropped},       {"p", Kind::Dropped},
    {"l", Kind::Dropped},          {"curv", Kind::Dropped},
    {"surf", Kind::Dropped},       {"parm", Kind::Dropped},
    {"trim", Kind::Dropped},       {"hole", Kind::Dropped},
    {"scrv", Kind::Dropped},       {"sp", Kind::Dropped},
    {"end", Kind::Dropped},        {"con", Kind::Dropped},
    {"s", Kind::Dropped},          {"mg", Kind::Dropped},
    {"o", Kind::Dropped},          {"bevel", Kind::Dropped},
    {"c_interp", Kind::Dropped},   {"d_interp", Kind::Dropped},
    {"lod", Kind::Dropped},        {"usemap", Kind::Dropped},
    {"shadow_obj", Kind::Dropped}, {"trace_obj", Kind::Dropped},
    {"ctech", Kind::Dropped},      {"stech", Kind::Dropped},
    {"call", Kind::Dropped},       {"csh", Kind::Dropped},
};

class ObjReader
{
public:
    explicit ObjReader(const TagTree& options) : mesh_(options) {}

    // Returns false if the values after the keyword don't fit; the mesh has then got nothing from
    // the statement.
    bool Read(const Statement& statement, WavefrontScanner& text)
    {
        switch (statement.kind)
        {
        case Kind::Position:
            return ReadPosition(text);
        case Kind::Texcoord:
            return ReadTexcoord(text);
        case Kind::Normal:
            return ReadNormal(text);
        case Kind::Face:
            return ReadFace(text);
        case Kind::Comment:
            mesh_.comments.push_back(text.TakeLine());
            break;
        case Kind::Group:
            // The material carries on when a name is given, and the name when a material is: after
            // "g wheel" and "usemtl rubber", faces belong to the component wheel with the material
            // rubber.
            mesh_.BeginComponent(text.TakeLine(), std::nullopt);
            break;
        case Kind::Material:
            mesh_.BeginComponent(std::nullopt, text.TakeLine());
            break;
        case Kind::Library:
            mesh_.libraries.push_back(text.TakeLine());
            break;
        case Kind::Dropped:
            text.TakeLine();
        }
        return true;
    }

    TagTree Build() { return mesh_.Build(); }

private:
    bool ReadPosition(WavefrontScanner& text)
    {
        const auto position = text.TakeVector();
        if (!position)
            return false;
        // A fourth number is the weight by which the others are divided: "v 2 4 6 2" is the
        // position (1, 2, 3). Without it the weight is 1.
        const float w = text.TakeFloat().value_or(1);
        mesh_.positions.push_back(*position * (1 / w));
        return true;
    }

    bool ReadTexcoord(WavefrontScanner& text)
    {
        const auto u = text.TakeFloat();
        if (!u)
            return false;
        const auto v = text.TakeFloat();
        if (v)
            text.TakeFloat(); // the depth of a solid texture
        mesh_.texcoords.push_back({*u, v.value_or(0)});
        return true;
    }

    bool ReadNormal(WavefrontScanner& text)
    {
        const auto normal = text.TakeVector();
        if (normal)
            mesh_.normals.push_back(*normal);
        return normal.has_value();
    }

    /// Reads corners of the forms v, v/vt, v//vn and v/vt/vn, also with slashes behind which nothing follows.
    bool ReadFace(WavefrontScanner& text)
    {
        // Being a member, the list reuses its memory from face to face, so the corners of the last
        // face must go first.
        face_.clear();
        while (const auto position = text.TakeNumber<int>())
        {
            ObjCorner& corner = face_.emplace_back();
            corner.position = *position;
            // For 3//7 the first call takes a slash and finds no number, so texcoord stays empty,
            // and the second takes the other slash and the 7.
            if (TakeReference(text, corner.texcoord))
                TakeReference(text, corner.normal);
        }
        // AddFace asserts at least three corners, so shorter faces must end here.
        if (face_.size() < 3)
            return false;
        mesh_.AddFace(face_);
        return true;
    }

    /// Takes a slash and the reference that may stand right behind it.
    static bool TakeReference(WavefrontScanner& text, std::optional<int>& target)
    {
        if (!text.rest.starts_with('/'))
            return false;
        text.rest.remove_prefix(1);
        // Reads from rest directly, as blanks must not be passed over: in "1/ 2/ 3/" the 2 would
        // become the texcoord of the first corner.
        target = str::TakeNumber<int>(text.rest);
        return true;
    }

    ObjMesh mesh_;
    std::vector<ObjCorner> face_;
};

} // namespace

TagTree LoadObj(std::string_view text, const TagTree& options)
{
    CheckIsText(text);
    ObjReader reader(options);
    ReadWavefront(text, kStatements, reader, Find(options, Tag("Errors") / "Syntax"));
    return reader.Build();
}

} // namespace orvan::numeric::geometry
