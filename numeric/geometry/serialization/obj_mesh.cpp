/*
 * Gathers the faces of an OBJ mesh as triangles of resolved corners and turns them into a
 * document. AddCorner narrows down flags that tell whether texcoords and normals run in step with
 * positions, and BeginComponent marks where in the list of corners a component starts. Build comes
 * last and relies on both: attributes in step are stored once for the mesh, while components with
 * texcoords out of step get vertices of their own, one for each pair of texcoord and position.
 */
#include "numeric/geometry/serialization/obj_mesh.hpp"

#include "numeric/geometry/schema.hpp"
#include "runtime/bits/error/error.hpp"

#include <algorithm>
#include <cassert>
#include <numeric>
#include <utility>

namespace orvan::numeric::geometry
{

using namespace rt;
using namespace rt::bits::ttree;

namespace
{

// Can't be an index, since Resolve returns none below 0, and adds nothing to the counts in
// AddCorner, where kNone + 1 is 0.
constexpr int kNone = -1;

template <std::size_t Count, typename Element, typename Meaning>
void Store(TagTree& mesh, const TypedPath<Count, Array<Element, Meaning>>& path,
           const std::vector<Element>& elements)
{
    MergeAssign(mesh, path, Array<Element, Meaning>(elements.begin(), elements.end()));
}

} // namespace

ObjMesh::ObjMesh(const TagTree& options)
    : isStrict_(Find(options, Tag("Errors") / "Topology")),
      hasComponents_(Find(options, "Components")),
      hasLibraries_(Find(options, "Materials")),
      dropsOrphans_(Find(options, Tag("Repairs") / "OrphanVertices"))
{
}

void ObjMesh::AddFace(std::span<const ObjCorner> corners)
{
    assert(corners.size() >= 3);
    if (isStrict_)
        texcoordPositions_.resize(texcoords.size(), kNone);
    // Fans out from the first corner: 0 1 2 3 gives the triangles 0 1 2 and 0 2 3. BuildComponents
    // divides by 3 and so relies on whole triangles.
    for (std::size_t last = 2; last < corners.size(); ++last)
    {
        AddCorner(corners[0]);
        AddCorner(corners[last - 1]);
        AddCorner(corners[last]);
    }
}

void ObjMesh::AddCorner(const ObjCorner& corner)
{
    const int position = Resolve(corner.position, positions.size());
    const int texcoord = corner.texcoord ? Resolve(*corner.texcoord, texcoords.size()) : kNone;
    const int normal = corner.normal ? Resolve(*corner.normal, normals.size()) : kNone;
    const bool hasTexcoord = texcoord != kNone;
    Component& component = components_.back();

    // The first triangle settles whether a component has texcoords. From its fourth corner on, a
    // strict mesh demands the same of each.
    const bool ownsTriangle = cornerPositions_.size() - component.firstCorner >= 3;
    if (isStrict_ && ownsTriangle && hasTexcoord != component.hasTexcoords)
        ORVAN_RAISE(diag::ParseError, "wavefront face elements are inconsistent",
                    diag::PositionInfo(cornerPositions_.size()));

    cornerPositions_.push_back(position);
    if (hasComponents_)
        cornerTexcoords_.push_back(texcoord);
    positionsUsed_ = std::max(positionsUsed_, position + 1);
    texcoordsUsed_ = std::max(texcoordsUsed_, texcoord + 1);
    normalsUsed_ = std::max(normalsUsed_, normal + 1);

    if (isStrict_ && hasTexcoord)
    {
        // In a strict mesh a texcoord belongs to one position: if 4 came with position 2 before,
        // it can't come with 5 now.
        const int earlier = std::exchange(texcoordPositions_[texcoord], position);
        if (earlier != kNone && earlier != position)
            ORVAN_RAISE(diag::ParseError, "wavefront vertex references are inconsistent",
                        diag::PositionInfo(cornerPositions_.size()));
    }
    component.hasTexcoords &= hasTexcoord;
    // Holds for two missing ones as well, but AddVertices runs only if all corners have texcoords,
    // and then each normal is a real index.
    component.normalsFollowTexcoords &= normal == texcoord;
    texcoordsFollowPositions_ &= texcoord == position;
    normalsFollowPositions_ &= normal == position;
}

int ObjMesh::Resolve(int reference, std::size_t size) const
{
    const auto count = static_cast<std::int64_t>(size);
    // References count from 1, or back from the vertices read so far: of 8, 1 is index 0, 8 and -1
    // are index 7, and 0, 9 and -9 raise. 64 bits keep the sum from overflowing.
    const std::int64_t index = reference < 0 ? count + reference : std::int64_t{reference} - 1;
    if (index < 0 || index >= count || !std::in_range<int>(index))
        ORVAN_RAISE(diag::ParseError, "wavefront vertex reference is invalid", diag::OrdinalInfo(index),
                    diag::SizeInfo(size), diag::PositionInfo(cornerPositions_.size()));
    return static_cast<int>(index);
}

void ObjMesh::BeginComponent(std::optional<std::string_view> name, std::optional<std::string_view> material)
{
    if (!hasComponents_)
        return;
    const Component& current = components_.back();
    Component next;
    next.firstCorner = cornerPositions_.size();
    next.name = name.value_or(current.name);
    next.material = material.value_or(current.material);
    if (next.name.empty())
        next.name = kDefaultName;
    if (next.material.empty())
        next.material = kDefaultMaterial;
    // A component without corners gives way to the next, which has already copied its name and
    // material. Adding always follows, so that AddCorner finds a last component.
    if (current.firstCorner == next.firstCorner)
        components_.pop_back();
    components_.push_back(next);
}

TagTree ObjMesh::Build()
{
    if (dropsOrphans_)
    {
        // Cuts only what lies behind the highest index in use, such as indices 7 to 9 of 10 if 6
        // is the highest. Nothing before it moves, so no index changes.
        positions.resize(positionsUsed_);
        texcoords.resize(texcoordsUsed_);
        normals.resize(normalsUsed_);
    }

    TagTree mesh;
    Store(mesh, kPositions, positions);
    Store(mesh, kIndices, cornerPositions_);
    if (texcoordsFollowPositions_)
    {
        texcoords.resize(positions.size());
        Store(mesh, kUv0s, texcoords);
    }
    if (normalsFollowPositions_)
    {
        normals.resize(positions.size());
        Store(mesh, kNormals, normals);
    }

    if (hasComponents_)
        BuildComponents(mesh);
    for (const std::string_view comment : comments)
        Assign(Merge(mesh, kComments).Append("").tree, comment);
    if (!hasLibraries_)
        return mesh;
    if (libraries.size() == 1)
        Assign(Merge(mesh, kMaterialLibrary), libraries.front());
    else
    {
        for (const std::string_view library : libraries)
            Assign(Merge(mesh, kMaterialLibrary).Append("").tree, library);
    }
    return mesh;
}

void ObjMesh::BuildComponents(TagTree& mesh)
{
    // The last one ends here, or is dropped without faces.
    BeginComponent({}, {});
    for (std::size_t ordinal = 0; ordinal + 1 < components_.size(); ++ordinal)
    {
        const Component& component = components_[ordinal];
        const std::string material = std::to_string(HashText(component.material));
        TagTree& fabrics = Merge(mesh, kFabrics);
        if (!Find(fabrics, material))
            MergeAssign(fabrics, Tag(material) / tags::kTitle, component.material);

        TagTree document;
        const std::size_t cornersEnd = components_[ordinal + 1].firstCorner;
        Array<int, IndicesTag> triangles((cornersEnd - component.firstCorner) / 3);
        // Numbers of triangles in the whole mesh: corners 6 to 11 are the triangles 2 and 3.
        std::iota(triangles.begin(), triangles.end(), static_cast<int>(component.firstCorner / 3));
        MergeAssign(document, kFaceMapping, std::move(triangles));
        Assign(Merge(document, kMaterial), material);
        Assign(Merge(document, kTitle), component.name);
        if (!texcoordsFollowPositions_ && component.hasTexcoords)
            AddVertices(document, component, cornersEnd);
        Merge(mesh, kComponents).Append(std::to_string(ordinal), std::move(document));
    }
}

void ObjMesh::AddVertices(TagTree& document, const Component& component, std::size_t cornersEnd)
{
    const std::vector<Vertex> vertices = FindVertices(component.firstCorner, cornersEnd);
    auto& mapping = FetchResized(document, kVertexMapping, vertices.size());
    auto& uvs = FetchResized(document, kUv0s, vertices.size());
    // Backwards, so that the lowest index is written last: with the pairs (4, 2) and (4, 5) at 7
    // and 8, texcoord 4 ends at 7.
    for (std::size_t index = vertices.size(); index-- > 0;)
    {
        const auto [texcoord, position] = vertices[index];
        texcoordVertices_[texcoord] = static_cast<int>(index); // the first of them in the end
        mapping[index] = position;
        uvs[index] = texcoords[texcoord];
    }

    auto& indices = FetchResized(document, kIndices, cornersEnd - component.firstCorner);
    for (std::size_t corner = 0; corner < indices.size(); ++corner)
    {
        const Vertex vertex = VertexAt(component.firstCorner + corner);
        const auto first = vertices.begin() + texcoordVertices_[vertex.texcoord];
        // A texcoord with one position is found at once; others are searched from their first
        // pair. The pair is there, as FindVertices went through the same corners.
        const auto found = *first == vertex ? first : std::lower_bound(first, vertices.end(), vertex);
        indices[corner] = static_cast<int>(found - vertices.begin());
    }
    if (component.normalsFollowTexcoords)
        std::ranges::transform(vertices, FetchResized(document, kNormals, vertices.size()).begin(),
                               [&](const Vertex& vertex) { return normals[vertex.texcoord]; });

    // Resets just the entries used, so that the table is ready for the next component; a leftover
    // index would point into the wrong vertices in FindVertices.
    for (const Vertex& vertex : vertices)
        texcoordVertices_[vertex.texcoord] = kNone;
}

/// The pairs that corners use, in ascending order. Time and room are those of the corners, however many
/// others there are.
std::vector<ObjMesh::Vertex> ObjMesh::FindVertices(std::size_t cornersBegin, std::size_t cornersEnd)
{
    texcoordVertices_.resize(texcoords.size(), kNone);
    std::vector<Vertex> vertices;
    for (std::size_t corner = cornersBegin; corner < cornersEnd; ++corner)
    {
        const Vertex vertex = VertexAt(corner);
        int& last = texcoordVertices_[vertex.texcoord];
        // Catches repeats of the latest pair of a texcoord only, to keep the list short. (4, 2),
        // (4, 5), (4, 2) all get in, and the sort and unique below drop the third.
        if (last != kNone && vertices[last] == vertex)
            continue;
        last = static_cast<int>(vertices.size());
        vertices.push_back(vertex);
    }
    std::ranges::sort(vertices);
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    return vertices;
}

} // namespace orvan::numeric::geometry
