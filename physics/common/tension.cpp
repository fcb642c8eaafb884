/*
 * Computes for each vertex the mean stretch of the triangles around it, weighted by their areas at
 * rest. Run measures the garment at rest, weighs each component's triangles by how they lie on the
 * cloth, then sums area times stretch into the output and divides by the vertex's area. The first
 * two results are kept in rest_ and weights_; a new anisotropy empties only the second, while
 * another number of triangles or vertices renews both.
 */
#include "physics/common/tension.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/triangle.hpp"

#include <map>
#include <vector>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using numeric::Triangle;
using numeric::Vector2;
using numeric::Vector3;

namespace
{

/// A triangle at rest, as its third edge and the height over it.
struct RestFace
{
    float edge = 0;
    float height = 0;
    float area = 0; ///< 0 if the triangle doesn't take part
};

/// A garment at rest.
struct RestMesh
{
    std::vector<RestFace> faces;
    std::vector<float> vertexAreas; ///< of the vertex's triangles that take part
};

/// Slivers and triangles that are far smaller than their neighbours take no part: their shape is mostly
/// noise.
RestMesh MeasureAtRest(std::span<const Triangle> triangles, std::span<const float> lengths,
                       std::size_t verticesNum)
{
    RestMesh mesh{std::vector<RestFace>(triangles.size()), std::vector<float>(verticesNum)};
    const std::size_t facesNum = std::min(triangles.size(), lengths.size() / 3);
    std::vector<int> counts(verticesNum);
    for (std::size_t face = 0; face < facesNum; ++face)
    {
        if (!geometry::IsInside(triangles[face], verticesNum))
            continue;
        const float* const edges = &lengths[3 * face];
        const float area = geometry::MeasureArea(edges[0], edges[1], edges[2]);
        // The area is half of edge times height: lengths of 3, 4 and 5 give area 6, edge 5 and
        // height 2.4.
        mesh.faces[face] = {edges[2], 2 * area / edges[2], area};
        const auto& [a, b, c] = triangles[face];
        for (const int corner : {a, b, c})
        {
            mesh.vertexAreas[corner] += area;
            ++counts[corner];
        }
    }

    // A second pass, since the mean area at a corner is known only once all triangles have been
    // added.
    for (std::size_t face = 0; face < facesNum; ++face)
    {
        constexpr float kLeastArea = 1.1920929e-7f;
        constexpr float kTenthOfPi = 0.31415927f;
        float& area = mesh.faces[face].area;
        // Negated, so that an area that is not a number is skipped as well.
        if (!(area >= kLeastArea))
            continue;
        const auto& [a, b, c] = triangles[face];
        // At most a fifth of the corner's mean, which includes the triangle itself: area 1 beside
        // five of area 10 is compared with 0.2 * 51 / 6 = 1.7 and is small.
        const auto isSmallAt = [&](int corner)
        { return area <= 0.2f * (mesh.vertexAreas[corner] / static_cast<float>(counts[corner])); };
        const float* const edges = &lengths[3 * face];
        const float circumradius = edges[0] * edges[1] * edges[2] / (4 * area);
        // Drops a triangle whose circumcircle has more than ten times its area. Legs of 1 and 0.1
        // give area 0.05 and a circumradius of about 0.5025, thus 0.079 > 0.05. An equilateral one
        // with edges of 1 stays, as 0.105 is below 0.433.
        if (circumradius * circumradius * kTenthOfPi > area || (isSmallAt(a) && isSmallAt(b) && isSmallAt(c)))
        {
            for (const int corner : {a, b, c})
                mesh.vertexAreas[corner] -= area;
            area = 0;
        }
    }
    return mesh;
}

/// How much the stretch of a triangle's third edge and that of the height over it weigh.
struct StretchWeights
{
    float edge;
    float height;
};

// Splits the third edge at rest along the grain's axes and shares the anisotropy out by the
// squares of the parts, so the two weights add up to anisotropy.x + anisotropy.y. With {0.8, 0.2},
// an edge along the first axis gets 0.8 and its height 0.2; with equal parts both get 0.5.
std::vector<StretchWeights> WeighStretches(const TagTree& component, const Vector2& anisotropy)
{
    const auto* const planarPositions = TryFetch(component, geometry::kPlanarPositions);
    const std::span<const Vector2> positions =
        planarPositions ? *planarPositions : std::span<const Vector2>(Fetch(component, geometry::kUv0s));
    const std::span<const Triangle> triangles = Fetch(component, geometry::kTriangles);
    const auto* const grain = TryFetch(component, geometry::kGrain);
    const auto& [warp, weft, offset] = (grain ? *grain : numeric::Matrix23{{{1, 0}, {0, 1}, {0, 0}}}).columns;

    std::vector<StretchWeights> weights(triangles.size());
    for (std::size_t face = 0; face < triangles.size(); ++face)
    {
        // The weights stay 0, with which AddStretches counts the triangle as unstretched.
        if (!geometry::IsInside(triangles[face], positions.size()))
            continue;
        // The edge from the third corner to the first, as in AddStretches. The grain's offset
        // isn't needed, since it cancels out in a difference.
        const Vector2 planar = positions[triangles[face].x] - positions[triangles[face].z];
        const Vector2 edge = warp * planar.x + weft * planar.y;
        // The height stands across the edge.
        const Vector2 squares = edge * edge;
        const float sum = squares.x + squares.y;
        weights[face] = {(anisotropy.x * squares.x + anisotropy.y * squares.y) / sum,
                         (anisotropy.x * squares.y + anisotropy.y * squares.x) / sum};
    }
    return weights;
}

class TensionAlgorithmImpl : public TensionAlgorithm
{
public:
    void SetAnisotropy(unsigned component, const Vector2& anisotropy) override
    {
        // Entries from this component on are dropped, so components have to be set in ascending
        // order: 1 then 2 keeps both, 2 then 1 keeps only 1.
        anisotropies_.erase(anisotropies_.lower_bound(component), anisotropies_.end());
        anisotropies_.emplace(component, anisotropy);
        weights_.clear();
    }

