/*
 * Takes the settings that hold for the whole simulation. Those the solver knows go through
 * ChangeParameters, which keeps parameters_ as the copy of what the solver last accepted. The
 * others are plain members of the library, which getters and dumps read back.
 */
#include "physics/cloth_library/library.hpp"

namespace orvan::physics::rir
{

Status Library::ChangeParameters(const std::function<void(solver::Parameters&)>& change)
{
    return Try(
        [&]
        {
            // The change is made on a copy, and parameters_ follows only after the solver has
            // taken it. If a check or the solver throws, parameters_ still tells what the solver
            // uses.
            solver::Parameters parameters = parameters_;
            change(parameters);
            solver_->SetParameters(parameters);
            parameters_ = parameters;
        });
}

Status Library::QV_SetTimeStep(float seconds)
{
    return Try(
        [&]
        {
            Check(solver::IsTimeStep(seconds), "time step is invalid");
            timeStep_ = seconds;
        });
}

// The solver takes shorter steps for more of the constrained ones. The others are only told in a dump.

Status Library::QV_SetGlobalSolverFreeIterations(int count)
{
    freeIterations_ = count;
    return kSuccess;
}

Status Library::QV_SetGlobalSolverConstrainedIterations(int count)
{
    return ChangeParameters([&](solver::Parameters& parameters) { parameters.iterations = count; });
}

Status Library::QV_SetGlobalSolverConstrainedFrictionIterations(int count)
{
    frictionIterations_ = count;
    return kSuccess;
}

Status Library::QV_SetVelocityLimit(float limit)
{
    return ChangeParameters([&](solver::Parameters& parameters) { parameters.velocityLimit = limit; });
}

/// Fasteners close slowly, whatever the limit is.
Status Library::QV_SetButtonVelocityLimit(float limit)
{
    return Try(
        [&]
        {
            // Written so that NaN fails as well, since no comparison with it is true.
            Check(limit >= 0, "number is invalid");
            buttonVelocityLimit_ = limit;
        });
}

Status Library::QV_SetGravityVector(const Vector3& gravity)
{
    return ChangeParameters([&](solver::Parameters& parameters) { parameters.gravity = gravity; });
}

Status Library::QV_SetWind(const Vector3& velocity, float drag, float lift)
{
    return ChangeParameters(
        [&](solver::Parameters& parameters)
        {
            // Lift isn't among the solver's parameters, so it has to be checked here.
            CheckNumbers(std::span(&lift, 1));
            // Stored with the opposite sign, which QV_GetWind turns back: (0, 0, 2) is kept as (0,
            // 0, -2) and read as (0, 0, 2). Describe writes the stored one.
            parameters.wind = velocity * -1;
            parameters.drag = drag;
            lift_ = lift;
        });
}

Status Library::QV_GetWind(Vector3& velocity, float& drag, float& lift)
{
    velocity = parameters_.wind * -1;
    drag = parameters_.drag;
    lift = lift_;
    return kSuccess;
}

Status Library::QV_SetSimpleFloor(const Vector3& point, const Vector3& normal)
{
    return ChangeParameters(
        [&](solver::Parameters& parameters) {
            parameters.floor = solver::Floor{point, normal};
        });
}

Status Library::QV_EnableProfiling(bool isOn)
{
    isProfiled_ = isOn;
    return kSuccess;
}

Status Library::QV_EnableSelfCollisionDetection(bool isOn)
{
    return ChangeParameters([&](solver::Parameters& parameters) { parameters.selfCollision = isOn; });
}

} // namespace orvan::physics::rir
