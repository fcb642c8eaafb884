#pragma once

#include "physics/solver/cloth_state.hpp"

#include <array>

namespace orvan::physics::solver
{

/// Takes cloth apart again that has gone through cloth.
///
/// Surfaces cross along a line. Each edge that pierces a triangle is moved so that this line gets shorter,
/// until it is gone, and nothing has to remember on which side cloth belongs: intersection contour
/// minimization (Volino and Magnenat-Thalmann, "Resolving surface collisions through intersection contour
/// minimization", 2006).
class Crossings
{
public:
    /// Vertices as the search for contacts knows them, numbered through all cloths.
    struct Surroundings
    {
        std::span<const Lanes> positions;
        std::span<const ClothState* const> clothAt;
        /// The nearest vertices under and over each one, or -1. Triangles are looked for around these.
        std::span<const std::array<int, 2>> near;
    };

    void Find(const Surroundings& surroundings, std::span<const ClothState* const> cloths);

    /// From now on, there are none at so many vertices.
    void Clear(std::size_t verticesNum)
    {
        counts_.assign(verticesNum, 0);
        shifts_.clear();
    }

    /// Whether cloth crosses at the vertex.
    bool AreAt(int vertex) const { return counts_[vertex] > 0; }

    /// Moves vertices out of what they cross. This doesn't make them any faster.
    void Shorten(std::span<Lanes> positions, std::span<Lanes> previous, float seconds) const;

private:
    struct Crossing;

    struct Shift
    {
        int vertex;
        Lanes velocity;
    };

    static std::optional<Crossing> FindAt(const Surroundings& surroundings, const ClothState& cloth,
                                          int edge);
    /// Looks at the triangles around another vertex.
    static std::optional<Crossing> FindAround(int other, const Surroundings& surroundings,
                                              const ClothState& cloth, int edge);
    void Add(const Crossing& crossing, std::span<const Lanes> positions);

    /// Of the crossings that each vertex takes part in.
    std::vector<int> counts_;
    std::vector<Shift> shifts_;
};

} // namespace orvan::physics::solver