    void SetAnisotropy(const Vector2& anisotropy) override
    {
        anisotropy_ = anisotropy;
        anisotropies_.clear();
        weights_.clear();
    }

    void Run(std::span<float> tensions, const TagTree& mesh) override
    {
        const std::span<const Vector3> positions = Fetch(mesh, geometry::kPositions);
        const std::span<const Triangle> triangles = Fetch(mesh, geometry::kTriangles);
        const TagTree& components = Resolve(mesh, geometry::kComponents);
        geometry::CheckLength(tensions.size(), positions.size());
        if (rest_.faces.size() != triangles.size() || rest_.vertexAreas.size() != positions.size())
        {
            rest_ = MeasureAtRest(triangles, Fetch(mesh, geometry::kEdgesLengths), positions.size());
            weights_.clear();
        }
        WeighComponents(components);

        std::ranges::fill(tensions, 0.0f);
        auto weights = weights_.begin();
        for (const auto& [tag, component] : components)
            AddStretches(tensions, positions, triangles, Fetch(component, geometry::kFaceMapping),
                         *weights++);
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
        {
            constexpr float kLeast = 1e-5f;
            float& tension = tensions[vertex];
            const float area = rest_.vertexAreas[vertex];
            // Triangles of area 1 and 3 with stretches 1.2 and 1 give (1.2 + 3) / 4 = 1.05. A
            // vertex with hardly any area or sum counts as at rest.
            tension = tension > kLeast && area > kLeast ? tension / area : 1;
        }
    }

    // Needed before another garment with the same numbers of triangles and vertices, which Run
    // can't tell from the last one. The anisotropy for all components stays.
    void Reset() override
    {
        rest_ = {};
        weights_.clear();
        anisotropies_.clear();
    }

private:
    void WeighComponents(const TagTree& components)
    {
        if (weights_.size() == components.Size())
            return;
        weights_.clear();
        for (const auto& [tag, component] : components)
        {
            const auto own = anisotropies_.find(static_cast<unsigned>(weights_.size()));
            weights_.push_back(
                WeighStretches(component, own == anisotropies_.end() ? anisotropy_ : own->second));
        }
    }

    /// Adds each triangle's area at rest, times its stretch, to its corners.
    void AddStretches(std::span<float> sums, std::span<const Vector3> positions,
                      std::span<const Triangle> triangles, std::span<const int> mapping,
                      std::span<const StretchWeights> weights) const
    {
        for (std::size_t face = 0; face < std::min(mapping.size(), weights.size()); ++face)
        {
            const Triangle* const triangle =
                geometry::FindTriangle(triangles, mapping[face], positions.size());
            if (!triangle)
                continue;
            const auto& [a, b, c] = *triangle;
            const RestFace& rest = rest_.faces[mapping[face]];
            const Vector3 edge = positions[a] - positions[c];
            const float length = Length(edge);
            float stretched = rest.area;
            // Keeps the divisions below away from tiny values. Such a triangle adds its bare area,
            // as if at rest, and one that takes no part adds 0.
            if (length > 0.01f && rest.area > 0.001f)
            {
                const float height = Length(Cross(edge, positions[b] - positions[c])) / length;
                // With weights of 0.5, a height that is 10% and an edge that is 20% longer give
                // 1.05 * 1.1 = 1.155 times the area.
                stretched *= 1 + weights[face].height * (height / rest.height - 1);
                stretched *= 1 + weights[face].edge * (length / rest.edge - 1);
            }
            sums[a] += stretched;
            sums[b] += stretched;
            sums[c] += stretched;
        }
    }

    Vector2 anisotropy_ = {0.5f, 0.5f};
    std::map<unsigned, Vector2> anisotropies_;
    RestMesh rest_;
    /// For each triangle of each component; empty until they are needed.
    std::vector<std::vector<StretchWeights>> weights_;
};

} // namespace

std::unique_ptr<TensionAlgorithm> CreateTensionAlgorithm()
{
    return std::make_unique<TensionAlgorithmImpl>();
}

} // namespace orvan::physics
