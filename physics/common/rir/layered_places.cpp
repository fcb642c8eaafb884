/*
 * Looks for a face of a lower layer near each vertex of a material, and replaces the vertex's snap
 * record if that face is nearer. The layers of the vertices are read first, because the highest of
 * them limits which faces are gathered. The boxes of those faces go into an R-tree, which is then
 * asked once for each vertex. Only snaps is written, and its old heights take part in the
 * comparison, so it must be filled beforehand.
 */
#include "physics/common/rir/layered_places.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/cuboid.hpp"
#include "numeric/geometry/projection.hpp"

#include <boost/geometry/algorithms/distance.hpp>
#include <boost/geometry/geometries/box.hpp>
#include <boost/geometry/geometries/point.hpp>
#include <boost/geometry/index/rtree.hpp>

#include <array>
#include <vector>

namespace orvan::physics::rir
{

namespace
{

namespace index = boost::geometry::index;
using Point = boost::geometry::model::point<double, 3, boost::geometry::cs::cartesian>;
using Box = boost::geometry::model::box<Point>;

struct Candidate
{
    Triangle vertices;
    unsigned face;
    unsigned layer;
};

using BoxedCandidate = std::pair<Box, std::size_t>;

Point MakePoint(const Vector3& vector)
{
    return {vector.x, vector.y, vector.z};
}

} // namespace

void FindLayeredPlaces(RirKernel& kernel, unsigned material, std::span<const Vector3> positions,
                       std::span<SnapRecord> snaps)
{
    ClothSimLibInterface& simulator = kernel.GetSimulator();
    const auto [first, count] = simulator.GetVertices(material);
    std::vector<unsigned> layers(count);
    for (unsigned vertex = 0; vertex < count; ++vertex)
        kernel.Check(simulator.QV_GetVertexLayerGlobal(material, vertex, layers[vertex]),
                     "QV_GetVertexLayerGlobal");
    // Faces at or above this layer can't be below any vertex. With vertices on layers 2 and 3,
    // faces up to layer 2 are kept; without vertices it is 0 and no face is.
    const unsigned highest = layers.empty() ? 0 : *std::ranges::max_element(layers);

    // The first material is the body, on which they belong already.
    std::vector<Candidate> candidates;
    std::vector<BoxedCandidate> boxes;
    for (unsigned face = simulator.GetFaces(1).first; face < simulator.GetFacesNum(); ++face)
    {
        Candidate candidate = {.vertices = {}, .face = face, .layer = 0};
        kernel.Check(simulator.GetFaceLayerGlobal(face, candidate.layer), "GetFaceLayerGlobal");
        if (candidate.layer >= highest)
            continue;
        kernel.Check(simulator.QV_GetFaceGlobal(face, candidate.vertices), "QV_GetFaceGlobal");
        // The three indices are used on positions right below, so a face that reaches beyond the
        // array must be left out here.
        if (!numeric::geometry::IsInside(candidate.vertices, positions.size()))
            continue;
        const auto& [a, b, c] = candidate.vertices;
        const auto bounds = numeric::sda::BoundsOf<3>(std::array{positions[a], positions[b], positions[c]});
        // The box carries the index that its candidate is about to get, so this has to come before
        // the push_back.
        boxes.emplace_back(Box(MakePoint(bounds.minimum), MakePoint(bounds.maximum)), candidates.size());
        candidates.push_back(candidate);
    }
    const index::rtree<BoxedCandidate, index::rstar<16>> tree(boxes);

    for (unsigned vertex = 0; vertex < count; ++vertex)
    {
        const Vector3& position = positions[first + vertex];
        // The tree suits the highest vertex, so each vertex needs its own test: a face on layer 2
        // fits a vertex on layer 3, but not one on layer 2.
        const auto isLower = [&](const BoxedCandidate& boxed)
        { return candidates[boxed.second].layer < layers[vertex]; };
        // Nearness is measured to the boxes here; the distance to the triangle itself follows from
        // the projection.
        const auto found = tree.qbegin(index::satisfies(isLower) && index::nearest(MakePoint(position), 1));
        if (found == tree.qend())
            continue;
        const Candidate& candidate = candidates[found->second];
        const auto& [a, b, c] = candidate.vertices;
        const auto [weights, height] =
            numeric::geometry::ProjectOntoTriangle(position, positions[a], positions[b], positions[c]);
        SnapRecord& snap = snaps[first + vertex];
        // Heights have a sign, so sizes are compared: -0.2 replaces 0.5, and a tie keeps the old
        // record.
        if (std::abs(height) < std::abs(snap.height))
            snap = {candidate.face, weights.y, weights.z, height};
    }
}

} // namespace orvan::physics::rir
