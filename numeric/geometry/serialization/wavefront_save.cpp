#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/serialization/formats.hpp"
#include "numeric/geometry/serialization/line_writer.hpp"
#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/error/error.hpp"

#include <algorithm>
#include <unordered_set>

namespace orvan::numeric::geometry
{

using namespace rt;
using namespace rt::bits;
using namespace rt::bits::ttree;

namespace
{

/// The name of a mesh's material in both files. A mesh without a library of its own may have textures, which
/// tell its material from others of the same name.
std::optional<std::string> MakeMaterialName(const TagTree& mesh)
{
    const auto material = FetchOptional<std::string>(mesh, kMaterial);
    if (Find(mesh, kMaterialLibrary))
        return material;

    std::uint64_t hash = 0;
    for (const auto& [tag, texture] : FindOr(mesh, kUvProperties))
    {
        hash = CombineHash(hash, HashText(Text(Resolve(texture, "Sampler"))));
        hash = CombineHash(hash, HashText(Text(Resolve(texture, "Texture"))));
    }
    if (hash == 0)
        return material;
    return material.value_or("textured") + "_" + std::to_string(hash);
}

/// A keyword, and its value if there is one.
void WriteStatement(LineWriter& lines, std::string_view keyword, std::string_view value)
{
    lines.Begin(keyword);
    if (!value.empty())
        lines.Begin(value);
    lines.Write();
}

/// The elements of one kind that the corners of a mesh refer to. A component has its own ones, or else its
/// vertices stand for vertices of the whole mesh.
struct Elements
{
    std::size_t size = 0;
    std::size_t first = 0; ///< how many stand before them in the file
    const Array<int, IndicesTag>* mapping = nullptr;

    /// The number that a corner's element has in the file, where the first one is 1.
    std::size_t NumberOf(int corner) const
    {
        auto index = static_cast<std::size_t>(corner);
        if (mapping)
            index = static_cast<std::size_t>(mapping->at(index));
        CheckIndex(index, size);
        return first + index + 1;
    }
};

/// The numbers of a corner's elements; 0 for none.
struct Corner
{
    std::size_t position;
    std::size_t texcoord;
    std::size_t normal;

    friend std::string& CoerceTo(std::string& target, const Corner& corner)
    {
        str::CoerceTo(target, corner.position);
        if (corner.texcoord != 0)
            str::CoerceTo(target += '/', corner.texcoord);
        else if (corner.normal != 0)
            target += '/';
        if (corner.normal != 0)
            str::CoerceTo(target += '/', corner.normal);
        return target;
    }
};

struct StreamSizes
{
    std::size_t positions;
    std::size_t texcoords;
    std::size_t normals;
};

class ObjWriter
{
public:
    explicit ObjWriter(ByteSink& sink) : lines_(sink) {}

    void Write(const TagTree& mesh, const std::string& library)
    {
        WriteComments(mesh);
        const StreamSizes sizes = WriteStreams(mesh);
        if (const TagTree* const components = Find(mesh, kComponents))
            WriteComponents(*components, sizes, library);
        else if (const auto* const triangles = TryFetch(mesh, kTriangles))
        {
            if (!library.empty())
            {
                WriteStatement(lines_, "mtllib", library);
                if (const auto material = MakeMaterialName(mesh))
                    WriteStatement(lines_, "usemtl", *material);
            }
            lines_.Write(kSmoothing);
            WriteFaces(*triangles, {sizes.positions}, {sizes.texcoords}, {sizes.normals});
        }
    }

private:
    static constexpr const char* kSmoothing = "s 1";

