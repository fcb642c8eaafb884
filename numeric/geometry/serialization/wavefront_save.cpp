#include "numeric/geometry/parts.hpp"
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/serialization/formats.hpp"
#include "numeric/geometry/serialization/line_writer.hpp"
#include "numeric/geometry/serialization/wavefront_scanner.hpp"
#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/error/error.hpp"

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <unordered_set>

namespace orvan::numeric::geometry
{

using namespace rt;
using namespace rt::bits;
using namespace rt::bits::ttree;

namespace
{

/// The mesh or its component, whichever names the libraries that have the component's material; null if
/// neither does. A mesh that was read knows the materials of its libraries, but not textures that were added
/// since.
const TagTree* FindLibraryOwner(const TagTree& mesh, const TagTree& component)
{
    if (Find(component, kMaterialLibrary))
        return &component;
    const TagTree* const material = Find(component, kMaterial);
    const bool isKnown = Find(mesh, kMaterialLibrary) && material && Find(mesh, kFabrics / Text(*material));
    const bool hasTextures = FindOr(component, kUvProperties).Size() > 0;
    return isKnown && !hasTextures ? &mesh : nullptr;
}

/// The stored name of a material. A reader of OBJ files stores its hash, and the name among the mesh's
/// materials.
std::optional<std::string> FetchMaterialName(const TagTree& mesh, const TagTree& component)
{
    const auto stored = FetchOptional<std::string>(component, kMaterial);
    if (!stored)
        return std::nullopt;
    const auto title = FetchOptional<std::string>(mesh, kFabrics / *stored / tags::kTitle);
    return title && std::to_string(HashText(*title)) == *stored ? title : stored;
}

/// The name of a component's material in both files; the mesh may be its own component. One without a library
/// of its own may have textures, which tell its material from others of the same name.
std::optional<std::string> MakeMaterialName(const TagTree& mesh, const TagTree& component)
{
    const auto material = FetchMaterialName(mesh, component);
    if (Find(component, kMaterialLibrary))
        return material;

    std::uint64_t hash = 0;
    for (const auto& [tag, texture] : FindOr(component, kUvProperties))
    {
        hash = CombineHash(hash, HashText(Text(Resolve(texture, tags::kSampler))));
        hash = CombineHash(hash, HashText(Text(Resolve(texture, tags::kTexture))));
    }
    if (hash == 0)
        return material;
    return material.value_or("textured") + "_" + std::to_string(hash);
}

/// A text with blanks for line breaks, behind which it would be read as another statement.
std::string MakeLine(std::string text)
{
    std::ranges::replace(text, '\n', ' ');
    std::ranges::replace(text, '\r', ' ');
    return text;
}

/// A keyword, and its value if there is one.
void WriteStatement(LineWriter& lines, std::string_view keyword, std::string_view value)
{
    std::string line(keyword);
    if (!value.empty())
        line.append(" ").append(value);
    lines.Write(MakeLine(std::move(line)));
}

constexpr std::string_view kPlainMaterial[] = {"illum 0", "Kd 1.0 1.0 1.0"};

/// A material as it stands in a library, up to the next one.
struct MaterialText
{
    std::string name;
    std::string_view text;

    /// Whether it was written here for a component with textures, whose hash ends its name, and is unchanged.
    bool IsGenerated() const
    {
        WavefrontScanner lines{text};
        const auto takeLine = [&]
        {
            const std::string_view line = lines.TakeLine();
            lines.TakeLineEnd();
            return line;
        };
        takeLine();
        for (const std::string_view line : kPlainMaterial)
        {
            if (takeLine() != line)
                return false;
        }
        std::uint64_t hash = 0;
        while (!lines.rest.empty())
        {
            const std::string_view line = takeLine();
            const std::size_t blank = std::min(line.find(' '), line.size());
            hash = CombineHash(hash, HashText(line.substr(0, blank)));
            hash = CombineHash(hash, HashText(line.substr(std::min(blank + 1, line.size()))));
        }
        return hash != 0 && name.ends_with("_" + std::to_string(hash));
    }
};

/// Finds the materials of a library.
class MaterialFinder
{
public:
    explicit MaterialFinder(std::string_view library) : library_(library)
    {
        CheckIsText(library);

        struct Statement
        {
            std::string_view keyword;
        };

        constexpr Statement kStatements[] = {{"newmtl"}};
        ReadWavefront(library, kStatements, *this, false);
    }

