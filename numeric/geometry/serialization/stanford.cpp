/*
 * Writes a mesh as ASCII PLY text: a header with counts and properties, then a line for each
 * vertex, then one for each triangle. Positions, triangles and indices are fetched first, so that
 * a mesh without them fails before the sink gets a line. Normals and colors are optional, and the
 * same two pointers decide on their header properties and their values, which keeps both in step.
 */
#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/serialization/formats.hpp"
#include "numeric/geometry/serialization/line_writer.hpp"

namespace orvan::numeric::geometry
{

using namespace rt::bits::ttree;

namespace
{

/// A stream of the mesh, or null unless it has an element for each vertex.
template <std::size_t Count, typename Stream>
const Stream* FindStream(const TagTree& mesh, const TypedPath<Count, Stream>& path, std::size_t verticesNum)
{
    const Stream* const stream = TryFetch(mesh, path);
    // With 4 vertices, 3 normals count as none, while of 5 the last is not written.
    return stream && stream->size() >= verticesNum ? stream : nullptr;
}

} // namespace

void SaveStanford(ByteSink& sink, const TagTree& mesh)
{
    const auto& positions = Fetch(mesh, kPositions);
    const auto& triangles = Fetch(mesh, kTriangles);
    CheckIndices(Fetch(mesh, kIndices), positions.size());
    const auto* const normals = FindStream(mesh, kNormals, positions.size());
    const auto* const colors = FindStream(mesh, kColors, positions.size());

    LineWriter lines(sink);
    lines.Write("ply\nformat ascii 1.0");
    lines.Write("element vertex", positions.size());
    lines.Write("property float x\nproperty float y\nproperty float z");
    if (normals)
        lines.Write("property float nx\nproperty float ny\nproperty float nz");
    if (colors)
        lines.Write("property uchar red\nproperty uchar green\nproperty uchar blue\nproperty uchar alpha");
    lines.Write("element face", triangles.size());
    lines.Write("property list uchar int vertex_indices\nend_header");

    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        lines.Begin(positions[vertex]);
        if (normals)
            lines.Begin((*normals)[vertex]);
        if (colors)
            lines.Begin((*colors)[vertex]);
        lines.Write();
    }
    // The leading 3 is the list's length, which the header declares as uchar.
    for (const Triangle& triangle : triangles)
        lines.Write(3, triangle);
}

} // namespace orvan::numeric::geometry
