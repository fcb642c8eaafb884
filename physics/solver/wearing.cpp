#include "physics/solver/wearing.hpp"

namespace orvan::physics::solver
{

void TakeAlong(const BodySurface& body, const ClothMesh& cloth, std::span<Lanes> positions)
{
    constexpr int kBlockSize = 256;
    const int verticesNum = static_cast<int>(positions.size());
    if (verticesNum == 0)
        return;
    const Lanes origin = WithoutMass(positions.front());
    std::vector<Carriage> carriages(verticesNum);
    ForBlocks(verticesNum, kBlockSize,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                      carriages[vertex] = body.FindCarriage(WithoutMass(positions[vertex]), origin);
              });

    // What is worn touches the body in some places, and isn't far away in most.
    constexpr float kTouch = 1;
    constexpr float kNear = 30;
    const auto count = [&](float farthest)
    {
        return std::ranges::count_if(
            carriages, [&](float distance) { return distance < farthest; }, &Carriage::distance);
    };
    if (10 * count(kTouch) < verticesNum || 2 * count(kNear) < verticesNum)
        return;

    // Neighbours may follow different limbs. A mean of turns, unlike one of ways, doesn't bend straight
    // sleeves.
    constexpr int kSmoothings = 50;
    std::vector<Carriage> before;
    for (int smoothing = 0; smoothing < kSmoothings; ++smoothing)
    {
        before = carriages;
        ForBlocks(verticesNum, kBlockSize,
                  [&](int first, int last)
                  {
                      for (int vertex = first; vertex < last; ++vertex)
                      {
                          const std::span<const int> neighbours = cloth.neighbours[vertex];
                          if (neighbours.empty())
                              continue;
                          const float share = 1 / static_cast<float>(neighbours.size());
                          for (int column = 0; column < 4; ++column)
                          {
                              Lanes sum = {};
                              for (const int neighbour : neighbours)
                                  sum += before[neighbour].columns[column];
                              carriages[vertex].columns[column] = sum * share;
                          }
                      }
                  });
    }
    for (int vertex = 0; vertex < verticesNum; ++vertex)
    {
        const auto& [x, y, z, translation] = carriages[vertex].columns;
        const Lanes position = positions[vertex];
        if (position[3] > 0)
            positions[vertex] +=
                WithoutMass(Interpolate(position - origin, x, y, z) + translation - position);
    }
}

} // namespace orvan::physics::solver
