/*
 * Reads and changes bodies that have been restored, and lets a caller drag one cloth by a vertex.
 * A body is named by its material number, or found from a global vertex or face number that runs
 * through all bodies. In the second case numbering_ gives the owner, and the start of the owner's
 * run is subtracted to get the body's own number. The grip is state that lasts between calls:
 * gripped_ is set by a catch, needed by a move and cleared by a release.
 */
#include "physics/cloth_library/library.hpp"
#include "physics/cloth_library/momentum.hpp"

namespace orvan::physics::rir
{

Status Library::QV_GetVertex(unsigned material, unsigned vertex, Vector3& position)
{
    return Try([&] { position = At(material).GetPosition(vertex); });
}

// If the first body has 100 vertices, the global number 120 is vertex 20 of the second one.
Status Library::QV_GetVertexGlobal(unsigned vertex, Vector3& position)
{
    return Try(
        [&]
        {
            const unsigned owner = numbering_.FindOwner(vertex, &Counts::vertices);
            position = bodies_[owner].GetPosition(vertex - numbering_.GetRun(owner, &Counts::vertices).first);
        });
}

Status Library::QV_GetVertices(unsigned material, std::span<Vector3> positions)
{
    return Try(
        [&]
        {
            CheckSize(positions.size(), At(material).GetVerticesNum());
            At(material).GetPositions(positions);
        });
}

Status Library::QV_SetVertices(unsigned material, std::span<const Vector3> positions)
{
    return Try(
        [&]
        {
            // The span is checked before the body is touched, so a refused one leaves all
            // positions as they were.
            CheckSize(positions.size(), At(material).GetVerticesNum());
            At(material).SetPositions(positions);
        });
}

Status Library::QV_MoveVertex(unsigned material, unsigned vertex, const Vector3& displacement)
{
    return Try([&] { At(material).MoveVertex(vertex, displacement); });
}

Status Library::QV_GetVelocity(unsigned material, unsigned vertex, Vector3& velocity)
{
    return Try([&] { velocity = At(material).GetVelocity(vertex); });
}

Status Library::QV_SetVelocity(unsigned material, unsigned vertex, const Vector3& velocity)
{
    return Try(
        [&]
        {
            // CheckNumbers takes a span, so the single velocity is passed as a span of one. It
            // comes before the change, so a refused velocity is not stored.
            CheckNumbers(std::span(&velocity, 1));
            At(material).SetVelocity(vertex, velocity);
        });
}

Status Library::QV_GetFacesReferenced(unsigned material, std::span<Triangle> faces)
{
    return Try(
        [&]
        {
            const auto& triangles = At(material).GetState().triangles;
            // The copy below knows only where the span begins, not where it ends, so the sizes
            // must be compared first.
            CheckSize(faces.size(), triangles.size());
            std::ranges::copy(triangles, faces.begin());
        });
}

Status Library::QV_GetFaceGlobal(unsigned face, Triangle& vertices)
{
    return Try(
        [&]
        {
            // Two runs are in play: the face is looked up by the owner's run of faces, but its
            // corners are shifted by the owner's run of vertices. With vertices that start at 100
            // and number 50, corner 7 becomes 107, and corner 60 becomes -1.
            const unsigned owner = numbering_.FindOwner(face, &Counts::faces);
            const auto [first, count] = numbering_.GetRun(owner, &Counts::vertices);
            // Documents may name vertices that aren't there: -1.
            const auto number = [first = static_cast<int>(first), count = count](int vertex)
            { return numeric::geometry::IsInside(vertex, count) ? first + vertex : -1; };
            // Map takes the type of its elements from what the function returns. The start of the
            // run is cast to int above so that the result is a Triangle.
            vertices = Map(number, bodies_[owner].GetState().triangles[face - GetFaces(owner).first]);
        });
}

// All that a body has lies in its first layer.

Status Library::QV_GetVertexLayerGlobal(unsigned vertex, unsigned& layer)
{
    return Try([&] { layer = GetLayers(numbering_.FindOwner(vertex, &Counts::vertices)).first; });
}

Status Library::QV_GetVertexLayerGlobal(unsigned material, unsigned vertex, unsigned& layer)
{
    return Try(
        [&]
        {
            // The answer doesn't depend on the vertex, but a vertex that the body lacks must still
            // be an error.
            rt::bits::CheckIndex(vertex, At(material).GetVerticesNum());
            layer = GetLayers(material).first;
        });
}

Status Library::GetFaceLayerGlobal(unsigned face, unsigned& layer)
{
    return Try([&] { layer = GetLayers(numbering_.FindOwner(face, &Counts::faces)).first; });
}

// This method and the four after it measure the momentum anew on each call and pick one part of
// it, so nothing stored can be out of date.
Status Library::QV_GetPosition(unsigned material, Vector3& position)
{
    return Try([&] { position = MeasureMomentum(At(material)).center; });
}

Status Library::QV_GetLinearVelocity(unsigned material, Vector3& velocity)
{
    return Try([&] { velocity = MeasureMomentum(At(material)).velocity; });
}

Status Library::QV_GetAngularVelocity(unsigned material, Vector3& velocity)
{
    return Try(
        [&]
        {
            const Momentum momentum = MeasureMomentum(At(material));
            // Without inertia the division would give no finite number, so such a body counts as
            // not turning.
            velocity = momentum.inertia > 0 ? momentum.angular / momentum.inertia : Vector3{};
        });
}

Status Library::QV_GetAngularMomentum(unsigned material, Vector3& momentum)
{
    return Try([&] { momentum = MeasureMomentum(At(material)).angular; });
}

Status Library::QV_GetInertialMomentum(unsigned material, float& momentum)
{
    return Try([&] { momentum = MeasureMomentum(At(material)).inertia; });
}

// Counts the vertices that move further than a limit in one time step, first in any direction,
// then along the given one. The direction isn't brought to unit length, so its length scales the
// second measure, and motion against it counts as negative.
Status Library::QV_GetMovementQuotient(unsigned material, float limit, const Vector3& direction,
                                       float directedLimit, unsigned mode, float& quotient,
                                       float& directedQuotient)
{
    return Try(
        [&]
        {
            std::vector<Vector3> velocities(At(material).GetVerticesNum());
            At(material).GetVelocities(velocities);
            const auto count = [&](const auto& isFast)
            {
                const auto number = static_cast<float>(std::ranges::count_if(velocities, isFast));
                // Mode 4 asks for the number itself, the other modes for its share of the
                // vertices: 3 fast ones of 12 give 3 or 0.25. A body without vertices gives 0
                // instead of 0 / 0.
                return mode == 4 || velocities.empty() ? number
                                                       : number / static_cast<float>(velocities.size());
            };
            quotient = count([&](const Vector3& velocity) { return Length(velocity) * timeStep_ > limit; });
            directedQuotient = count([&](const Vector3& velocity)
                                     { return Dot(velocity, direction) * timeStep_ > directedLimit; });
        });
}

Status Library::QV_GripVertexCatch(unsigned vertex, const GripOptions& options)
{
    return Try(
        [&]
        {
            const unsigned owner = numbering_.FindOwner(vertex, &Counts::vertices);
            solver::Cloth* const cloth = bodies_[owner].GetCloth();
            Check(cloth, "only cloth can be gripped");
            constexpr unsigned kMostRings = 1000;
            // The cloth has its own numbers for vertices, hence GetNumber. The distance is
            // unsigned and is capped before the cast, so that a huge value becomes 1000 rings and
            // not a negative number.
            cloth->Grip(bodies_[owner].GetNumber(vertex - GetVertices(owner).first),
                        {.rings = static_cast<int>(std::min(options.braceDistance, kMostRings)),
                         .minimumStrength = options.braceMinRatio,
                         .maximumStrength = options.braceMaxRatio});
            // The old grip goes only after the new one has succeeded, so a failed catch keeps it.
            // If both are on the same cloth, a release here would drop the grip just made.
            if (gripped_ && gripped_ != cloth)
                gripped_->ReleaseGrip();
            gripped_ = cloth;
        });
}

Status Library::QV_GripVertexMove(const Vector3& position)
{
    return Try(
        [&]
        {
            // A move needs an earlier catch that hasn't been released.
            Check(gripped_, "nothing is gripped");
            gripped_->MoveGrip(position);
        });
}

Status Library::QV_GripVertexRelease()
{
    // The pointer is cleared before the grip is released. A release with nothing gripped succeeds
    // and does nothing.
    if (gripped_)
        std::exchange(gripped_, nullptr)->ReleaseGrip();
    return kSuccess;
}

} // namespace orvan::physics::rir
