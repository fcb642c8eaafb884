/*
 * Translates between the vertices of a garment and those of a solver's cloth, in which sewn
 * vertices are one. Calling the SewnVertices with a garment vertex gives its sewn number, and
 * GetSources leads back from a number to a garment vertex. Materials and places are held by sewn
 * number, and SetMaterials turns such arrays into solver materials and snaps. Triangles, pleats
 * and fasteners are renumbered on the way in, ray hits on the way out.
 */
#include "physics/common/garment_cloth.hpp"

#include "numeric/geometry/schema.hpp"

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using geometry::IsInside;
using numeric::Triangle;
using numeric::Vector3;

void GarmentMaterials::SetupLayeredSnapping(std::span<const Vector3> barycentrics,
                                            std::span<const float> heights, std::span<const int> triangles)
{
    // Clears all places first, so that a vertex without a valid one now doesn't keep an earlier
    // one.
    std::ranges::fill(places, SnapRecord());
    const std::size_t count = std::min({barycentrics.size(), heights.size(), triangles.size()});
    for (std::size_t number = 0; const int vertex : vertices_.GetSources())
    {
        // A negative triangle means no place, and the cast would turn it into a huge face number.
        // Only two weights are kept, since the first follows from them: 0.3 and 0.5 leave 0.2.
        if (IsInside(vertex, count) && triangles[vertex] >= 0)
            places[number] = {static_cast<std::uint32_t>(triangles[vertex]), barycentrics[vertex].y,
                              barycentrics[vertex].z, heights[vertex]};
        // Counts skipped vertices too, or the places after them would belong to the wrong ones.
        ++number;
    }
}

void GarmentMaterials::SetVerticesProperties(std::span<const int> vertices, const TagTree& properties, bool)
{
    // Renumbering can break the ascending order and repeat numbers, so the flag for ordered
    // vertices is of no use here.
    std::vector<int> numbers(vertices.size());
    std::ranges::transform(vertices, numbers.begin(), [&](int vertex) { return vertices_(vertex); });
    ChangeMaterials(materials, numbers, properties);
}

std::vector<MaterialProperties> GarmentMaterials::GetInRange() const
{
    constexpr MaterialProperties usual;
    // Works on a copy, so that the full materials are still there when the places change.
    std::vector<MaterialProperties> result = materials;
    for (std::size_t vertex = 0; vertex < result.size(); ++vertex)
    {
        MaterialProperties& material = result[vertex];
        // The distance counts on either side of the surface. With a snapping height of 2, a vertex
        // at -1.5 keeps its snapping and one at 3 gets the usual values.
        if (std::abs(places[vertex].height) <= material.snappingHeight)
            continue;
        material.snappingDistance = usual.snappingDistance;
        material.snappingCoefficient = usual.snappingCoefficient;
    }
    return result;
}

GarmentCloth::GarmentCloth(solver::Solver& solver, SewnVertices vertices, std::span<const Vector3> positions,
                           std::span<const Triangle> triangles)
    : vertices_(std::move(vertices))
{
    std::vector<Triangle> sewn(triangles.size());
    std::ranges::transform(triangles, sewn.begin(),
                           [this](const Triangle& triangle) { return vertices_(triangle); });
    // Positions and triangles must both be in sewn numbers. The cloth is only pointed to, so it
    // has to stay alive in the solver.
    cloth_ = &solver.AddCloth(vertices_.Gather(positions), sewn);
}

std::optional<solver::RayHit> GarmentCloth::CastRay(const Vector3& origin, const Vector3& direction) const
{
    auto hit = cloth_->CastRay(origin, direction);
    if (hit)
        hit->vertex = vertices_.GetSources()[hit->vertex];
    return hit;
}

void GarmentCloth::SetPleats(std::vector<solver::Pleat> pleats)
{
    for (auto& [start, end, firstApex, secondApex, angle] : pleats)
    {
        // The bindings refer to the pleat itself, so writing through these pointers renumbers it
        // in place.
        for (int* const vertex : {&start, &end, &firstApex, &secondApex})
            *vertex = vertices_(*vertex);
    }
    cloth_->SetPleats(pleats);
}

