/*
 * Turns the time of a frame into a number of physics steps and their length. GetSteps works this
 * out on its first call in a frame and returns the stored answer until EndFrame drops it. A fixed
 * step must therefore be requested before that first call, and EndFrame must follow each frame.
 * The remainder outlives the frame, so that rounding evens out over several of them.
 */
#include "Source/Kelvor/services/simulation_stepping.hpp"

#include "engine/world/frame.hpp"
#include "engine/world/world.hpp"
#include "physics/engine/scene.hpp"
#include "runtime/bits/error/error.hpp"
#include "runtime/model/data/document.hpp"

#include <algorithm>
#include <cmath>

namespace orvan::kelvor
{

using rt::bits::ttree::NamedValue;

namespace
{

constexpr auto kSettings = Tag("Kelvor") / "Simulation";

/// What a frame lasts.
enum class Pace
{
    Realtime,  ///< as long as the last one took
    Renderer,  ///< as long as it takes at the highest frame rate
    Simulator, ///< as long as a step
};

/// What becomes of the part of a frame that no whole step fits into.
enum class Remainder
{
    Accumulate,
    Discard,
    Divide,
};

Pace ReadPace(const TagTree& configuration)
{
    static constexpr NamedValue<Pace> kNames[] = {
        {"Realtime", Pace::Realtime}, {"Renderer", Pace::Renderer}, {"Simulator", Pace::Simulator}};
    return FetchNameOr(configuration, kSettings / "TimeStep", kNames, "simulation time step coercion failed",
                       Pace::Renderer);
}

Remainder ReadRemainder(const TagTree& configuration)
{
    static constexpr NamedValue<Remainder> kNames[] = {{"Accumulate", Remainder::Accumulate},
                                                       {"Discard", Remainder::Discard},
                                                       {"Divide", Remainder::Divide}};
    return FetchNameOr(configuration, kSettings / "SubSteps" / "Remainder", kNames,
                       "sub steps remainder coercion failed", Remainder::Accumulate);
}

float GetStepLength(physics::Scene& scene)
{
    TagTree request;
    request.Append("TimeStep");
    const TagTree parameters = scene.GetParameters(request);
    return Fetch<float>(parameters, "TimeStep");
}

} // namespace

const SimulationStepping::Steps& SimulationStepping::GetSteps(physics::Scene& scene,
                                                              const TagTree& configuration)
{
    if (steps_)
        return *steps_;
    const Pace pace = ReadPace(configuration);
    const Remainder remainder = ReadRemainder(configuration);
    const bool isDivided = remainder == Remainder::Divide;
    const float frameTime =
        std::clamp(static_cast<float>(isFixed_ ? FApp::FixedDeltaTime : FApp::DeltaTime), 0.001f, 1.f);
    // When dividing, the scene's own step length matters for Realtime alone; the other paces aim
    // at steps as long as the last frame.
    const float stepLength = isDivided && pace != Pace::Realtime ? frameTime : GetStepLength(scene);

    float interval = frameTime;
    if (pace == Pace::Renderer)
        interval = UEngine::maxFrameRate > 0 ? 1 / UEngine::maxFrameRate : 1.f / 30;
    else if (pace == Pace::Simulator)
        interval = stepLength;
    // A step longer than the frame is still simulated whole: 0.02 s steps in a 0.01 s frame give
    // one step, not half of one.
    const float covered = stepLength > interval ? stepLength : std::min(interval, 1.f);

    // No frame may need more; a step length that small is a mistake.
    constexpr float kMostSteps = 100'000;
    const float steps = covered / stepLength + remainder_;
    // Written as a negated comparison so that NaN fails too. This has to come before the cast to
    // int, and it leaves the stored remainder as it was.
    if (!std::isfinite(stepLength) || stepLength <= 0 || !(steps <= kMostSteps))
        ORVAN_RAISE(rt::diag::CastError, "simulation time step coercion failed",
                    rt::diag::MakeSourceInfo(rt::bits::str::Coerce<std::string>(stepLength)));
    // Rounds to the nearest number. With steps of 0.01 s and frames of 0.024 s, Accumulate gives
    // 2.4, so 2 steps and 0.4 left over, then 2.8, so 3 steps and -0.2. Divide instead stretches 2
    // steps to 0.012 s each.
    const auto number = static_cast<unsigned>(std::max(1, static_cast<int>(steps + 0.5f)));
    remainder_ = remainder == Remainder::Accumulate ? steps - static_cast<float>(number) : 0;
    steps_ = {number, isDivided ? covered / static_cast<float>(number) : stepLength, isDivided};
    return *steps_;
}

void SimulationStepping::EndFrame()
{
    steps_.reset();
    isFixed_ = false;
}

} // namespace orvan::kelvor
