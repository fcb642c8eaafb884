/*
 * Puts a garment back onto a body from stored places: a body triangle, corner weights and a height
 * for each vertex. Resnap turns the profile tree into a Profile, computes the unit normals of the
 * body's triangles once, and lets PutBack rebuild the positions. Smoothing, welding and new
 * normals follow in this order, as each works on the positions that the step before has left. The
 * two functions at the end supply ready profiles in the form that ReadProfile expects.
 */
#include "numeric/geometry/resnapping.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/lanes.hpp"
#include "numeric/geometry/normals.hpp"
#include "numeric/geometry/projection.hpp"
#include "numeric/geometry/schema.hpp"

#include <limits>
#include <optional>

namespace orvan::numeric::geometry
{

namespace
{

// A range of heights with both ends included. NaN is in no range.
struct HeightLimits
{
    float lower;
    float upper;

    bool Include(float height) const { return height >= lower && height <= upper; }

    /// From 0 at the lower limit to 1 at the upper one. Equal limits make a step.
    float Ramp(float height) const
    {
        // Negated so that NaN also ends here, with 0.
        if (!(height > lower))
            return 0;
        // Limits of 1 and 5 turn a height of 2 into 0.25.
        const float share = (height - lower) / (upper - lower); // NaN for infinite limits
        // A NaN share fails the comparison and so counts as 1.
        return height < upper && share < 1 ? share : 1;
    }
};

// Without a ramp the weight is 1 at every height.
struct Smoothing
{
    std::uint32_t iterations;
    std::optional<HeightLimits> ramp;
};

// The window has an effect only together with skipsExterior.
struct Profile
{
    bool skipsExterior;
    HeightLimits window;
    std::optional<Smoothing> smoothing;
    bool updatesNormals;
};

// What the tree leaves out gets a default: nothing is skipped for its place or height, nothing is
// smoothed, and normals stay as they are.
Profile ReadProfile(const TagTree& tree)
{
    // Vertices that the body has no triangle for are always skipped.
    constexpr NamedValue<bool> kSkipNames[] = {{"Invalid", false}, {"Exterior", true}};
    constexpr float kLargest = std::numeric_limits<float>::max();

    const TagTree& skipLimits = FindOr(tree, Tag("Skip") / "HeightLimits");
    // A missing limit becomes the largest finite float of its sign, so that a window without
    // limits lets every finite height through.
    Profile profile = {
        .skipsExterior = FetchNameOr(tree, "Skip", kSkipNames, "skip profile coercion failed", false),
        .window = {FetchOr(skipLimits, Nth(0), -kLargest), FetchOr(skipLimits, Nth(1), kLargest)},
        .smoothing = {},
        .updatesNormals = Find(tree, "UpdateNormals") != nullptr,
    };
    // The node's presence turns smoothing on, even if it is empty; it then runs 3 iterations.
    if (const TagTree* const smooth = Find(tree, "Smooth"))
    {
        profile.smoothing = {.iterations = FetchOr<std::uint32_t>(*smooth, "Iterations", 3), .ramp = {}};
        // Unlike the limits for skipping, these have no defaults to fall back on: once the node is
        // there, both are fetched.
        if (const TagTree* const limits = Find(*smooth, "HeightLimits"))
            profile.smoothing->ramp = {Fetch<float>(*limits, Nth(0)), Fetch<float>(*limits, Nth(1))};
    }
    return profile;
}

/// Where a garment's vertices are on the body.
struct Places
{
    // Indices into the body's triangles. The three arrays run in parallel, with element k for the
    // garment's vertex k.
    std::span<const int> triangles;
    std::span<const Vector3> weights;
    std::span<const float> heights;
};

// Views of arrays that Resnap holds while PutBack runs. Positions are in lanes already, so that
// they needn't be converted again for each garment vertex.
struct Body
{
    std::span<const Triangle> triangles;
    std::span<const Lanes> positions;
    std::span<const Lanes> unitNormals; ///< of the triangles
};

[[gnu::noinline]] void ComputeUnitNormals(std::span<Lanes> unitNormals, std::span<const Triangle> triangles,
                                          std::span<const Lanes> positions)
{
    const auto computeNormal = [&](std::size_t triangle) -> Lanes
    {
        const auto& [a, b, c] = triangles[triangle];
        // The zero only fills the triangle's place, to keep normals and triangles in step. PutBack
        // doesn't use it, since FindTriangle refuses the same triangle.
        if (!IsInside(triangles[triangle], positions.size()))
            return Lanes{};
        // Takes the same edges in the same order as ProjectOntoTriangle, so that a positive height
        // means the same side of the triangle.
        return Cross(positions[b] - positions[a], positions[c] - positions[b]);
    };
    constexpr float kLeastSquare = 1e-30f; // below it, floats lose digits
    NormalizeEach(triangles.size(), computeNormal, kLeastSquare, sda::Direction,
                  [&](std::size_t triangle, Lanes normal) { unitNormals[triangle] = normal; });
}

// Reads all three arrays of places at each vertex without a check, so the caller has to cut the
// positions to the shortest of them.
[[gnu::noinline]] void PutBack(std::span<Vector3> positions, const Places& places, const Body& body,
                               const Profile& profile)
{
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        const Vector3& weights = places.weights[vertex];
        const float height = places.heights[vertex];
        // A vertex that is skipped here, or that has no valid triangle below, keeps the position
        // it had.
        if (profile.skipsExterior && !(AreInside(weights) && profile.window.Include(height)))
            continue;
        const int index = places.triangles[vertex];
        const Triangle* const triangle = FindTriangle(body.triangles, index, body.positions.size());
        if (!triangle)
            continue;
        const auto& [a, b, c] = *triangle;
        // The same sum as in UnprojectFromTriangle. Weights of (0.5, 0.5, 0) and a height of 2
        // give the middle of a and b, moved by 2 along the normal.
        Store(positions[vertex], body.positions[a] * weights.x + body.positions[b] * weights.y +
                                     body.positions[c] * weights.z + body.unitNormals[index] * height);
    }
}

/// Moves each vertex towards the average of its neighbours. One that shares several triangles with it counts
/// as often.
void Smooth(std::span<Vector3> positions, std::span<const Triangle> triangles, std::span<const float> heights,
            const Smoothing& smoothing)
{
    struct Neighbours
    {
        Vector3 sum;
        std::uint32_t count;

        void Add(const Vector3& first, const Vector3& second)
        {
            sum = sum + first + second;
            // Each triangle adds its two other corners. Inside a closed fan of 6 triangles the
            // count is 12, with each of the 6 neighbours in the sum twice.
            count += 2;
        }
    };

    Array<Neighbours> neighbours(positions.size());
    for (std::uint32_t iteration = 0; iteration < smoothing.iterations; ++iteration)
    {
        // The sums start afresh and are complete before any position changes. Each iteration thus
        // sees only the results of the one before, and the order of vertices doesn't matter.
        std::ranges::fill(neighbours, Neighbours{});
        for (const Triangle& triangle : triangles)
        {
            if (!IsInside(triangle, positions.size()))
                continue;
            const auto& [a, b, c] = triangle;
            neighbours[a].Add(positions[b], positions[c]);
            neighbours[b].Add(positions[a], positions[c]);
            neighbours[c].Add(positions[b], positions[a]);
        }

        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
        {
            const auto& [sum, count] = neighbours[vertex];
            // A vertex without triangles has no average to move to, and its count would make the
            // factor below infinite.
            if (count == 0)
                continue;
            float weight = 1;
            // There may be fewer heights than positions. Vertices past their end get the weight 0
            // instead of a read out of range.
            if (smoothing.ramp)
                weight = vertex < heights.size() ? smoothing.ramp->Ramp(heights[vertex]) : 0;
            positions[vertex] = Blend(sum * (1 / static_cast<float>(count)), positions[vertex], weight);
        }
    }
}

} // namespace

