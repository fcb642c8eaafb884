#pragma once

#include "physics/solver/body_surface.hpp"
#include "physics/solver/cloth_mesh.hpp"

namespace orvan::physics::solver
{

/// Takes cloth along that is worn by a body which has jumped in its current motion. Other cloth stays.
void TakeAlong(const BodySurface& body, const ClothMesh& cloth, std::span<Lanes> positions);

} // namespace orvan::physics::solver
