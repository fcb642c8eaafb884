#include "numeric/geometry/snapping.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/projection.hpp"
#include "numeric/geometry/schema.hpp"
#include "runtime/bits/error/error.hpp"

#include <boost/geometry/algorithms/distance.hpp>
#include <boost/geometry/geometries/box.hpp>
#include <boost/geometry/geometries/point.hpp>
#include <boost/geometry/index/rtree.hpp>

#include <array>
#include <limits>
#include <optional>
#include <vector>

namespace orvan::numeric::geometry
{

namespace
{

template <int N>
using Point = boost::geometry::model::point<float, N, boost::geometry::cs::cartesian>;

Point<2> MakePoint(const Vector2& vector)
{
    return {vector.x, vector.y};
}

Point<3> MakePoint(const Vector3& vector)
{
    return {vector.x, vector.y, vector.z};
}

/// The boxes around triangles, with the triangles' positions.
///
/// The order of its answers decides between triangles that lie over each other in a texture.
template <int N>
using Index = boost::geometry::index::rtree<std::pair<boost::geometry::model::box<Point<N>>, int>,
                                            boost::geometry::index::quadratic<16, 4>>;

/// Twice the area of a triangle; in a texture it is negative for a mirrored one.
float TwiceArea(const Vector2& a, const Vector2& b, const Vector2& c)
{
    return (b.x - a.x) * (c.y - b.y) - (c.x - b.x) * (b.y - a.y);
}

float TwiceArea(const Vector3& a, const Vector3& b, const Vector3& c)
{
    return Length(Cross(b - a, c - b));
}

/// Whether places on a triangle can be told. On a sliver, their weights are little but rounding errors.
template <int N>
bool IsWide(const sda::Vector<N, float>& a, const sda::Vector<N, float>& b, const sda::Vector<N, float>& c)
{
    constexpr float kLeastShare = 1e-4f;
    const float area = std::abs(TwiceArea(a, b, c));
    const float longest = std::max({Dot(b - a, b - a), Dot(c - b, c - b), Dot(a - c, a - c)});
    return std::isnormal(area) && area > longest * kLeastShare;
}

void CheckHasTriangles(std::size_t count)
{
    if (count == 0)
        ORVAN_RAISE(rt::diag::ArgumentError, "body has no triangles to snap to");
}

/// Leaves out triangles that are no wider than a line.
template <int N>
Index<N> MakeIndex(std::span<const Triangle> triangles, std::span<const sda::Vector<N, float>> vertices)
{
    std::vector<typename Index<N>::value_type> entries;
    entries.reserve(triangles.size());
    for (std::size_t position = 0; position < triangles.size(); ++position)
    {
        if (!IsInside(triangles[position], vertices.size()))
            continue;
        const auto& [a, b, c] = triangles[position];
        if (!IsWide(vertices[a], vertices[b], vertices[c]))
            continue;
        const auto bounds = sda::BoundsOf<N>(std::array{vertices[a], vertices[b], vertices[c]});
        entries.push_back(
            {{MakePoint(bounds.minimum), MakePoint(bounds.maximum)}, static_cast<int>(position)});
    }
    if (N == 2 && entries.empty()) // as in files that hold zeros for one
        ORVAN_RAISE(rt::diag::ArgumentError, "body has no texture to snap by");
    CheckHasTriangles(entries.size());
    return Index<N>(entries);
}

struct Body
{
    std::span<const Triangle> triangles;
    std::span<const Vector3> positions;
    /// Empty for a body without texture coordinates.
    std::span<const Vector2> uvs;
};

/// Where a garment's vertices are on the body.
struct Places
{
    std::span<int> triangles;
    std::span<Vector3> weights;
    std::span<float> heights;
    std::span<Vector2> uvs;
};

/// Chooses the triangle whose box is nearest to the vertex; among boxes that hold it, the index decides. The
/// triangle that is truly nearest may be a neighbour, but over skin neighbours move alike.
void ChooseNearest(const Places& places, std::span<const Vector3> positions, const Index<3>& index)
{
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        Index<3>::value_type nearest = {};
        index.query(boost::geometry::index::nearest(MakePoint(positions[vertex]), 1), &nearest);
        places.triangles[vertex] = nearest.second;
    }
}

/// Finds the weights and the height over the chosen triangle.
void Project(const Places& places, std::span<const Vector3> positions, const Body& body)
{
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        Projection projection = {};
        const Triangle* const triangle =
            FindTriangle(body.triangles, places.triangles[vertex], body.positions.size());
        if (triangle)
            projection = ProjectOntoTriangle(positions[vertex], body.positions[triangle->x],
                                             body.positions[triangle->y], body.positions[triangle->z]);
        const auto& [weights, height] = projection;
        if (!triangle || !std::isfinite(weights.x + weights.y + weights.z + height))
        {
            places.triangles[vertex] = -1;
            projection = {};
        }
        places.weights[vertex] = projection.weights;
        places.heights[vertex] = projection.height;
    }
}

/// Finds the texture coordinates that the weights stand for.
void DeriveUvs(const Places& places, const Body& body)
{
    for (std::size_t vertex = 0; vertex < places.uvs.size(); ++vertex)
    {
        const Triangle* const triangle =
            FindTriangle(body.triangles, places.triangles[vertex], body.uvs.size());
        places.uvs[vertex] = triangle ? Interpolate(places.weights[vertex], body.uvs[triangle->x],
                                                    body.uvs[triangle->y], body.uvs[triangle->z])
                                      : Vector2{};
    }
}

