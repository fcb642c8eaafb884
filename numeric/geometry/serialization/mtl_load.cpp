/*
 * Reads the text of an MTL library into a tree of materials, each under the hash of its name.
 * LoadMtl hands ReadWavefront the table of statements and an MtlReader, whose Read takes what
 * follows a keyword. The order of statements matters: newmtl chooses the material that the
 * properties after it are written to, until the next one.
 */
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/serialization/formats.hpp"
#include "numeric/geometry/serialization/wavefront_scanner.hpp"

namespace orvan::numeric::geometry
{

using namespace rt::bits;
using namespace rt::bits::ttree;

namespace
{

template <int Least, int Most = Least>
bool TakeNumbers(WavefrontScanner& text)
{
    int count = 0;
    while (count < Most && text.TakeNumber<float>())
        ++count;
    return count >= Least;
}

bool TakeSize(WavefrontScanner& text)
{
    return text.TakeNumber<unsigned>().has_value();
}

template <const auto& Words>
bool TakeOneOf(WavefrontScanner& text)
{
    return std::ranges::any_of(Words, [&](const char* word) { return text.Take(word); });
}

constexpr const char* kSwitch[] = {"on", "off"};
constexpr const char* kChannels[] = {"r", "g", "b", "m", "l", "z"};
constexpr const char* kReflections[] = {"sphere",    "cube_top",  "cube_bottom", "cube_front",
                                        "cube_back", "cube_left", "cube_right"};

/// What may stand before the file name of a texture.
constexpr struct
{
    const char* name;
    bool (*takeValue)(WavefrontScanner& text);
} kTextureOptions[] = {
    {"-bm", TakeNumbers<1>},
    {"-mm", TakeNumbers<2>},
    {"-texres", TakeSize},
    {"-blendu", TakeOneOf<kSwitch>},
    {"-blendv", TakeOneOf<kSwitch>},
    {"-cc", TakeOneOf<kSwitch>},
    {"-clamp", TakeOneOf<kSwitch>},
    {"-o", TakeNumbers<1, 3>},
    {"-s", TakeNumbers<1, 3>},
    {"-t", TakeNumbers<1, 3>},
    {"-imfchan", TakeOneOf<kChannels>},
    {"-type", TakeOneOf<kReflections>},
};

enum class Kind
{
    Material,
    Color,
    Number,
    Texture,
    // Known but not kept: Read passes over the line and returns true, as for a statement it could
    // use.
    Dropped,
};

struct Statement
{
    std::string_view keyword;
    Kind kind;
    std::string_view next = ""; ///< a second keyword
};

// A keyword may have several rows, told apart by what Read returns: for "Ka spectral" the color
// row finds no number and returns false, while the row with that second keyword takes the line.
constexpr Statement kStatements[] = {
    {"newmtl", Kind::Material},   {"Ka", Kind::Color},
    {"Kd", Kind::Color},          {"Ks", Kind::Color},
    {"Tf", Kind::Color},          {"Ke", Kind::Color},
    {"d", Kind::Number},          {"Ns", Kind::Number},
    {"Ni", Kind::Number},         {"Km", Kind::Number},
    {"map_Ka", Kind::Texture},    {"map_Kd", Kind::Texture},
    {"map_Ks", Kind::Texture},    {"map_Ns", Kind::Texture},
    {"map_Pm", Kind::Texture},    {"map_Pr", Kind::Texture},
    {"map_D", Kind::Texture},     {"map_d", Kind::Texture},
    {"disp", Kind::Texture},      {"decal", Kind::Texture},
    {"bump", Kind::Texture},      {"refl", Kind::Texture},
    {"map_refl", Kind::Texture},  {"map_Kn", Kind::Texture},
    {"map_Bump", Kind::Texture},  {"map_bump", Kind::Texture},
    {"#", Kind::Dropped},         {"Ka", Kind::Dropped, "spectral"},
    {"Ka", Kind::Dropped, "xyz"}, {"Kd", Kind::Dropped, "spectral"},
    {"Kd", Kind::Dropped, "xyz"}, {"Ks", Kind::Dropped, "spectral"},
    {"Ks", Kind::Dropped, "xyz"}, {"Tf", Kind::Dropped, "spectral"},
    {"Tf", Kind::Dropped, "xyz"}, {"illum", Kind::Dropped},
    {"sharpness", Kind::Dropped}, {"d", Kind::Dropped, "-halo"},
    {"map_aat", Kind::Dropped},
};

// Must stay where it is while it reads, since material_ may point to its own nameless_, and a copy
// would still write to the original.
class MtlReader
{
public:
    bool Read(const Statement& statement, WavefrontScanner& text)
    {
        if (!text.Take(statement.next))
            return false;
        switch (statement.kind)
        {
        case Kind::Color:
            return ReadColor(statement.keyword, text);
        case Kind::Number:
            return ReadNumber(statement.keyword, text);
        case Kind::Texture:
            ReadTexture(statement.keyword, text);
            break;
        case Kind::Material:
            BeginMaterial(text.TakeLine());
            break;
        case Kind::Dropped:
            text.TakeLine();
        }
        return true;
    }

    TagTree materials;

private:
    /// A later material of the same name takes the place of an earlier one.
    void BeginMaterial(std::string_view name)
    {
        // Nothing else adds to materials, and the pointer is renewed here, so material_ isn't left
        // behind if the tree moves its nodes.
        material_ = &Merge(materials, std::to_string(HashText(name)));
        *material_ = TagTree();
        MergeAssign(*material_, tags::kTitle, name);
    }

    bool ReadColor(std::string_view keyword, WavefrontScanner& text)
    {
        // Three numbers are a color, one is a gray: "Kd 0.5" gives 0.5 for r, g and b. The second
        // attempt relies on TakeVector to leave the text alone when it fails.
        std::optional<Vector3> color = text.TakeVector();
        if (!color)
        {
            const auto gray = text.TakeFloat();
            if (!gray)
                return false;
            color = {*gray, *gray, *gray};
        }
        // Fetched only now, as Property creates what it doesn't find, and a bad color is to leave
        // no empty entry. Clearing it lets a repeated statement replace the earlier color.
        TagTree& property = Property(keyword);
        property = TagTree();
        DocComposer{property}("r", color->x)("g", color->y)("b", color->z);
        return true;
    }

    bool ReadNumber(std::string_view keyword, WavefrontScanner& text)
    {
        const auto number = text.TakeFloat();
        if (number)
            Assign(Property(keyword), *number);
        return number.has_value();
    }

    void ReadTexture(std::string_view keyword, WavefrontScanner& text)
    {
        for (const auto& option : kTextureOptions)
        {
            if (text.Try([&](WavefrontScanner& attempt)
                         { return attempt.Take(option.name) && option.takeValue(attempt); }))
                break;
        }
        // All that is left is the file name, so blanks within it stay.
        Assign(Property(keyword), text.TakeLine());
    }

    TagTree& Property(std::string_view keyword)
    {
        return Merge(*material_, tags::kWavefrontProperties / keyword);
    }

    TagTree nameless_; // what stands before the first material, which is dropped
    TagTree* material_ = &nameless_;
};

} // namespace

TagTree LoadMtl(std::string_view text, const TagTree& options)
{
    CheckIsText(text);
    MtlReader reader;
    ReadWavefront(text, kStatements, reader, Find(options, Tag("Errors") / "Syntax"));
    // A member isn't moved by a plain return, so without std::move the tree would be copied.
    return std::move(reader.materials);
}

} // namespace orvan::numeric::geometry
