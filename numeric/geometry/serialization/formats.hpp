#pragma once

#include "runtime/bits/container/ttree/core.hpp"
#include "runtime/bits/container/ttree/serialization/byte_sink.hpp"

#include <string>
#include <string_view>
#include <vector>

// The readers and writers of mesh files, from bytes to mesh documents and back.
//
// A reader raises diag::ParseError for what it can't read. Only the Wavefront readers have options: nodes
// that switch something on by being there, whatever they hold. A writer raises ttree::AccessError for a mesh
// that lacks what the format needs, and diag::LookupError for an index that leads astray.

namespace orvan::numeric::geometry
{

/// Wavefront OBJ. Faces become triangles, and what is no mesh is left out. Options:
///
///     Components              groups and materials are told apart: each run of faces becomes a component
///     Materials               the names of the material libraries are kept
///     Errors.Syntax           a line that the format doesn't know is refused
///     Errors.Topology         texture coordinates that some vertices lack, or that go with two of them, are
///                             refused
///     Repairs.OrphanVertices  what stands behind the last vertex that a face uses is dropped
TagTree LoadObj(std::string_view text, const TagTree& options = {});

/// Announces a library for the materials that neither the mesh nor its components name one for. Without it
/// they are left to the libraries of the mesh.
void SaveObj(rt::bits::ttree::ByteSink& sink, const TagTree& mesh);
void SaveObj(rt::bits::ttree::ByteSink& sink, const TagTree& mesh, const std::string& library);

/// Wavefront MTL: a child for each material, tagged with the hash of its name. The option is "Errors.Syntax".
TagTree LoadMtl(std::string_view text, const TagTree& options = {});

/// Writes the materials of a mesh and of its components that no library of theirs has, each once, behind
/// those of an earlier library. That stays as it is, but for materials that were written here for textures
/// that the mesh no longer has. Raises diag::ParseError if it is no text.
void SaveMtl(rt::bits::ttree::ByteSink& sink, const TagTree& mesh, std::string_view earlier = {});

/// Whether a mesh or one of its components has a material and names no library that holds it.
bool NeedsMaterialLibrary(const TagTree& mesh);

/// The names of a mesh's material libraries.
std::vector<std::string> FetchMaterialLibraries(const TagTree& mesh);

/// Horde3D geometry, version 5. For each bone that a vertex uses, an identity is written in place of its
/// pose.
TagTree LoadHorde(std::string_view bytes);
void SaveHorde(rt::bits::ttree::ByteSink& sink, const TagTree& mesh);

/// Stanford PLY as text, without the components.
void SaveStanford(rt::bits::ttree::ByteSink& sink, const TagTree& mesh);

} // namespace orvan::numeric::geometry
