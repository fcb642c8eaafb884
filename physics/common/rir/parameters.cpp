// Parameters, the properties of whole materials, and the relations of layers.

#include "physics/common/parameters.hpp"

#include "physics/common/rir/kernel_impl.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::physics
{

namespace
{

/// Everything but "false" means yes.
bool IsOn(const TagTree& node)
{
    // The comparison is exact, so "False", "0" and an empty text count as yes too.
    return Text(node) != "false";
}

/// The schedules of a graphics device.
constexpr NamedValue<unsigned> kSchedulers[] = {{"auto", 0}, {"spin", 1}, {"yield", 2}, {"block", 4}};

} // namespace

// Combines both sources into one tree, then passes values on step by step. Null stands for an
// empty tree, so the configuration still applies. Many settings are tested by key first, because
// ReadParameters fills a whole record and its value for a missing key must not overwrite what the
// simulator has.
void RirKernelImpl::SetParameters(const TagTree* given)
{
    TagTree parameters = given ? *given : TagTree();
    // The configuration goes on top: with a given "TimeStep" of 0.02 and a configured one of
    // 0.005, the result is 0.005.
    Combine(parameters, FindOr(configuration_, Dotted("Physics.Rir.Engine.Parameters")),
            Combiner::ReplaceChildren);
    const solver::Parameters values = ReadParameters(parameters);
    const auto number = [&](const char* key) { return FetchOptional<float>(parameters, key); };
    rir::ClothSimLibInterface& simulator = *simulator_;

    const TagTree* const scheduler = Find(parameters, "Scheduler");
    // The hardware type has to be known by now. While it is still 0, a scheduler is skipped
    // without an error.
    if (scheduler && hardwareType_ == kGpuSimulator)
        Check(simulator.CUDA_SetDeviceFlags(
                  CoerceName(Text(*scheduler), kSchedulers, "scheduler coercion failed")),
              "CUDA_SetDeviceFlags");
    if (const auto iterations = FetchOptional<int>(parameters, "SolverIterations"))
    {
        // A whole-number division: 20 iterations give 3 here, and fewer than 6 give 0. The
        // constrained solver gets the count from ReadParameters instead.
        Check(simulator.QV_SetGlobalSolverFreeIterations(*iterations / 6),
              "QV_SetGlobalSolverFreeIterations");
        Check(simulator.QV_SetGlobalSolverConstrainedIterations(values.iterations),
              "QV_SetGlobalSolverConstrainedIterations");
        Check(simulator.QV_SetGlobalSolverConstrainedFrictionIterations(*iterations / 6),
              "QV_SetGlobalSolverConstrainedFrictionIterations");
    }
    if (const auto timeStep = number("TimeStep"))
    {
        Check(simulator.QV_SetTimeStep(*timeStep), "QV_SetTimeStep");
        timeStep_ = *timeStep;
    }
    // No call goes to the simulator, since the kernel keeps this limit itself. Without the key the
    // earlier limit stays.
    suspensionTimeLimit_ = number("SuspensionTimeLimit").value_or(suspensionTimeLimit_);
    if (const auto limit = number("VelocityLimit"))
    {
        Check(simulator.QV_SetVelocityLimit(*limit), "QV_SetVelocityLimit");
        // Buttons follow the general limit unless they have their own, which is why
        // "ButtonsVelocityLimit" is handled afterwards. With 100 and 50, buttons end up at 50.
        Check(simulator.QV_SetButtonVelocityLimit(*limit), "QV_SetButtonVelocityLimit");
    }
    if (const auto limit = number("ButtonsVelocityLimit"))
        Check(simulator.QV_SetButtonVelocityLimit(*limit), "QV_SetButtonVelocityLimit");
    if (Find(parameters, "Gravity"))
        Check(simulator.QV_SetGravityVector(values.gravity), "QV_SetGravityVector");
    // The simulator gets the opposite direction: a wind of (1, 0, 0) is passed as (-1, 0, 0).
    if (const TagTree* const wind = Find(parameters, "Wind"))
        Check(simulator.QV_SetWind(values.wind * -1, values.drag, FetchOr(*wind, "Lift", 0.0f)),
              "QV_SetWind");
    if (values.floor)
        Check(simulator.QV_SetSimpleFloor(values.floor->point, values.floor->normal), "QV_SetSimpleFloor");
    if (Find(parameters, "Snapping"))
        isSnappingOn_ = values.snapping;
    if (const TagTree* const profiling = Find(parameters, "Profiling"))
        Check(simulator.QV_EnableProfiling(IsOn(*profiling)), "QV_EnableProfiling");
    if (const TagTree* const synchronization = Find(parameters, "Synchronization"))
        Check(simulator.CUDA_SetSynchronization(IsOn(*synchronization)), "CUDA_SetSynchronization");
    // Needs more than two layers; with two, even a true value switches it off. The layers are
    // counted at this moment, so they must exist before the parameters are set.
    if (Find(parameters, "SelfCollision"))
        Check(simulator.QV_EnableSelfCollisionDetection(values.selfCollision && simulator.GetLayersNum() > 2),
              "QV_EnableSelfCollisionDetection");
    SetBlurParameters(parameters);
    // Check alone doesn't wake a simulation at rest, so this one reset stands for all the calls
    // above.
    ResetSuspension();
}

void RirKernelImpl::SetBlurParameters(const TagTree& parameters)
{
    const auto distance = FetchOptional<float>(parameters, "HeatmapBlurDistance");
    const auto iterations = FetchOptional<unsigned>(parameters, "HeatmapBlurIterations");
    heatmapBlurDistance_ = distance.value_or(heatmapBlurDistance_);
    heatmapBlurIterations_ = iterations.value_or(heatmapBlurIterations_);
    // The presence of a key is enough, even if its value is the same as before.
    if (distance || iterations)
    {
        blurredTensions_.MarkStale();
        blurredPressures_.MarkStale();
    }

    const auto snappingDistance = FetchOptional<float>(parameters, "SnappingBlurDistance");
    const auto snappingIterations = FetchOptional<unsigned>(parameters, "SnappingBlurIterations");
    const auto isDirectional = FetchOptional<bool>(parameters, "SnappingBlurDirectional");
    const rir::BodyData::SnappingBlur& blur = bodyData_.GetSnappingBlur();
    // The settings are replaced as a whole, so what isn't given is taken from the current ones.
    // With only a distance of 3 given and 8 iterations set, the result is 3 and 8. The new values
    // are complete before the call, so it doesn't matter that blur refers into bodyData_.
    if (snappingDistance || snappingIterations || isDirectional)
        bodyData_.SetSnappingBlur({snappingDistance.value_or(blur.distance),
                                   snappingIterations.value_or(blur.iterations),
                                   isDirectional.value_or(blur.isDirectional)});
}

// Only the keys of the request count, not their values. A key that isn't handled here, such as
// "Gravity", is left out without an error.
TagTree RirKernelImpl::GetParameters(const TagTree& request) const
{
    TagTree parameters;
    const auto add = [&](const char* key, const auto& value)
    {
        if (Find(request, key))
            MergeAssign(parameters, key, value);
    };
    const rir::BodyData::SnappingBlur& blur = bodyData_.GetSnappingBlur();
    add("TimeStep", timeStep_);
    add("HeatmapBlurDistance", heatmapBlurDistance_);
    add("HeatmapBlurIterations", heatmapBlurIterations_);
    add("SnappingBlurDistance", blur.distance);
    add("SnappingBlurIterations", blur.iterations);
    if (request.FindFirst("SnappingBlurDirectional"))
        MergeAssign(parameters, "SnappingBlurDirectional", blur.isDirectional);
    return parameters;
}

void RirKernelImpl::ComposeMaterialProperties(MaterialProperties& record, unsigned bodyType,
                                              const TagTree& properties) const
{
    Check(simulator_->QV_ClearMaterialProperties(record), "QV_ClearMaterialProperties");
    // Set after the clearing, which could wipe it, and before ReadProperties, which gets the
    // record with its type already in place.
    record.bodyType = bodyType;
    ReadProperties(record, properties);
}

void RirKernelImpl::EnableMaterial(unsigned material, const TagTree& properties)
{
    const auto isOn = [&](const char* key) { return IsOn(FindOr(properties, key)); };
    CheckChange(simulator_->QV_EnableSimulation(material, isOn("EnableSimulation")), "QV_EnableSimulation");
    CheckChange(simulator_->QV_EnableCollision(material, isOn("EnableCollision")), "QV_EnableCollision");
    CheckChange(simulator_->QV_EnableSelfCollision(material, isOn("EnableSelfCollision")),
                "QV_EnableSelfCollision");
}

// Gives every ordered pair of layers a state, so (3, 1) and (1, 3) are set separately. This has to
// run before SetupLayers, which reads these states back and would lose its changes if it came
// first.
void RirKernelImpl::SetupCollisions()
{
    const TagTree& settings = FindOr(configuration_, Dotted("Physics.Rir.Engine.Collision"));
    const float positive = FetchOr(settings, "PositiveRepulsion", 0.0f);
    const float negative = FetchOr(settings, "NegativeRepulsion", 0.9f);
    // The presence of the key decides, not its text.
    const bool isBidirectional = Find(settings, "BidirectionalRepulsion");
    const unsigned layersNum = simulator_->GetLayersNum();
    // Lower layers give mode 1, higher ones of the same material the mirrored mode 2, and the rest
    // mode 0. With 4 layers and the default repulsions, layer 3 against 1 gives {1, 0, 0.9, 1},
    // and layer 1 against 3 within one material gives {2, 0.9, 0, 0}. The unsigned differences
    // can't wrap, because both layers are below layersNum.
    const auto relate = [&](unsigned layer, unsigned other, bool isSameMaterial) -> rir::CollisionState
    {
        if (other < layer)
        {
            // Layer 0 is exempt: a pair with it as the other one keeps mode 1 and the negative
            // repulsion.
            const bool isBoth = isBidirectional && other > 0;
            return {isBoth ? 3u : 1u, positive, isBoth ? positive : negative,
                    static_cast<float>(layersNum - layer - 1 + other)};
        }
        if (other > layer && isSameMaterial)
            return {2, negative, positive, static_cast<float>(layersNum - other - 1)};
        return {0, positive, positive, static_cast<float>(layersNum - 1)};
    };

    const unsigned materialsNum = simulator_->GetMaterialsNum();
    for (unsigned material = 0; material < materialsNum; ++material)
        for (unsigned otherMaterial = 0; otherMaterial < materialsNum; ++otherMaterial)
        {
            const Run layers = simulator_->GetLayers(material);
            const Run others = simulator_->GetLayers(otherMaterial);
            for (unsigned layer = layers.first; layer < layers.first + layers.count; ++layer)
                for (unsigned other = others.first; other < others.first + others.count; ++other)
                    CheckChange(simulator_->QV_SetCollisionGlobal(
                                    layer, other, relate(layer, other, material == otherMaterial)),
                                "QV_SetCollisionGlobal");
        }
    CheckChange(simulator_->QV_EnableCollisionFromCollisionState(), "QV_EnableCollisionFromCollisionState");
    log::Write(logger_, log::Severity::Debug, "Simulation collisions setup.");
}

// Works on the states that SetupCollisions has left. Repeating it isn't neutral: a pair of mode 0
// becomes 1 the first time and 2 the second.
void RirKernelImpl::SetupLayers(unsigned material, const TagTree& layers)
{
    const Run own = simulator_->GetLayers(material);
    for (unsigned other = 0; other < simulator_->GetLayersNum(); ++other)
        for (unsigned index = 0; index < own.count; ++index)
        {
            // Children are matched to the material's layers by position, so layers beyond the last
            // child stay unchanged.
            const auto* const layer = layers.FindNth(index);
            if (!layer || !Find(layer->tree, "InvertedRepulsion"))
                continue;
            rir::CollisionState state;
            Check(simulator_->QV_GetCollisionGlobal(other, own.first + index, state),
                  "QV_GetCollisionGlobal");
            // Mode 2 is what turning mode 1 leads to, so such a pair stays as it is.
            if (state.mode == 2)
                continue;
            // The repulsions change places along with the mode: {1, 0, 0.9} becomes {2, 0.9, 0},
            // the same form that SetupCollisions gives to mode 2. Modes other than 1 become 1.
            state.mode = state.mode == 1 ? 2 : 1;
            std::swap(state.firstRepulsion, state.secondRepulsion);
            CheckChange(simulator_->QV_SetCollisionGlobal(other, own.first + index, state),
                        "QV_SetCollisionGlobal");
        }
}

} // namespace orvan::physics
