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

/// Divides a jump into motions, each of which takes cloth along, and returns where they end. First a body
/// moves as a whole, which bends no cloth. Its limbs follow in short ways, or what hangs between legs would
/// come out on their other sides.
std::vector<std::vector<numeric::Vector3>> FindStations(std::span<const numeric::Triangle> triangles,
                                                        std::span<const numeric::Vector3> start,
                                                        std::span<const numeric::Vector3> end);

} // namespace orvan::physics::solver