    template <typename Statement>
    bool Read(const Statement& statement, WavefrontScanner& text)
    {
        const std::size_t begin = text.rest.data() - statement.keyword.size() - library_.data();
        if (!materials.empty())
            materials.back().text.remove_suffix(library_.size() - begin);
        const std::string_view name = text.TakeLine();
        materials.push_back({std::string(name), library_.substr(begin)});
        return true;
    }

    std::vector<MaterialText> materials;

private:
    const std::string_view library_;
};

/// Copies a library but for what was written here and isn't used any more, and returns the names in the copy.
/// Other meshes may use the rest, and other programs may have written it.
std::unordered_set<std::string> CopyLibrary(ByteSink& sink, std::string_view library,
                                            const std::unordered_set<std::string>& used)
{
    std::unordered_set<std::string> names;
    std::size_t copied = 0;
    for (const MaterialText& material : MaterialFinder(library).materials)
    {
        if (used.contains(material.name) || !material.IsGenerated())
        {
            names.insert(material.name);
            continue;
        }
        const std::size_t begin = material.text.data() - library.data();
        sink.Write(library.substr(copied, begin - copied));
        copied = begin + material.text.size();
    }
    const std::string_view rest = library.substr(copied);
    if (rest.empty())
        return names;
    sink.Write(rest);
    if (!rest.ends_with('\n'))
        sink.Write('\n');
    return names;
}

void WriteMaterial(ByteSink& sink, std::string_view name, const TagTree& component)
{
    LineWriter lines(sink);
    WriteStatement(lines, "newmtl", name);
    for (const std::string_view line : kPlainMaterial)
        lines.Write(line);
    for (const auto& [tag, texture] : FindOr(component, kUvProperties))
        WriteStatement(lines, Text(Resolve(texture, tags::kSampler)), Text(Resolve(texture, tags::kTexture)));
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

    void Write(const TagTree& mesh, const std::vector<std::string>& libraries)
    {
        if (FindOr(mesh, kComponents).Size() == 0)
            Fetch(mesh, kPositions); // else any document would pass for a mesh
        WriteComments(mesh);
        const StreamSizes sizes = WriteStreams(mesh);
        if (const TagTree* const components = Find(mesh, kComponents))
            WriteComponents(mesh, *components, sizes, libraries);
        else if (const auto* const triangles = TryFetch(mesh, kTriangles))
        {
            if (!libraries.empty())
            {
                WriteLibraries(libraries);
                if (const auto material = MakeMaterialName(mesh, mesh))
                    WriteStatement(lines_, "usemtl", *material);
            }
            lines_.Write(kSmoothing);
            WriteFaces(*triangles, {sizes.positions}, {sizes.texcoords}, {sizes.normals});
        }
    }

private:
    static constexpr const char* kSmoothing = "s 1";

    void WriteLibraries(const std::vector<std::string>& libraries)
    {
        for (const std::string& library : libraries)
            WriteStatement(lines_, "mtllib", library);
        if (libraries.empty())
            WriteStatement(lines_, "mtllib", "");
    }

    void WriteComponents(const TagTree& mesh, const TagTree& components, const StreamSizes& shared,
                         const std::vector<std::string>& libraries)
    {
        StreamSizes written = shared;
        std::vector<std::string> lastLibraries;
        std::string lastMaterial;
        int ordinal = 0;
        const auto write = [&](const auto& part)
        {
            const auto& [tag, component] = part;
            WriteComments(component);
            const TagTree* const libraryOwner = FindLibraryOwner(mesh, component);
            auto ownLibraries = libraryOwner ? FetchMaterialLibraries(*libraryOwner) : libraries;
            std::string material = MakeMaterialName(mesh, component).value_or("");
            const bool isNewLibrary = ownLibraries != lastLibraries;
            if (isNewLibrary)
                WriteLibraries(ownLibraries);
            if (isNewLibrary || material != lastMaterial)
                WriteStatement(lines_, "usemtl", material);
            lastLibraries = std::move(ownLibraries);
            lastMaterial = std::move(material);
            WriteStatement(lines_, "g", MakeGroupName(tag, component, ordinal));
            lines_.Write(kSmoothing);
            ++ordinal;

            if (const auto* const faces = FindSharedFaces(mesh, component))
            {
                WriteFaces(PickTriangles(mesh, *faces), {shared.positions}, {shared.texcoords},
                           {shared.normals});
                return;
            }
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
        };
        ForEachPart(components, kComponents, write);
    }

    /// A reader of OBJ files numbers the components, and keeps the names of their groups as titles.
    static std::string MakeGroupName(std::string_view tag, const TagTree& component, int ordinal)
    {
        if (tag.empty())
            return "Component" + std::to_string(ordinal);
        const bool isNumber = tag.find_first_not_of("0123456789") == tag.npos;
        const std::string_view title = isNumber ? Text(FindOr(component, kTitle)) : std::string_view();
        return std::string(title.empty() ? tag : title);
    }

    /// A component without triangles of its own may name some of the mesh's.
    static const Array<int, IndicesTag>* FindSharedFaces(const TagTree& mesh, const TagTree& component)
    {
        const bool hasOwn = Find(component, kIndices) || Find(component, kPositions);
        return hasOwn || !TryFetch(mesh, kPositions) || !TryFetch(mesh, kTriangles)
                   ? nullptr
                   : TryFetch(component, kFaceMapping);
    }

    static Array<Triangle, TrianglesTag> PickTriangles(const TagTree& mesh, std::span<const int> faces)
    {
        const auto& triangles = Fetch(mesh, kTriangles);
        Array<Triangle, TrianglesTag> picked(faces.size());
        std::ranges::transform(faces, picked.begin(), [&](int face) { return triangles.at(face); });
        return picked;
    }

    void WriteComments(const TagTree& mesh)
    {
        for (const auto& [tag, comment] : FindOr(mesh, kComments))
        {
            std::string text = "#" + std::string(Text(comment));
            boost::replace_all(text, "\r\n", "\n");
            boost::replace_all(text, "\r", "\n");
            boost::replace_all(text, "\n", "\n#");
            lines_.Write(text);
        }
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

std::vector<std::string> FetchMaterialLibraries(const TagTree& mesh)
{
    std::vector<std::string> names;
    const TagTree& libraries = FindOr(mesh, kMaterialLibrary);
    for (const auto& [tag, library] : libraries)
        names.emplace_back(Text(library));
    if (names.empty())
        names.emplace_back(Text(libraries));
    std::erase(names, "");
    return names;
}

void SaveObj(ByteSink& sink, const TagTree& mesh)
{
    ObjWriter(sink).Write(mesh, FetchMaterialLibraries(mesh));
}

void SaveObj(ByteSink& sink, const TagTree& mesh, const std::string& library)
{
    ObjWriter(sink).Write(mesh, {library});
}

void SaveMtl(ByteSink& sink, const TagTree& mesh, std::string_view earlier)
{
    std::unordered_set<std::string> used;
    std::vector<std::pair<std::string, const TagTree*>> materials;
    const auto add = [&](const TagTree& component)
    {
        const auto name = MakeMaterialName(mesh, component);
        if (!name)
            return;
        // As a reader finds it, without blanks in front.
        const std::string line = MakeLine(*name);
        const std::string_view found = WavefrontScanner{line}.TakeLine();
        used.emplace(found);
        materials.emplace_back(found, &component);
    };
    add(mesh);
    for (const auto& [tag, component] : FindOr(mesh, kComponents))
        add(component);

    std::unordered_set<std::string> written = CopyLibrary(sink, earlier, used);
    for (const auto& [name, component] : materials)
    {
        if (!FindLibraryOwner(mesh, *component) && written.insert(name).second)
            WriteMaterial(sink, name, *component);
    }
}

bool NeedsMaterialLibrary(const TagTree& mesh)
{
    const auto needsLibrary = [&](const TagTree& component)
    {
        return !FindLibraryOwner(mesh, component) &&
               (Find(component, kMaterial) || FindOr(component, kUvProperties).Size() > 0);
    };
    return needsLibrary(mesh) || std::ranges::any_of(FindOr(mesh, kComponents), [&](const auto& component)
                                                     { return needsLibrary(component.tree); });
}

} // namespace orvan::numeric::geometry
