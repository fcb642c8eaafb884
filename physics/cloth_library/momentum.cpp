/*
 * Reduces the vertices of a body to the motion of one rigid whole. A first pass gathers the mean
 * position and velocity, weighted by mass. The second measures spin and inertia about these means,
 * so it can't be merged with the first.
 */
#include "physics/cloth_library/momentum.hpp"

namespace orvan::physics::rir
{

Momentum MeasureMomentum(const RestoredBody& body)
{
    std::vector<Vector3> positions(body.GetVerticesNum());
    std::vector<Vector3> velocities(positions.size());
    body.GetPositions(positions);
    body.GetVelocities(velocities);
    const auto massOf = [&](std::size_t vertex)
    {
        // An inverse mass of 4 weighs 0.25. A pinned vertex, whose inverse is 0, weighs 1 instead
        // of infinitely much.
        const float inverse = body.GetState().materials[vertex].inverseMass;
        return body.GetCloth() && inverse > 0 ? 1 / inverse : 1.0f;
    };
    Momentum result;
    float mass = 0;
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        mass += massOf(vertex);
        result.center += positions[vertex] * massOf(vertex);
        result.velocity += velocities[vertex] * massOf(vertex);
    }
    // A body without vertices gives zeros here instead of a division by zero.
    if (mass == 0)
        return result;
    result.center = result.center / mass;
    result.velocity = result.velocity / mass;
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        const Vector3 arm = positions[vertex] - result.center;
        result.angular += Cross(arm, velocities[vertex] - result.velocity) * massOf(vertex);
        result.inertia += Dot(arm, arm) * massOf(vertex);
    }
    return result;
}

} // namespace orvan::physics::rir
