// Steps, and what they result in.

#include "physics/common/rir/kernel_impl.hpp"

namespace orvan::physics
{

// Verification comes before preparation, and both come before the sizing below, which asks the
// simulator for its vertex count. A tension factor of 1 leaves a vertex's tension as the simulator
// reports it.
void RirKernelImpl::Prepare()
{
    Check(simulator_->QV_Verify(), "QV_Verify");
    log::Write(logger_, log::Severity::Info, "Simulation verified.");
    DumpAt("Verify", "{}-verify");
    Check(simulator_->QV_Prepare(0), "QV_Prepare");
    log::Write(logger_, log::Severity::Info, "Simulation prepared.");
    DumpAt("Prepare", "{}-prepare");
    tensionFactors_ = Array<float>(simulator_->GetVerticesNum(), 1);
    bodyData_.Prepare();
}

// Advances by one time step unless suspended. A suspended call returns before the journeys, the
// solver step and MarkStale, so results already read back stay in use.
void RirKernelImpl::Simulate()
{
    bodyData_.Commit();
    // Must run before the skinning request is exchanged for false below: IsSuspended reads that
    // flag, and a pending request restarts the quiet time.
    if (IsSuspended())
        return;
    // Bones that lead nowhere are to fail one step, and not all others.
    Check(simulator_->QV_EnableSkinning(std::exchange(isSkinningRequested_, false)), "QV_EnableSkinning");
    Check(simulator_->QV_EnableSnapping(isSnappingOn_ && bodyData_.IsSnappingActive()), "QV_EnableSnapping");
    // The header has no increment because erase already yields the next entry; advancing again
    // would skip a journey.
    for (auto next = journeys_.begin(); next != journeys_.end();)
    {
        auto& [material, journey] = *next;
        if (journey.IsOver())
        {
            SetVelocities(material);
            next = journeys_.erase(next);
            continue;
        }
        // Read before Plan, which may alter the duration. The distance is fixed, so speed scales
        // inversely: a journey cut from 0.5 to 0.25 seconds gets the factor 2.
        const float formerSeconds = journey.GetSeconds();
        if (journey.Plan(timeStep_))
            ChangeSpeed(material, formerSeconds / journey.GetSeconds());
        // Holds the quiet time at zero while a material is travelling, so suspension cannot stop
        // it halfway. It also makes the next journey's ChangeSpeed read velocities afresh.
        ResetSuspension();
        ++next;
    }
    Check(simulator_->QV_Simulate(), "QV_Simulate");
    for (auto& [material, journey] : journeys_)
        journey.MakeStep();
    MarkStale();
    quietTime_ += timeStep_;
}

void RirKernelImpl::MarkStale()
{
    positions_.MarkStale();
    tensions_.MarkStale();
    blurredTensions_.MarkStale();
    pressures_.MarkStale();
    blurredPressures_.MarkStale();
    velocities_.MarkStale();
    velocitiesOverLimit_.MarkStale();
}

// Not a pure query: wind that can act, or a skinning request, restarts the quiet time first. Wind
// counts only together with a nonzero drag or lift.
bool RirKernelImpl::IsSuspended()
{
    Vector3 wind = {};
    float drag = 0;
    float lift = 0;
    Check(simulator_->QV_GetWind(wind, drag, lift), "QV_GetWind");
    const float squaredSpeed = Dot(wind, wind);
    const auto isThere = [](float value) { return value < 0 || value > 0; }; // and a number
    if (isSkinningRequested_ || (isThere(squaredSpeed) && (isThere(drag) || isThere(lift))))
        ResetSuspension();
    // A limit shorter than one step turns suspension off. With steps of 0.02 and a limit of 0.05,
    // three quiet steps add up to 0.06, so the fourth call is suspended.
    return suspensionTimeLimit_ >= timeStep_ && quietTime_ > suspensionTimeLimit_;
}

// Tensions and pressures are not marked here, unlike in MarkStale, which follows a full step.
void RirKernelImpl::ResetSuspension()
{
    quietTime_ = 0;
    // Something has been moved or pushed.
    positions_.MarkStale();
    velocities_.MarkStale();
    velocitiesOverLimit_.MarkStale();
}

void RirKernelImpl::Synchronize()
{
    Check(simulator_->CUDA_StreamSynchronize(), "CUDA_StreamSynchronize");
}

std::span<const Vector3> RirKernelImpl::GetVerticesTotal()
{
    // Mapped vertices are used only once a step has been made, and only after waiting for the GPU
    // stream, since they could otherwise still be being written. Every other case goes through the
    // positions_ cache.
    if (hardwareType_ == kGpuSimulator && simulator_->GetStepsNum() != 0)
    {
        Synchronize();
        return simulator_->GetMappedVertices();
    }
    return positions_.Get(simulator_->GetVerticesNum(), [&](std::span<Vector3> positions)
                          { Check(simulator_->QV_GetVerticesTotal(positions), "QV_GetVerticesTotal"); });
}

std::span<const float> RirKernelImpl::GetVerticesTensions(bool isBlurred)
{
    const auto tensions = tensions_.Get(
        simulator_->GetVerticesNum(),
        [&](std::span<float> values)
        {
            Check(simulator_->QV_GetVerticesTensionAvg(values), "QV_GetVerticesTensionAvg");
            // Scaling belongs inside the refill, so that it is applied once per read-back and not
            // again on every call.
            for (std::size_t vertex = 0; vertex < std::min(values.size(), tensionFactors_.size()); ++vertex)
                values[vertex] *= tensionFactors_[vertex];
        });
    return isBlurred ? Blur(blurredTensions_, tensions) : tensions;
}

std::span<const float> RirKernelImpl::GetVerticesPressures(bool isBlurred)
{
    const auto pressures = pressures_.Get(
        simulator_->GetVerticesNum(), [&](std::span<float> values)
        { Check(simulator_->QV_GetVerticesPressuresAvg(values), "QV_GetVerticesPressuresAvg"); });
    return isBlurred ? Blur(blurredPressures_, pressures) : pressures;
}

std::span<const float> RirKernelImpl::Blur(ReadBack<float>& blurred, std::span<const float> values)
{
    // The negated comparison also turns blurring off for a distance that is not a number. The
    // caller then gets the unblurred values themselves.
    if (heatmapBlurIterations_ == 0 || !(heatmapBlurDistance_ > 0.1f))
        return values;
    return blurred.Get(values.size(),
                       [&](std::span<float> target)
                       {
                           // Blurring works in place, so it needs its own copy; otherwise it would
                           // overwrite the cached unblurred values.
                           std::ranges::copy(values, target.begin());
                           BlurTotal(target);
                       });
}

void RirKernelImpl::BlurTotal(std::span<float> values)
{
    Check(simulator_->QV_BlurVerticesMap(values, heatmapBlurDistance_, heatmapBlurIterations_),
          "QV_BlurVerticesMap");
}

std::span<const Vector3> RirKernelImpl::GetVelocitiesOverLimitTotal()
{
    return velocitiesOverLimit_.Get(
        simulator_->GetVerticesNum(), [&](std::span<Vector3> velocities)
        { Check(simulator_->QV_GetVelocitiesOverLimitTotal(velocities), "QV_GetVelocitiesOverLimitTotal"); });
}

std::span<const Vector3> RirKernelImpl::GetVelocitiesTotal()
{
    return velocities_.Get(simulator_->GetVerticesNum(),
                           [&](std::span<Vector3> velocities) {
                               Check(simulator_->QV_GetVelocitiesTotal(velocities), "QV_GetVelocitiesTotal");
                           });
}

void RirKernelImpl::SetVelocities(unsigned material)
{
    const std::vector<Vector3> velocities(simulator_->GetVertices(material).count);
    CheckChange(simulator_->QV_SetVelocities(material, velocities), "QV_SetVelocities");
}

// The values are indexed from the material's own first vertex, the factors across all vertices. If
// the material starts at 100, values[3] is multiplied by tensionFactors_[103].
void RirKernelImpl::ScaleVerticesMap(unsigned material, std::span<float> values)
{
    const auto [first, count] = simulator_->GetVertices(material);
    for (std::size_t vertex = 0; vertex < std::min<std::size_t>(count, values.size()); ++vertex)
        values[vertex] *= tensionFactors_[first + vertex];
}

// The simulator blurs a map of all vertices, so the material's values are placed in a full-size
// one, with 1 everywhere else, and copied back afterwards. Entries beyond the material's vertex
// count are left as they were.
void RirKernelImpl::BlurVerticesMap(unsigned material, std::span<float> values)
{
    const auto [first, count] = simulator_->GetVertices(material);
    const std::span<float> own = values.first(std::min<std::size_t>(count, values.size()));
    std::vector<float> total(simulator_->GetVerticesNum(), 1);
    std::ranges::copy(own, total.begin() + first);
    BlurTotal(total);
    std::copy_n(total.begin() + first, own.size(), own.begin());
}

// Sends a material towards the target positions by giving each vertex the velocity that covers its
// distance in the journey's time: 0.3 units in 0.5 seconds gives 0.6. Simulate later rescales that
// speed and ends the journey.
void RirKernelImpl::Morph(unsigned material, std::span<const Vector3> positions, std::optional<float> seconds)
{
    const Journey journey(seconds.value_or(0), timeStep_);
    const auto [first, count] = simulator_->GetVertices(material);
    const std::span<const Vector3> present = GetVerticesTotal();
    std::vector<Vector3> velocities(count);
    for (std::size_t vertex = 0; vertex < std::min<std::size_t>(count, positions.size()); ++vertex)
        velocities[vertex] = (positions[vertex] - present[first + vertex]) / journey.GetSeconds();
    CheckChange(simulator_->QV_SetVelocities(material, velocities), "QV_SetVelocities");
    // A new morph replaces one still under way for the same material.
    journeys_.insert_or_assign(material, journey);
}

void RirKernelImpl::ChangeSpeed(unsigned material, float factor)
{
    const auto [first, count] = simulator_->GetVertices(material);
    std::vector<Vector3> velocities(count);
    // Velocities are read for all vertices, then cut to this material's range; the scaled copy
    // leaves the cached ones unchanged.
    std::ranges::transform(GetVelocitiesTotal().subspan(first, count), velocities.begin(),
                           [factor](const Vector3& velocity) { return velocity * factor; });
    CheckChange(simulator_->QV_SetVelocities(material, velocities), "QV_SetVelocities");
}

} // namespace orvan::physics
