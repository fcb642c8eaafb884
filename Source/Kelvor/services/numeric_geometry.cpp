/*
 * Converts mesh documents into the flat number streams of render geometries and back, and checks
 * and measures those streams. YieldGeometries handles a mesh as a whole or component by component,
 * and VertexSource finds the data for a component's vertices in its own tree or in that of the
 * mesh. GeometryView lays typed spans over the streams without copying, and the checks, the
 * measuring and the way back all build on it. The way back is narrower: ConstrueGeometry writes
 * indices, positions, normals and colours, but no tangents or texture coordinates.
 */
#include "Source/Kelvor/services/numeric_geometry.hpp"

#include "Source/Kelvor/system/tarsk.hpp"
#include "engine/object/declare.hpp"
#include "numeric/geometry/schema.hpp"

#include <algorithm>
#include <cmath>

namespace geo = orvan::numeric::geometry;

// The bounds are not among the properties, so vertices changed through these leave them as they
// were until they are measured again.
const UClass& UKelvorNumericGeometry::StaticClass()
{
    using namespace declare;
    using Self = UKelvorNumericGeometry;
    static const FHeader header = {"/Script/Kelvor", "services/numeric_240419"};
    static const UClass type = Class<Self, UObject>(header, "KelvorNumericGeometry", "Kelvor|Numeric")
                                   .Metadata({{"BlueprintType", "true"}})
                                   .Property("vertices", &Self::vertices, CPF_BlueprintVisible)
                                   .Property("triangles", &Self::triangles, CPF_BlueprintVisible)
                                   .Property("normals", &Self::normals, CPF_BlueprintVisible)
                                   .Property("tangents", &Self::tangents, CPF_BlueprintVisible)
                                   .Property("uv0s", &Self::uv0s, CPF_BlueprintVisible)
                                   .Property("uv1s", &Self::uv1s, CPF_BlueprintVisible)
                                   .Property("uv2s", &Self::uv2s, CPF_BlueprintVisible)
                                   .Property("uv3s", &Self::uv3s, CPF_BlueprintVisible)
                                   .Property("scalars", &Self::scalars, CPF_BlueprintVisible);
    return type;
}

namespace orvan::kelvor
{

namespace
{

// Reads a flat stream as elements, which must consist of nothing but tightly packed numbers. An
// incomplete element at the end is left out: 7 floats seen as FVector3f give 2. The span points
// into the array and is invalid once that reallocates.
template <typename Element, typename Number>
std::span<const Element> View(const TArray<Number>& stream)
{
    constexpr std::size_t kNumbers = sizeof(Element) / sizeof(Number);
    return {reinterpret_cast<const Element*>(stream.data()), stream.size() / kNumbers};
}

/// Where a component's vertices are described: in a stream of its own or, through its mapping, in one of the
/// whole mesh.
class VertexSource
{
public:
    // Keeps references to both trees, which therefore have to outlive it. Without a mapping,
    // streams of the whole mesh are not used.
    VertexSource(const TagTree& component, const TagTree& mesh)
        : component_(component), mesh_(mesh), mapping_(TryFetch(component, geo::kVertexMapping))
    {
    }

    /// Fills a stream by `convert(element)`, or leaves it empty without a source.
    template <typename Path, typename Element, typename Convert>
    void Fill(TArray<float>& stream, const Path& path, const Convert& convert) const
    {
        // A stream of the component's own comes first, and the mapping is then ignored for it.
        // Otherwise a mapping of {5, 2} gives vertex 0 the mesh's element 5 and vertex 1 its
        // element 2.
        if (const auto* const own = TryFetch(component_, path))
            std::ranges::transform(*own, ResizeStream<Element>(stream, own->size()).begin(), convert);
        else if (const auto* const shared = mapping_ ? TryFetch(mesh_, path) : nullptr)
        {
            // Streams of the mesh may differ in length, so the mapping is checked against each one
            // that it is used on, before anything is indexed.
            geo::CheckIndices(*mapping_, shared->size());
            std::ranges::transform(*mapping_, ResizeStream<Element>(stream, mapping_->size()).begin(),
                                   [&](int vertex) { return convert((*shared)[vertex]); });
        }
        else
            stream.clear();
    }

