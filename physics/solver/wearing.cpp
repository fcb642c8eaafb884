#include "physics/solver/wearing.hpp"

#include "physics/solver/tuning.hpp"

namespace orvan::physics::solver
{

namespace
{

constexpr int kBlockSize = 256;

/// What is worn touches the body in some places, and isn't far away in most.
bool IsWorn(std::span<const Carriage> carriages)
{
    const auto count = [&](float farthest)
    {
        return std::ranges::count_if(
            carriages, [&](float distance) { return distance < farthest; }, &Carriage::distance);
    };
    const auto all = static_cast<std::ptrdiff_t>(carriages.size());
    return 10 * count(tuning::kWornTouch) >= all && 2 * count(tuning::kWornReach) >= all;
}

/// Neighbours may follow different limbs. A mean of turns, unlike one of ways, doesn't bend straight sleeves.
void Smooth(std::vector<Carriage>& carriages, const Lists& neighbours)
{
    const std::vector<Carriage> before = carriages;
    ForBlocks(static_cast<int>(carriages.size()), kBlockSize,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                  {
                      if (neighbours[vertex].empty())
                          continue;
                      const float share = 1 / static_cast<float>(neighbours[vertex].size());
                      for (int column = 0; column < 4; ++column)
                      {
                          Lanes sum = {};
                          for (const int neighbour : neighbours[vertex])
                              sum += before[neighbour].columns[column];
                          carriages[vertex].columns[column] = sum * share;
                      }
                  }
              });
}

} // namespace

void TakeAlong(const BodySurface& body, const ClothMesh& cloth, std::span<Lanes> positions)
{
    if (positions.empty())
        return;
    const Lanes origin = WithoutMass(positions.front());
    std::vector<Carriage> carriages(positions.size());
    ForBlocks(static_cast<int>(positions.size()), kBlockSize,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                      carriages[vertex] = body.FindCarriage(WithoutMass(positions[vertex]), origin);
              });
    if (!IsWorn(carriages))
        return;

    constexpr int kSmoothings = 50;
    for (int smoothing = 0; smoothing < kSmoothings; ++smoothing)
        Smooth(carriages, cloth.neighbours);
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        const auto& [x, y, z, translation] = carriages[vertex].columns;
        const Lanes position = positions[vertex];
        if (position[3] > 0)
            positions[vertex] +=
                WithoutMass(Interpolate(position - origin, x, y, z) + translation - position);
    }
}

} // namespace orvan::physics::solver
