/*
 * Loads and saves mesh documents by way of a table with a row for each supported format. Load and
 * Save settle the format first, from the argument, the path's extension or a stream's first
 * character; then Select picks the loader or saver, and only then is a file opened. Loaders get
 * all bytes at once as a view, while savers write to a ByteSink. OBJ takes a longer way on paths,
 * since its materials live in separate libraries, which are merged on loading and written
 * alongside on saving.
 */
#include "numeric/geometry/serialization/mesh_file.hpp"

#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/serialization/formats.hpp"
#include "runtime/bits/container/ttree/serialization/formats.hpp"
#include "runtime/bits/error/error.hpp"
#include "runtime/bits/storage/filesystem/error.hpp"
#include "runtime/bits/storage/filesystem/file_mapping.hpp"
#include "runtime/bits/storage/filesystem/file_stream.hpp"
#include "runtime/bits/storage/filesystem/file_writer.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"

#include <boost/algorithm/string/predicate.hpp>
#include <boost/filesystem/operations.hpp>

#include <algorithm>

namespace orvan::numeric::geometry
{

using namespace rt;
using namespace rt::bits;
using namespace rt::bits::ttree;

namespace
{

using Loader = TagTree (*)(std::string_view bytes, const TagTree& options);
using Saver = void (*)(ByteSink& sink, const TagTree& mesh);

// A null loader or saver marks a direction that the format lacks; Select turns it into an error.
struct Format
{
    MeshFormat format;
    const char* extension;
    Loader load;
    Saver save;
};

/// Meshes have as many nodes as they need, unlike messages from strangers.
TagTree LoadTarsk(std::string_view bytes, const TagTree&)
{
    return LoadBinary(bytes, {.nodeNumber = 0});
}

// MeshFormat::Unknown has no row, which makes Select and CoerceMeshExtension raise for it.
constexpr Format kFormats[] = {
    {MeshFormat::Tarsk, "tbn", LoadTarsk,
     [](ByteSink& sink, const TagTree& mesh) { SaveBinary(sink, mesh); }},
    {MeshFormat::Wavefront, "obj", LoadObj, SaveObj},
    {MeshFormat::Stanford, "ply", nullptr, SaveStanford},
    {MeshFormat::Horde, "geo", [](std::string_view bytes, const TagTree&) { return LoadHorde(bytes); },
     SaveHorde},
};

constexpr NamedValue<MeshFormat> kNames[] = {
    {"Tarsk", MeshFormat::Tarsk},         {"tarsk", MeshFormat::Tarsk},
    {"Wavefront", MeshFormat::Wavefront}, {"wavefront", MeshFormat::Wavefront},
    {"Stanford", MeshFormat::Stanford},   {"stanford", MeshFormat::Stanford},
    {"Horde", MeshFormat::Horde},         {"horde", MeshFormat::Horde},
};

/// How the files of a format may begin.
constexpr struct
{
    // Must not be empty, since DetectMeshFormat also looks at the first character alone. For that
    // overload two formats must not share a first character, or the earlier row would win.
    std::string_view text;
    MeshFormat format;
} kBeginnings[] = {
    {"(", MeshFormat::Tarsk},
    {":", MeshFormat::Tarsk},
    {"ply", MeshFormat::Stanford},
    {"H3DG", MeshFormat::Horde},
    {"#", MeshFormat::Wavefront},
    {"mtllib ", MeshFormat::Wavefront},
    {"g ", MeshFormat::Wavefront},
    {"s ", MeshFormat::Wavefront},
    {"v ", MeshFormat::Wavefront},
    {"\xEF\xBB\xBF", MeshFormat::Wavefront}, // a byte order mark; no other text can be loaded
};

/// The loader or saver of a format.
template <typename Function>
Function Select(MeshFormat format, Function Format::*function)
{
    const auto* const found = std::ranges::find(kFormats, format, &Format::format);
    if (found == std::end(kFormats) || !(found->*function))
        ORVAN_RAISE(diag::ArgumentError, "unsupported mesh serialization format",
                    diag::ValueInfo<MeshFormat>(format));
    return found->*function;
}

/// Reads a file. An error in it names it.
TagTree LoadFile(const boost::filesystem::path& path, Loader load, const TagTree& options)
{
    // The mapping is a temporary that lives until load has returned, so a loader must not leave
    // views of the bytes in its tree.
    return diag::Annotate([&] { return load(fs::CreateFileMapping(path)->GetView(), options); },
                          fs::PathInfo(path));
}

/// Adds the materials of a library that a mesh file names.
void LoadMaterialLibrary(TagTree& mesh, std::string_view name, const boost::filesystem::path& meshPath,
                         const TagTree& options)
{
    // A relative name counts from the folder of the mesh file: "car.mtl" in /data/car.obj is
    // /data/car.mtl. An absolute name stays as it is.
    const auto path = boost::filesystem::absolute(fs::CoercePath(name), meshPath.parent_path());
    boost::system::error_code ignored;
    // Only a library that isn't there is passed over; any other status goes on to LoadFile, whose
    // errors name the library.
    if (!Find(options, Tag("Errors") / "File") &&
        boost::filesystem::status(path, ignored).type() == boost::filesystem::file_not_found)
        return;
    // LoadMtl keys materials by the hash of their name, just as ObjMesh::BuildComponents does, so
    // a loaded material meets the entry that a component refers to.
    Merge(mesh, kFabrics, LoadFile(path, LoadMtl, options), Combiner::ReplaceChildren);
}

/// Writes the file at a path. An error in the mesh names it, too.
template <typename Write>
void WriteTo(fs::FileWriter& file, const boost::filesystem::path& path, Write write)
{
    const auto writeAll = [&]
    {
        ByteSink sink(file);
        write(sink);
        // Flushed inside the lambda, so that an error from the last bytes is annotated as well,
        // and before the caller commits.
        sink.Flush();
    };
    diag::Annotate(writeAll, fs::PathInfo(path));
}

/// Replaces neither file before both are written.
void SaveObjWithMaterials(const boost::filesystem::path& path, const TagTree& mesh)
{
    const auto libraryPath = boost::filesystem::path(path).replace_extension(".mtl");
    // Happens when a path such as car.mtl is saved as Wavefront explicitly; nothing has been
    // opened yet.
    if (libraryPath == path)
        ORVAN_RAISE(diag::ArgumentError, "mesh file would be replaced by its material library",
                    fs::PathInfo(path));

    fs::FileWriter file(path);
    // The mesh names its library by file name alone, which LoadMaterialLibrary resolves beside the
    // mesh, so the pair can be moved together.
    WriteTo(file, path, [&](ByteSink& sink) { SaveObj(sink, mesh, libraryPath.filename().string()); });
    // Holds the mapping of an earlier library while SaveMtl reads from it; without one, SaveMtl
    // gets an empty view.
    std::unique_ptr<fs::FileMapping> present;
    boost::system::error_code ignored;
    if (is_regular_file(libraryPath, ignored))
        present = fs::CreateFileMapping(libraryPath);
    fs::FileWriter library(libraryPath);
    WriteTo(library, libraryPath,
            [&](ByteSink& sink) { SaveMtl(sink, mesh, present ? present->GetView() : std::string_view()); });
    file.Commit();
    library.Commit();
}

} // namespace

TagTree Load(const boost::filesystem::path& path, MeshFormat format, const TagTree& options)
{
    if (format == MeshFormat::Unknown)
        format = MeshFormatFromExtension(path);
    const Loader load = Select(format, &Format::load);
    TagTree mesh = LoadFile(path, load, options);
    if (format == MeshFormat::Wavefront)
    {
        for (const std::string& library : FetchMaterialLibraries(mesh))
            LoadMaterialLibrary(mesh, library, path, options);
    }
    return mesh;
}

TagTree Load(std::istream& stream, MeshFormat format, const TagTree& options)
{
    if (format == MeshFormat::Unknown)
    {
        // Peeking leaves the character for ReadAll. The end must be told before the cast, which
        // would make an ordinary character of eof.
        const auto first = stream.peek();
        const bool isEmpty = first == std::istream::traits_type::eof();
        format = DetectMeshFormat(isEmpty ? std::nullopt : std::optional(static_cast<char>(first)));
    }
    const Loader load = Select(format, &Format::load);
    return load(fs::ReadAll(stream), options);
}

void Save(const boost::filesystem::path& path, const TagTree& mesh, MeshFormat format)
{
    if (format == MeshFormat::Unknown)
        format = MeshFormatFromExtension(path);
    // The extension gets its say first: only one that matches no row ends up here, so car.xyz
    // becomes a binary document.
    if (format == MeshFormat::Unknown)
        format = MeshFormat::Tarsk;
    const Saver save = Select(format, &Format::save);
    if (format == MeshFormat::Wavefront && NeedsMaterialLibrary(mesh))
        return SaveObjWithMaterials(path, mesh);

    fs::FileWriter file(path);
    WriteTo(file, path, [&](ByteSink& sink) { save(sink, mesh); });
    file.Commit();
}

void Save(std::ostream& stream, const TagTree& mesh, MeshFormat format)
{
    const Saver save = Select(format == MeshFormat::Unknown ? MeshFormat::Tarsk : format, &Format::save);
    WriteToStream(stream, [&](ByteSink& sink) { save(sink, mesh); });
}

MeshFormat CoerceMeshFormat(std::string_view name)
{
    return CoerceName(name, kNames, "mesh format coercion failed");
}

const_string CoerceMeshExtension(MeshFormat format)
{
    const auto* const found = std::ranges::find(kFormats, format, &Format::format);
    if (found == std::end(kFormats))
        ORVAN_RAISE(diag::CastError, "mesh extension coercion failed", diag::ValueInfo<MeshFormat>(format));
    return const_string::View(found->extension);
}

MeshFormat MeshFormatFromExtension(const boost::filesystem::path& path)
{
    const std::string extension = path.extension().string();
    for (const Format& format : kFormats)
    {
        // The classic locale keeps the match the same whatever the global locale is: .OBJ and .obj
        // both give Wavefront. A path without an extension matches nothing, as each candidate
        // starts with a dot.
        if (boost::iequals(extension, "." + std::string(format.extension), std::locale::classic()))
            return format.format;
    }
    return MeshFormat::Unknown;
}

MeshFormat DetectMeshFormat(std::string_view bytes)
{
    if (bytes.empty())
        return MeshFormat::Tarsk;
    for (const auto& [text, format] : kBeginnings)
    {
        if (bytes.starts_with(text))
            return format;
    }
    return MeshFormat::Unknown;
}

MeshFormat DetectMeshFormat(std::optional<char> first)
{
    if (!first)
        return MeshFormat::Tarsk;
    for (const auto& [text, format] : kBeginnings)
    {
        // Accepts more than the overload for bytes does: "void" is Wavefront by its v, but Unknown
        // by its bytes, which lack the blank after it.
        if (text.front() == *first)
            return format;
    }
    return MeshFormat::Unknown;
}

} // namespace orvan::numeric::geometry