Vector3 WeightsOf(const Vector2& point, const Vector2& a, const Vector2& b, const Vector2& c)
{
    return Vector3{(point.y - c.y) * (c.x - b.x) - (point.x - c.x) * (c.y - b.y),
                   (a.x - c.x) * (point.y - a.y) - (point.x - a.x) * (a.y - c.y),
                   (point.y - b.y) * (b.x - a.x) - (point.x - b.x) * (b.y - a.y)} *
           (1 / TwiceArea(a, b, c));
}

/// Chooses the triangle that has the vertex's texture coordinates, or else the one that they are least
/// outside of, with weights that say so.
///
/// Boxes of neighbours overlap, so that the nearest one needn't be the right one. Twice as many triangles as
/// meet at a vertex of an ordinary mesh are looked at.
void SearchTexture(const Places& places, const Body& body, const Index<2>& index)
{
    constexpr int kCandidatesNum = 16;
    std::vector<Index<2>::value_type> candidates;
    for (std::size_t vertex = 0; vertex < places.uvs.size(); ++vertex)
    {
        const Vector2& point = places.uvs[vertex];
        candidates.clear();
        index.query(boost::geometry::index::nearest(MakePoint(point), kCandidatesNum),
                    std::back_inserter(candidates));

        places.triangles[vertex] = -1;
        places.weights[vertex] = {};
        float leastExcess = std::numeric_limits<float>::infinity();
        for (const auto& [box, candidate] : candidates)
        {
            const auto& [a, b, c] = body.triangles[candidate];
            const Vector3 weights = WeightsOf(point, body.uvs[a], body.uvs[b], body.uvs[c]);
            const bool isInside = AreInside(weights);
            const auto [x, y, z] = Map([](float weight) { return std::max(weight - 1, -weight); }, weights);
            const float excess = std::max({x, y, z});
            if (isInside || excess < leastExcess)
            {
                leastExcess = excess;
                places.triangles[vertex] = candidate;
                places.weights[vertex] = weights;
            }
            if (isInside)
                break;
        }
    }
}

/// Which streams have an element for each vertex of the garment.
struct PresentStreams
{
    bool triangles;
    bool weights;
    bool heights;
    bool uvs;
};

/// How places are found, from what is there.
enum class Method
{
    ChooseNearest, ///< by the vertices alone
    Project,       ///< by the vertices and their triangles
    DeriveUvs,     ///< all but the texture coordinates is there
    SearchTexture, ///< by the texture coordinates and the heights
    None,          ///< texture coordinates without heights, or for a body without a texture
};

Method ChooseMethod(const PresentStreams& present, bool hasTexture)
{
    if (present.uvs)
        return present.heights && hasTexture ? Method::SearchTexture : Method::None;
    if (!present.triangles)
        return Method::ChooseNearest;
    return present.weights && present.heights && hasTexture ? Method::DeriveUvs : Method::Project;
}

} // namespace

void SnapByUvs(TagTree& garment, const TagTree& body, bool force)
{
    Body target = {Fetch(body, kTriangles), Fetch(body, kPositions), {}};
    CheckHasTriangles(target.triangles.size());
    const auto* const uvs = TryFetch(body, kUv0s);
    const bool hasTexture = uvs && uvs->size() == target.positions.size();
    if (hasTexture)
        target.uvs = *uvs;

    // See what is there before anything is added.
    const std::span<const Vector3> positions = Fetch(garment, kPositions);
    const auto has = [&](const auto& stream)
    {
        const auto* const array = TryFetch(garment, stream);
        return array && array->size() == positions.size();
    };
    const PresentStreams present = {has(kSnapIndices), has(kSnapBarycentrics), has(kSnapHeights),
                                    has(kSnapUvs)};
    const Method method = force ? Method::ChooseNearest : ChooseMethod(present, hasTexture);
    std::optional<Index<3>> space;
    std::optional<Index<2>> texture;
    if (method == Method::ChooseNearest)
        space = MakeIndex(target.triangles, target.positions);
    if (method == Method::SearchTexture)
        texture = MakeIndex(target.triangles, target.uvs);

    const auto complete = [&](const auto& stream, auto fallback) -> auto&
    {
        const bool isThere = has(stream);
        auto& array = FetchResized(garment, stream, positions.size());
        if (!isThere)
            std::ranges::fill(array, fallback);
        return array;
    };
    Places places;
    places.weights = complete(kSnapBarycentrics, Vector3{});
    if (hasTexture)
        places.uvs = complete(kSnapUvs, Vector2{});
    if (method != Method::None)
        places.heights = complete(kSnapHeights, 0.f);
    places.triangles = complete(kSnapIndices, -1);

    switch (method)
    {
    case Method::ChooseNearest:
        ChooseNearest(places, positions, *space);
        [[fallthrough]];
    case Method::Project:
        Project(places, positions, target);
        [[fallthrough]];
    case Method::DeriveUvs:
        DeriveUvs(places, target);
        break;
    case Method::SearchTexture:
        SearchTexture(places, target, *texture);
        break;
    case Method::None:
        // Half a place would fold the garment when it is put back, and heights of zero would press it flat.
        if (!(present.triangles && present.weights))
            std::ranges::fill(places.triangles, -1);
        if (!present.heights && Find(garment, kSnapHeights))
            Erase(garment, kSnapHeights);
    }
}

} // namespace orvan::numeric::geometry
