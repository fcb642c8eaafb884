#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <boost/filesystem/path.hpp>

#include <iosfwd>
#include <optional>
#include <string_view>

// Mesh documents in files and streams.

namespace orvan::numeric::geometry
{

/// Scripts know the numbers, less one.
enum class MeshFormat
{
    Tarsk = 0, ///< a binary document
    Wavefront, ///< OBJ, with MTL material libraries beside it
    Stanford,  ///< PLY, which is only written
    Horde,     ///< Horde3D geometry
    Unknown,   ///< to be told by the file or the stream
};

/// Loads a file, whose extension tells an unknown format.
///
/// Without options, an OBJ file gives one mesh: its groups and materials are left out, and so are texture
/// coordinates and normals unless each vertex has its own. The options are those of LoadObj. "Components"
/// keeps all of that, part by part; with "Materials" the material libraries that the file names are loaded
/// too, and with "Errors.File" they must exist.
///
/// Raises diag::ArgumentError "unsupported mesh serialization format" before it looks for the file,
/// diag::IoError for what can't be read, and diag::ParseError or diag::SerializationError for what isn't in
/// its format.
TagTree Load(const boost::filesystem::path& path, MeshFormat format = MeshFormat::Unknown,
             const TagTree& options = {});

/// Reads the stream to its end. Its first character tells an unknown format. Material libraries stay names.
TagTree Load(std::istream& stream, MeshFormat format = MeshFormat::Unknown, const TagTree& options = {});

/// Replaces the file as a whole, or leaves it as it was. An extension that tells no format makes a binary
/// document. Beside an OBJ file, the materials that are in no other library are added to one of its name.
/// Only those that an earlier save made for textures which the mesh no longer has are dropped there.
void Save(const boost::filesystem::path& path, const TagTree& mesh, MeshFormat format = MeshFormat::Unknown);

/// Writes a binary document if the format is unknown, and no materials. A stream that doesn't take all bytes
/// is left bad.
void Save(std::ostream& stream, const TagTree& mesh, MeshFormat format = MeshFormat::Unknown);

/// The format that a configuration names: "Tarsk" or "tarsk", and so on. Raises diag::CastError "mesh format
/// coercion failed".
MeshFormat CoerceMeshFormat(std::string_view name);

/// The extension of a format's files, without a dot. Raises diag::CastError "mesh extension coercion failed".
const_string CoerceMeshExtension(MeshFormat format);

/// The format that a path's extension names, in letters of any case.
MeshFormat MeshFormatFromExtension(const boost::filesystem::path& path);

/// The format that the first bytes of a file tell. No bytes at all are an empty binary document.
MeshFormat DetectMeshFormat(std::string_view bytes);
/// The same by the first character alone, which may mislead.
MeshFormat DetectMeshFormat(std::optional<char> first);

} // namespace orvan::numeric::geometry