void Resnap(TagTree& mesh, const TagTree& body, const TagTree& profileTree)
{
    const Profile profile = ReadProfile(profileTree);
    const std::span<const Vector3> weights = Fetch(mesh, kSnapBarycentrics);
    const std::span<const float> heights = Fetch(mesh, kSnapHeights);
    const std::span<const Triangle> bodyTriangles = Fetch(body, kTriangles);
    const std::span<const int> snapIndices = Fetch(mesh, kSnapIndices);
    const std::span<const Vector3> bodyPositions = Fetch(body, kPositions);
    std::span<const Triangle> triangles;
    // The mesh's own triangles are fetched only for the steps that use them; putting vertices back
    // needs just the body's.
    if (profile.smoothing || profile.updatesNormals)
        triangles = Fetch(mesh, kTriangles);

    // A mesh without positions gets one for each weight. They are zeroed because PutBack leaves
    // skipped vertices alone, and these then lie at the origin.
    if (!TryFetch(mesh, kPositions))
        std::ranges::fill(FetchResized(mesh, kPositions, weights.size()), Vector3{});
    const std::span<Vector3> positions = Fetch(mesh, kPositions);
    std::span<Vector3> normals;
    if (profile.updatesNormals)
        normals = FetchResized(mesh, kNormals, positions.size());

    // With 100 positions but 80 snap indices, only the first 80 vertices are put back. Smoothing
    // and normals still cover all 100.
    const std::size_t count =
        std::min({positions.size(), weights.size(), heights.size(), snapIndices.size()});
    // Many vertices share a triangle, and its normal is most of the work.
    Array<Lanes> widePositions(bodyPositions.size());
    std::ranges::transform(bodyPositions, widePositions.begin(),
                           [](const Vector3& position) { return ToLanes(position); });
    Array<Lanes> unitNormals(bodyTriangles.size());
    ComputeUnitNormals(unitNormals, bodyTriangles, widePositions);
    PutBack(positions.first(count), {snapIndices, weights, heights},
            {bodyTriangles, widePositions, unitNormals}, profile);

    if (profile.smoothing)
    {
        Smooth(positions, triangles, heights, *profile.smoothing);
        // Vertices welded together can have different neighbours, so smoothing may pull them
        // apart. Copying the position closes the seam again.
        if (const auto* const weldings = TryFetch(mesh, kWeldingMapping))
            CopyToWelded<Vector3>(positions, *weldings);
    }
    // Comes last, so that the normals fit the smoothed and welded positions.
    if (profile.updatesNormals)
        AccumulateTriangleNormals(normals, triangles, positions);
}

// Built on the first call and kept until the program ends, so the reference may be held.
const TagTree& PlainResnapping()
{
    static const TagTree profile = MakeMask({"UpdateNormals"});
    return profile;
}

// Smooths three times with weights that rise from 0 at height 1 to 1 at height 5; a height of 3
// gets 0.5. Without a "Skip" node, no vertex is left out for being outside.
const TagTree& SmoothResnapping()
{
    static const TagTree profile = []
    {
        TagTree tree;
        MergeAssign(tree, Tag("Smooth") / "Iterations", 3);
        TagTree& limits = Merge(tree, Tag("Smooth") / "HeightLimits");
        // ReadProfile takes the limits by position, so the lower one must be appended first.
        Assign(limits.Append("").tree, 1);
        Assign(limits.Append("").tree, 5);
        // The node needs no value, as ReadProfile only asks whether it exists.
        Merge(tree, "UpdateNormals");
        return tree;
    }();
    return profile;
}

} // namespace orvan::numeric::geometry
