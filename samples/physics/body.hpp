#pragma once

#include "physics/engine/remote/shared_memory.hpp"
#include "physics/solver/solver.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <memory>
#include <optional>
#include <vector>

namespace orvan::simulator
{

using numeric::Vector3;

struct Layer
{
    physics::solver::Cloth* cloth;
    /// Whether it changes sides with every other one that isn't turned.
    bool isTurned = false;
};

/// What the bodies of a scene share.
struct World
{
    /// Of the process.
    const ObjectTree& objects;
    std::unique_ptr<physics::solver::Solver> solver = physics::solver::CreateSolver();
    /// Those in force, as documents have them.
    TagTree parameters = {};
    /// How long a step is, in seconds.
    float timeStep = 0;
    /// From the bodies outwards.
    std::vector<Layer> layers = {};
    /// Held while positions are written for the module.
    physics::SharedMutex inputMutex = {};
    /// Held while positions are read that the module has written.
    physics::SharedMutex outputMutex = {};
};

/// A body of a scene: what the solver has of it, and what the module says and wants to know.
class Body
{
public:
    virtual ~Body() = default;

    virtual const physics::solver::Shape& GetShape() const = 0;

    /// The nearest triangle on a ray, with a vertex of the document.
    virtual std::optional<physics::solver::RayHit> CastRay(const Vector3& origin,
                                                           const Vector3& direction) const
    {
        return GetShape().CastRay(origin, direction);
    }

    /// Does what a command says. Raises diag::CastError "invalid command" for one that such bodies don't
    /// know.
    virtual void Perform(std::string_view command, const TagTree& content) = 0;

    /// To be called before each step.
    virtual void PrepareStep() {}

    /// What the module gets to know after some steps, by what it has asked for; nothing if that is nothing.
    virtual std::optional<TagTree> Report(const TagTree& request) = 0;

    /// Which rays can hit the body.
    unsigned group = 0;
    /// Holds a position for each vertex of the document.
    physics::SharedRegion region;
};

/// Something solid that goes where the module puts it.
std::unique_ptr<Body> CreateSolid(World& world, const TagTree& mesh);

/// A garment. Its document may say where it is held on its wearer, if it has one.
std::unique_ptr<Body> CreateCloth(World& world, const Body* wearer, const TagTree& garment);

} // namespace orvan::simulator
