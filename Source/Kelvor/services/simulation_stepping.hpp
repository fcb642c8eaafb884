#pragma once

#include "runtime/model/data/object.hpp"

#include <optional>

namespace orvan::physics
{

class Scene;

} // namespace orvan::physics

namespace orvan::kelvor
{

/// Tells how many steps of which length simulate a frame.
class SimulationStepping
{
public:
    struct Steps
    {
        unsigned number;
        float seconds; ///< of each
        /// Whether the scene has to be told their length, which isn't its own.
        bool isDivided;
    };

    /// Lets the coming steps simulate a frame of the usual length, however long it took. The first ones do.
    void RequestFixedStep() { isFixed_ = true; }

    /// The steps of the coming frame, which stay the same until it has ended.
    const Steps& GetSteps(physics::Scene& scene, const TagTree& configuration);

    void EndFrame();

private:
    std::optional<Steps> steps_;
    float remainder_ = 0; ///< in steps, of what earlier frames have simulated too little
    bool isFixed_ = true;
};

} // namespace orvan::kelvor
