#include "physics/solver/calming.hpp"

#include "numeric/geometry/sets.hpp"
#include "physics/solver/tuning.hpp"

namespace orvan::physics::solver
{

using numeric::geometry::Sets;

namespace
{

constexpr int kBlockSize = 512;

/// What tells how a piece turns, from a point of it.
struct Moments
{
    float mass = 0;
    Lanes ways = {};
    /// The sums of the ways times each of their three parts.
    Lanes x = {};
    Lanes y = {};
    Lanes z = {};
    /// Of angular momentum.
    Lanes lost = {};

    void Add(float vertexMass, Lanes way, Lanes slowed)
    {
        mass += vertexMass;
        ways += way * vertexMass;
        x += way * (way[0] * vertexMass);
        y += way * (way[1] * vertexMass);
        z += way * (way[2] * vertexMass);
        lost += Cross(way, slowed) * vertexMass;
    }

    void Add(const Moments& other)
    {
        mass += other.mass;
        ways += other.ways;
        x += other.x;
        y += other.y;
        z += other.z;
        lost += other.lost;
    }

    Lanes GetCentre() const { return ways * (1 / mass); }

    /// The angular velocity that gives back what was lost. What is as thin as a thread has none.
    Lanes GetTurn() const
    {
        const Lanes centre = GetCentre();
        Lanes inertia[] = {ways * centre[0] - x, ways * centre[1] - y, ways * centre[2] - z};
        const float trace = -(inertia[0][0] + inertia[1][1] + inertia[2][2]);
        for (int axis = 0; axis < 3; ++axis)
            inertia[axis][axis] += trace;
        const Lanes columns[] = {Cross(inertia[1], inertia[2]), Cross(inertia[2], inertia[0]),
                                 Cross(inertia[0], inertia[1])};
        const float determinant = Dot(inertia[0], columns[0]);
        if (!(determinant > 1e-6f * trace * trace * trace))
            return Lanes{};
        return Interpolate(lost, columns[0], columns[1], columns[2]) * (1 / determinant);
    }
};

} // namespace

Calming::Calming(const ClothMesh& mesh) : before_(mesh.neighbours.size()), shares_(mesh.neighbours.size())
{
    Sets sets(before_.size());
    for (const auto& [first, second] : mesh.edges)
        sets.Join(first, second);
    std::vector<Edge> members;
    for (const int piece : sets.Number())
        members.push_back({piece, static_cast<int>(members.size())});
    pieces_ = Lists(before_.size(), members);
}

void Calming::Apply(const ClothMesh& mesh, std::span<const Material> materials,
                    std::span<const Lanes> positions, std::span<Lanes> velocities, float seconds)
{
    const Lists& neighbours = mesh.neighbours;
    const int verticesNum = static_cast<int>(positions.size());
    ForBlocks(verticesNum, kBlockSize,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                  {
                      const float inverseMass = positions[vertex][3];
                      const auto count = static_cast<float>(neighbours[vertex].size());
                      before_[vertex] = velocities[vertex];
                      shares_[vertex] = inverseMass > 0 ? materials[vertex].damping * seconds /
                                                              (tuning::kStep * inverseMass * count)
                                                        : 0;
                  }
              });
    ForBlocks(verticesNum, kBlockSize,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                  {
                      Lanes change = {};
                      for (const int neighbour : neighbours[vertex])
                          change += (before_[neighbour] - before_[vertex]) *
                                    std::min(shares_[vertex], shares_[neighbour]);
                      velocities[vertex] += change * positions[vertex][3];
                  }
              });

    for (int piece = 0; piece < static_cast<int>(pieces_.size()); ++piece)
        if (pieces_[piece].size() >= 3)
            GiveBackTurn(pieces_[piece], positions, velocities);
}

void Calming::GiveBackTurn(std::span<const int> piece, std::span<const Lanes> positions,
                           std::span<Lanes> velocities) const
{
    const Lanes origin = WithoutMass(positions[piece.front()]);
    const int count = static_cast<int>(piece.size());
    std::vector<Moments> blocks((piece.size() + kBlockSize - 1) / kBlockSize);
    ForBlocks(count, kBlockSize,
              [&](int first, int last)
              {
                  Moments moments;
                  for (const int vertex : piece.subspan(first, last - first))
                      if (positions[vertex][3] > 0)
                          moments.Add(1 / positions[vertex][3], WithoutMass(positions[vertex]) - origin,
                                      before_[vertex] - velocities[vertex]);
                  blocks[first / kBlockSize] = moments;
              });
    Moments all;
    for (const Moments& moments : blocks)
        all.Add(moments);
    if (all.mass == 0)
        return;
    const Lanes turn = all.GetTurn();
    const Lanes centre = origin + all.GetCentre();
    ForBlocks(count, kBlockSize,
              [&](int first, int last)
              {
                  for (const int vertex : piece.subspan(first, last - first))
                      if (positions[vertex][3] > 0)
                          velocities[vertex] +=
                              WithoutMass(Cross(turn, WithoutMass(positions[vertex]) - centre));
              });
}

} // namespace orvan::physics::solver