    void WriteComponents(const TagTree& components, const StreamSizes& shared, const std::string& library)
    {
        StreamSizes written = shared;
        std::string lastLibrary;
        std::string lastMaterial;
        int ordinal = 0;
        for (const auto& [tag, component] : components)
        {
            WriteComments(component);
            std::string ownLibrary = FetchOr(component, kMaterialLibrary, library);
            std::string material = MakeMaterialName(component).value_or("");
            if (ownLibrary != lastLibrary)
                WriteStatement(lines_, "mtllib", ownLibrary);
            if (ownLibrary != lastLibrary || material != lastMaterial)
                WriteStatement(lines_, "usemtl", material);
            lastLibrary = std::move(ownLibrary);
            lastMaterial = std::move(material);
            lines_.Write("g", tag.empty() ? "Component" + std::to_string(ordinal) : std::string(tag));
            lines_.Write(kSmoothing);
            ++ordinal;

            const StreamSizes own = WriteStreams(component);
            const auto* const mapping = TryFetch(component, kVertexMapping);
            const auto select = [&](std::size_t StreamSizes::*kind) -> Elements
            {
                if (own.*kind > 0)
                    return {own.*kind, written.*kind};
                if (mapping)
                    return {shared.*kind, 0, mapping};
                return {};
            };
            const Elements positions = select(&StreamSizes::positions);
            if (positions.size == 0)
                ORVAN_RAISE(AccessError, "positions are not deducable for the component");
            WriteFaces(Fetch(component, kTriangles), positions, select(&StreamSizes::texcoords),
                       select(&StreamSizes::normals));

            written.positions += own.positions;
            written.texcoords += own.texcoords;
            written.normals += own.normals;
        }
    }

    void WriteComments(const TagTree& mesh)
    {
        for (const auto& [tag, comment] : FindOr(mesh, kComments))
            lines_.Write("#" + std::string(Text(comment)));
    }

    StreamSizes WriteStreams(const TagTree& mesh)
    {
        const auto write = [&](const char* keyword, const auto* stream) -> std::size_t
        {
            if (!stream)
                return 0;
            for (const auto& element : *stream)
                lines_.Write(keyword, element);
            return stream->size();
        };
        const std::size_t positions = write("v", TryFetch(mesh, kPositions));
        const std::size_t texcoords = write("vt", TryFetch(mesh, kUv0s));
        const std::size_t normals = write("vn", TryFetch(mesh, kNormals));
        return {positions, texcoords, normals};
    }

    void WriteFaces(const Array<Triangle, TrianglesTag>& triangles, const Elements& positions,
                    const Elements& texcoords, const Elements& normals)
    {
        const auto makeCorner = [&](int corner) -> Corner
        {
            return {positions.NumberOf(corner), texcoords.size > 0 ? texcoords.NumberOf(corner) : 0,
                    normals.size > 0 ? normals.NumberOf(corner) : 0};
        };
        for (const auto& [a, b, c] : triangles)
            lines_.Write("f", makeCorner(a), makeCorner(b), makeCorner(c));
    }

    LineWriter lines_;
};

} // namespace

void SaveObj(ByteSink& sink, const TagTree& mesh, const std::string& library)
{
    ObjWriter(sink).Write(mesh, library);
}

void SaveObj(ByteSink& sink, const TagTree& mesh)
{
    SaveObj(sink, mesh, FetchOr(mesh, kMaterialLibrary, std::string()));
}

void SaveMtl(ByteSink& sink, const TagTree& mesh)
{
    LineWriter lines(sink);
    std::unordered_set<std::string> written;
    const auto writeMaterial = [&](const TagTree& owner)
    {
        const auto name = MakeMaterialName(owner);
        if (!name || !written.insert(*name).second)
            return;
        WriteStatement(lines, "newmtl", *name);
        lines.Write("illum 0\nKd 1.0 1.0 1.0");
        for (const auto& [tag, texture] : FindOr(owner, kUvProperties))
            WriteStatement(lines, Text(Resolve(texture, "Sampler")), Text(Resolve(texture, "Texture")));
    };

    writeMaterial(mesh);
    for (const auto& [tag, component] : FindOr(mesh, kComponents))
        writeMaterial(component);
}

bool NeedsMaterialLibrary(const TagTree& mesh)
{
    const auto needsLibrary = [](const TagTree& owner)
    {
        return !Find(owner, kMaterialLibrary) &&
               (Find(owner, kMaterial) || FindOr(owner, kUvProperties).Size() > 0);
    };
    return needsLibrary(mesh) || std::ranges::any_of(FindOr(mesh, kComponents), [&](const auto& component)
                                                     { return needsLibrary(component.tree); });
}

} // namespace orvan::numeric::geometry
