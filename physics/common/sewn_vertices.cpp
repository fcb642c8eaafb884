/*
 * Gives the vertices of a garment compact solver numbers, in which vertices with the same welding
 * target coincide. The constructor does all the work; afterwards numbers_ leads from vertex to
 * number and sources_ from number to one vertex.
 */
#include "physics/common/sewn_vertices.hpp"

#include "numeric/geometry/schema.hpp"

#include <numeric>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using geometry::IsInside;

namespace
{

std::span<const int> FetchWeldings(const TagTree& garment)
{
    const auto* const weldings = TryFetch(garment, geometry::kWeldingMapping);
    return weldings ? std::span<const int>(*weldings) : std::span<const int>();
}

} // namespace

SewnVertices::SewnVertices(std::size_t verticesNum, std::span<const int> weldings) : numbers_(verticesNum)
{
    std::iota(numbers_.begin(), numbers_.end(), 0);
    for (std::size_t vertex = 0; vertex < std::min(weldings.size(), verticesNum); ++vertex)
    {
        if (IsInside(weldings[vertex], verticesNum))
            numbers_[vertex] = weldings[vertex];
    }
    // With four vertices and weldings {0, 1, 0, 9}, numbers_ is {0, 1, 0, 3} here, sources_
    // becomes {0, 1, 3}, and numbers_ ends as {0, 1, 0, 2}.
    sources_ = numbers_;
    std::ranges::sort(sources_);
    sources_.erase(std::unique(sources_.begin(), sources_.end()), sources_.end());
    for (int& number : numbers_)
        number = static_cast<int>(std::ranges::lower_bound(sources_, number) - sources_.begin());
}

SewnVertices::SewnVertices(const TagTree& garment)
    : SewnVertices(Fetch(garment, geometry::kPositions).size(), FetchWeldings(garment))
{
}

} // namespace orvan::physics