void GarmentCloth::SetFasteners(std::vector<numeric::Edge> pairs)
{
    for (numeric::Edge& pair : pairs)
        pair = vertices_(pair);
    // Has to follow the renumbering: if vertices 10 and 25 are both sewn into 7, their pair
    // becomes (7, 7) and would fasten a vertex to itself.
    std::erase_if(pairs, [](const numeric::Edge& pair) { return pair.x == pair.y; });
    cloth_->SetFasteners(pairs);
}

void GarmentCloth::SetMaterials(std::span<const MaterialProperties> materials,
                                std::span<const SnapRecord> places, const std::optional<Wearer>& wearer)
{
    std::vector<solver::Material> own(materials.size());
    std::ranges::transform(materials, own.begin(), MakeSolverMaterial);
    // Comparing bytes lets a NaN equal itself, so it doesn't cause a new upload each time. That 0
    // and -0 differ costs at most a needless one.
    const auto isSame = [](const solver::Material& left, const solver::Material& right)
    { return std::memcmp(&left, &right, sizeof(solver::Material)) == 0; };
    // The solver takes long to adopt them, and often it is only the places that have changed.
    if (!std::ranges::equal(own, materials_, isSame))
    {
        cloth_->SetMaterials(own);
        // Remembered only after the solver has taken them, so a failed attempt is repeated next
        // time.
        materials_ = std::move(own);
    }
    if (!wearer)
        return;

    std::vector<solver::Snap> onBody;
    std::map<unsigned, std::vector<solver::Snap>> onGarments;
    for (std::size_t vertex = 0; vertex < places.size(); ++vertex)
    {
        const auto& [face, second, third, height] = places[vertex];
        const float distance = materials[vertex].snappingDistance;
        const float coefficient = materials[vertex].snappingCoefficient;
        // The sum tests three numbers at once, as a NaN or an infinity in one of them makes it
        // non-finite.
        if (face == SnapRecord::kNoFace || !IsHeld(distance, coefficient) ||
            !std::isfinite(second + third + height))
            continue;
        // Garments are keyed by their first face, so the one before the next larger key contains
        // the face. With garments from 1000 and 1500, face 1200 is triangle 200 of the first; face
        // 400 lies before both and so on the body.
        const auto next = wearer->garments.upper_bound(face);
        const bool isOnBody = next == wearer->garments.begin();
        const unsigned firstFace = isOnBody ? wearer->firstFace : std::prev(next)->first;
        std::vector<solver::Snap>& snaps = isOnBody ? onBody : onGarments[firstFace];
        snaps.push_back({.vertex = static_cast<int>(vertex),
                         .triangle = static_cast<int>(face - firstFace),
                         .weights = {1 - second - third, second, third},
                         .height = height,
                         .strength = std::clamp(coefficient, 0.0f, 1.0f),
                         .distance = std::clamp(distance, 0.0f, 1e6f)});
    }
    cloth_->SetSnaps(*wearer->body, onBody);
    for (const auto& [firstFace, snaps] : onGarments)
        cloth_->AddSnaps(*wearer->garments.at(firstFace), snaps);
}

// Only a difference between the flags reverses the order; if both are turned, the later one still
// goes over the earlier.
void ArrangeLayers(solver::Cloth& earlier, bool isEarlierTurned, solver::Cloth& later, bool isLaterTurned)
{
    if (isEarlierTurned == isLaterTurned)
        later.PutOver(earlier);
    else
        earlier.PutOver(later);
}

std::vector<solver::Pleat> ReadPleats(const TagTree& garment)
{
    std::vector<solver::Pleat> pleats;
    for (const auto& [tag, set] : FindOr(garment, geometry::kPleatSets))
    {
        const auto* const angles = TryFetch(set, geometry::kPleatsAngles);
        const auto* const shapes =
            TryFetch<Array<numeric::sda::Vector<4, int>>>(set, geometry::tags::kShapes);
        for (std::size_t hinge = 0; angles && hinge < angles->size(); ++hinge)
        {
            // The angles set the number of pleats. With three angles and two shapes, the third
            // pleat gets -1 for all its vertices.
            const bool hasShape = shapes && hinge < shapes->size();
            const auto& [start, end, firstApex, secondApex] =
                hasShape ? (*shapes)[hinge] : numeric::sda::Vector<4, int>{-1, -1, -1, -1};
            pleats.push_back({start, end, firstApex, secondApex, (*angles)[hinge]});
        }
    }
    return pleats;
}

} // namespace orvan::physics