    /// The normals, and the tangents if they stand beside them and are as many.
    void FillNormals(UKelvorNumericGeometry& geometry) const
    {
        // Cleared first, so that the early returns below leave no tangents from an earlier
        // filling.
        geometry.tangents.clear();
        Fill<decltype(geo::kNormals), FVector3f>(geometry.normals, geo::kNormals, geo::SwapAxes);
        // Repeats the choice that Fill made, because tangents have to come from the same tree as
        // the normals. A component with its own normals gets no tangents from the mesh.
        const bool isOwn = TryFetch(component_, geo::kNormals) != nullptr;
        if (!isOwn && !mapping_)
            return;
        const TagTree& source = isOwn ? component_ : mesh_;
        const auto* const normals = TryFetch(source, geo::kNormals);
        const auto* const tangents = TryFetch(source, geo::kTangents);
        const auto* const bitangents = TryFetch(source, geo::kBitangents);
        // Fill checked the mapping against the number of normals. Equal sizes make that check hold
        // for tangents and bitangents too.
        if (!normals || !tangents || !bitangents || tangents->size() != normals->size() ||
            bitangents->size() != normals->size())
            return;
        const auto convert = [&](std::size_t vertex)
        { return MakeTangent((*tangents)[vertex], (*normals)[vertex], (*bitangents)[vertex]); };
        const std::size_t count = geometry.normals.size() / 3;
        const std::span<numeric::Vector4> target = ResizeStream<numeric::Vector4>(geometry.tangents, count);
        for (std::size_t vertex = 0; vertex < count; ++vertex)
            target[vertex] = convert(isOwn ? vertex : (*mapping_)[vertex]);
    }

private:
    const TagTree& component_;
    const TagTree& mesh_;
    const Array<int, geo::IndicesTag>* mapping_;
};

/// Fills the geometry at a position, which is made if it isn't there.
void YieldGeometry(const TagTree& component, const TagTree& mesh, UObject* outer,
                   TArray<UKelvorNumericGeometry*>& geometries, std::size_t position)
{
    // A live geometry is refilled in place, so that those who hold it see the new mesh.
    UKelvorNumericGeometry* geometry = position < geometries.size() ? geometries[position] : nullptr;
    if (!IsLive(geometry))
    {
        geometry = MakeObject<UKelvorNumericGeometry>(outer);
        // Grows the array where needed but never shrinks it, so surplus geometries stay unless the
        // caller empties it first.
        geometries.resize(std::max(geometries.size(), position + 1));
        geometries[position] = geometry;
    }

    const auto& triangles = Fetch(component, geo::kIndices);
    geometry->triangles.assign(triangles.begin(), triangles.end());
    const VertexSource source(component, mesh);
    source.Fill<decltype(geo::kPositions), FVector3f>(geometry->vertices, geo::kPositions, geo::SwapAxes);
    source.FillNormals(*geometry);
    source.Fill<decltype(geo::kUv0s), FVector2f>(geometry->uv0s, geo::kUv0s, FlipUv);
    source.Fill<decltype(geo::kUv1s), FVector2f>(geometry->uv1s, geo::kUv1s, FlipUv);
    source.Fill<decltype(geo::kUv2s), FVector2f>(geometry->uv2s, geo::kUv2s, FlipUv);
    source.Fill<decltype(geo::kUv3s), FVector2f>(geometry->uv3s, geo::kUv3s, FlipUv);
    // Has to follow the filling of the vertices, which it measures in their swapped axes.
    geometry->bounds = MeasureBounds(GeometryView(*geometry).vertices);
}

} // namespace

GeometryView::GeometryView(const UKelvorNumericGeometry& geometry)
    : vertices(View<FVector3f>(geometry.vertices)),
      triangles(View<numeric::Triangle>(geometry.triangles)),
      normals(View<FVector3f>(geometry.normals)),
      tangents(View<numeric::Vector4>(geometry.tangents)),
      uvs{View<FVector2f>(geometry.uv0s), View<FVector2f>(geometry.uv1s), View<FVector2f>(geometry.uv2s),
          View<FVector2f>(geometry.uv3s)},
      scalars(View<numeric::Vector4>(geometry.scalars))
{
}

// Streams may be missing, but one that is there needs an element for each vertex: 3 vertices are 9
// floats and go with 9 for normals, 12 for tangents and 6 for texture coordinates. Tangents also
// require normals. Corner numbers are not checked, so users of the triangles have to do that.
bool IsValidGeometry(const UKelvorNumericGeometry* geometry)
{
    if (!IsLive(geometry) || geometry->triangles.size() % 3 != 0)
        return false;
    const GeometryView view(*geometry);
    const auto fits = [&](const TArray<float>& stream, std::size_t count)
    { return stream.empty() || count == view.vertices.size(); };
    return fits(geometry->normals, view.normals.size()) && fits(geometry->tangents, view.tangents.size()) &&
           (geometry->tangents.empty() || !geometry->normals.empty()) &&
           fits(geometry->uv0s, view.uvs[0].size()) && fits(geometry->uv1s, view.uvs[1].size()) &&
           fits(geometry->uv2s, view.uvs[2].size()) && fits(geometry->uv3s, view.uvs[3].size()) &&
           fits(geometry->scalars, view.scalars.size());
}

// True for an empty list, which LineTrace and Bounds therefore test separately.
bool AreValidGeometries(std::span<UKelvorNumericGeometry* const> geometries)
{
    return std::ranges::all_of(geometries, IsValidGeometry);
}

// Finds the box first, then the farthest vertex from its centre. The vertices (0, 0, 0) and (2, 4,
// 4) give the centre (1, 2, 2), an equal extent and a radius of 3. The radius goes to a vertex, so
// the box's corners may lie outside the sphere.
FBoxSphereBounds MeasureBounds(std::span<const FVector3f> vertices)
{
    if (vertices.empty())
        return {};
    FVector3f least = vertices.front(), greatest = least;
    for (const FVector3f& vertex : vertices)
    {
        least = {std::min(least.x, vertex.x), std::min(least.y, vertex.y), std::min(least.z, vertex.z)};
        greatest = {std::max(greatest.x, vertex.x), std::max(greatest.y, vertex.y),
                    std::max(greatest.z, vertex.z)};
    }
    const FVector3f extent = (greatest - least) * 0.5f;
    const FVector3f origin = least + extent;
    float squaredRadius = 0;
    for (const FVector3f& vertex : vertices)
        squaredRadius = std::max(squaredRadius, Dot(vertex - origin, vertex - origin));
    return {{origin.x, origin.y, origin.z}, {extent.x, extent.y, extent.z}, std::sqrt(squaredRadius)};
}

// The fourth number tells the side of the bitangent as 1 or -1, and copysign keeps it from being
// 0. It is taken from the vectors before their axes are swapped, as a swap would reverse the cross
// product.
numeric::Vector4 MakeTangent(const FVector3f& tangent, const FVector3f& normal, const FVector3f& bitangent)
{
    return Extended(geo::SwapAxes(tangent), std::copysign(1.f, Dot(Cross(tangent, normal), bitangent)));
}

void YieldGeometries(const TagTree& mesh, TArray<UKelvorNumericGeometry*>& geometries, UObject* outer)
{
    const TagTree* const components = Find(mesh, geo::kComponents);
    // A mesh without components is its own single component. The empty tree stands for the shared
    // streams and lives until the call returns, as long as VertexSource refers to it.
    if (!components)
        return YieldGeometry(mesh, {}, outer, geometries, 0);
    std::size_t position = 0;
    for (const auto& component : *components)
        YieldGeometry(component.tree, mesh, outer, geometries, position++);
}

TagTree ConstrueGeometry(const UKelvorNumericGeometry& geometry)
{
    const GeometryView view(geometry);
    TagTree mesh;
    MergeAssign(mesh, geo::kIndices,
                Array<int, geo::IndicesTag>(geometry.triangles.begin(), geometry.triangles.end()));
    // Makes room at the path for as many elements as the stream has, then converts them into it.
    // Empty normals and scalars are skipped below, so their keys don't appear.
    const auto fill = [&](const auto& path, const auto& stream, const auto& convert)
    { std::ranges::transform(stream, FetchResized(mesh, path, stream.size()).begin(), convert); };
    fill(geo::kPositions, view.vertices, geo::SwapAxes);
    if (!view.normals.empty())
        fill(geo::kNormals, view.normals, geo::SwapAxes);
    if (!view.scalars.empty())
    {
        fill(geo::kColors, view.scalars,
             [](const numeric::Vector4& color) {
                 return numeric::Bytes4{ToByte(color.x), ToByte(color.y), ToByte(color.z), ToByte(color.w)};
             });
    }
    return mesh;
}

// Cuts off the fraction and doesn't clamp: 0.5 gives 127 and 1 gives 255, but 2 gives 510, whose
// low byte is 254.
std::uint8_t ToByte(float value)
{
    return LowByte(value * 255);
}

std::uint8_t LowByte(float value)
{
    // Converting a float beyond the range of a 32-bit integer is undefined, so such values end
    // here. The comparison is negated because NaN fails it. Within the range values wrap: 300
    // gives 44 and -1 gives 255.
    if (!(std::abs(value) < 2147483648.f)) // also no number
        return 0;
    return static_cast<std::uint8_t>(static_cast<std::int32_t>(value));
}

} // namespace orvan::kelvor
