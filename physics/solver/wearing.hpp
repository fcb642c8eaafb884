#pragma once

#include "physics/solver/body_surface.hpp"
#include "physics/solver/cloth_mesh.hpp"

namespace orvan::physics::solver
{

/// Takes cloth along that is worn by a body which has jumped in its current motion. Other cloth stays.
///
/// This is linear blend skinning, x' = sum w_b T_b x, where the bones b are the body's triangles next to the
/// cloth, and the weights w come from smoothing their transformations T along the cloth.
void TakeAlong(const BodySurface& body, const ClothMesh& cloth, std::span<Lanes> positions);

} // namespace orvan::physics::solver
