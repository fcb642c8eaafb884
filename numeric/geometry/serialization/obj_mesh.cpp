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
    texcoordPositions_.resize(texcoords.size(), kNone);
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

    const bool ownsTriangle = cornerPositions_.size() - component.firstCorner >= 3;
    if (isStrict_ && ownsTriangle && hasTexcoord != component.canHaveVertices)
        ORVAN_RAISE(diag::ParseError, "wavefront face elements are inconsistent",
                    diag::PositionInfo(cornerPositions_.size()));

    cornerPositions_.push_back(position);
    if (hasComponents_)
        cornerTexcoords_.push_back(texcoord);
    positionsUsed_ = std::max(positionsUsed_, position + 1);
    texcoordsUsed_ = std::max(texcoordsUsed_, texcoord + 1);
    normalsUsed_ = std::max(normalsUsed_, normal + 1);

    bool goesWithOnePosition = false;
    if (hasTexcoord)
    {
        int& first = texcoordPositions_[texcoord];
        if (first == kNone)
            first = position;
        goesWithOnePosition = first == position;
        if (isStrict_ && !goesWithOnePosition)
            ORVAN_RAISE(diag::ParseError, "wavefront vertex references are inconsistent",
                        diag::PositionInfo(cornerPositions_.size()));
    }
    component.canHaveVertices &= goesWithOnePosition;
    component.normalsFollowTexcoords &= normal == texcoord;
    texcoordsFollowPositions_ &= texcoord == position;
    normalsFollowPositions_ &= normal == position;
}

int ObjMesh::Resolve(int reference, std::size_t size) const
{
    const auto count = static_cast<std::int64_t>(size);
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
    if (current.firstCorner == next.firstCorner)
        components_.pop_back();
    components_.push_back(next);
}

TagTree ObjMesh::Build()
{
    if (dropsOrphans_)
    {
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
        std::iota(triangles.begin(), triangles.end(), static_cast<int>(component.firstCorner / 3));
        MergeAssign(document, kFaceMapping, std::move(triangles));
        Assign(Merge(document, kMaterial), material);
        Assign(Merge(document, kTitle), component.name);
        if (!texcoordsFollowPositions_ && component.canHaveVertices)
            AddVertices(document, component, cornersEnd);
        Merge(mesh, kComponents).Append(std::to_string(ordinal), std::move(document));
    }
}

void ObjMesh::AddVertices(TagTree& document, const Component& component, std::size_t cornersEnd)
{
    const std::span corners(cornerTexcoords_.begin() + component.firstCorner,
                            cornerTexcoords_.begin() + cornersEnd);

    // The vertices are the texture coordinates that are used, in ascending order. Time and room are those of
    // this component, however many others there are.
    texcoordVertices_.resize(texcoords.size(), kNone);
    std::vector<int> used;
    for (const int texcoord : corners)
    {
        if (std::exchange(texcoordVertices_[texcoord], 0) == kNone)
            used.push_back(texcoord);
    }
    std::ranges::sort(used);

    auto& mapping = FetchResized(document, kVertexMapping, used.size());
    auto& uvs = FetchResized(document, kUv0s, used.size());
    for (std::size_t vertex = 0; vertex < used.size(); ++vertex)
    {
        const int texcoord = used[vertex];
        texcoordVertices_[texcoord] = static_cast<int>(vertex);
        mapping[vertex] = texcoordPositions_[texcoord];
        uvs[vertex] = texcoords[texcoord];
    }

    auto& indices = FetchResized(document, kIndices, corners.size());
    std::ranges::transform(corners, indices.begin(),
                           [&](int texcoord) { return texcoordVertices_[texcoord]; });
    if (component.normalsFollowTexcoords)
        std::ranges::transform(used, FetchResized(document, kNormals, used.size()).begin(),
                               [&](int texcoord) { return normals[texcoord]; });

    for (const int texcoord : used)
        texcoordVertices_[texcoord] = kNone;
}

} // namespace orvan::numeric::geometry
