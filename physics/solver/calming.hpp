#pragma once

#include "physics/solver/cloth_mesh.hpp"
#include "physics/solver/lanes.hpp"
#include "physics/solver/solver.hpp"

namespace orvan::physics::solver
{

/// Lets neighbouring vertices of a cloth exchange momentum, as much as their materials' damping says. This is
/// a viscosity, explicit in time. With the neighbours j of vertex i,
///
///     v_i += 1 / m_i sum min(s_i, s_j) (v_j - v_i)
///
/// This would slow down how a piece of cloth turns as a whole, which it gets back. Its angular velocity comes
/// from the angular momentum that was lost and the tensor of inertia, as in the damping of Müller et al.,
/// "Position based dynamics", 2007.
class Calming
{
public:
    explicit Calming(const ClothMesh& mesh);

    /// Takes the mesh that it was made for, with values for each of its vertices.
    void Apply(const ClothMesh& mesh, std::span<const Material> materials, std::span<const Lanes> positions,
               std::span<Lanes> velocities, float seconds);

private:
    void GiveBackTurn(std::span<const int> piece, std::span<const Lanes> positions,
                      std::span<Lanes> velocities) const;

    /// The vertices of each piece, which has no edge in common with the others.
    Lists pieces_;
    std::vector<Lanes> before_;
    /// How much of its momentum a vertex gives to each neighbour at the most, s, as a mass.
    std::vector<float> shares_;
};

} // namespace orvan::physics::solver
