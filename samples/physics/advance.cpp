/*
 * Carries a scene through a number of steps and then reports on them. The constructor puts the
 * requested parameters in force, Step runs the solver and adds up its times, Report gathers what
 * was asked for about bodies and statistics, and the destructor brings the former parameters back.
 * The object only refers to the scene, which must outlive it.
 */
#include "samples/physics/advance.hpp"

#include "numeric/geometry/schema.hpp"
#include "physics/common/speeds.hpp"
#include "physics/common/vector_tree.hpp"

#include <functional>

namespace orvan::simulator
{

namespace solver = physics::solver;
using physics::MakeVectorTree;

namespace
{

Vector3 Mean(std::span<const Vector3> vectors)
{
    // Returned as zero if there are no vectors, which also avoids a division by zero.
    Vector3 sum = {};
    for (const Vector3& vector : vectors)
        sum += vector;
    return vectors.empty() ? sum : sum / static_cast<float>(vectors.size());
}

/// One value for each vertex of all garments that weren't put away.
std::vector<Vector3> Collect(std::span<const Layer> layers,
                             void (solver::Shape::*get)(std::span<Vector3>) const)
{
    std::vector<Vector3> values;
    for (const Layer& layer : layers)
    {
        // Positions are read whichever values are wanted, since they tell whether a garment
        // counts. One vertex that has left is enough to leave out the whole garment.
        std::vector<Vector3> positions(layer.cloth->GetVerticesNum());
        layer.cloth->GetPositions(positions);
        std::vector<Vector3> own(positions.size());
        (layer.cloth->*get)(own);
        if (std::ranges::none_of(positions, solver::HasLeft))
            values.insert(values.end(), own.begin(), own.end());
    }
    return values;
}

} // namespace

Advance::Advance(Scene& scene, const TagTree& content)
    : scene_(scene),
      bodies_(Resolve(content, "Bodies")),
      statsFilter_(FindOr(content, "StatsFilter")),
      steps_(Fetch<unsigned>(content, "Steps"))
{
    // The module has opened what it shares if it knows of bodies.
    if (bodies_.Size() > 0)
        scene.sharedNames_.reset();
    if (const TagTree* const parameters = Find(content, "Parameters"))
    {
        // Kept aside until SetParameters has succeeded, so that parameters_ is set only if there
        // is something to restore. The copy is of the whole tree, as the content may change just a
        // few parameters.
        TagTree former = scene.world_.parameters;
        scene.SetParameters(*parameters);
        parameters_ = std::move(former);
    }
}

Advance::~Advance()
{
    // ApplyParameters puts the whole tree in place, where SetParameters would combine it with the
    // present one and keep parameters that only this advance has added.
    if (parameters_)
        scene_.ApplyParameters(std::move(*parameters_));
}

void Advance::Step()
{
    // Measured from here, the simulation time includes the preparation of the bodies, not only the
    // solver.
    const auto start = Clock::now();
    for (const auto& [name, body] : scene_.bodies_)
        body->PrepareStep();
    solver::Solver& solver = *scene_.world_.solver;
    solver.Step(scene_.world_.timeStep);
    ++stepsMade_;
    const solver::Timings& timings = solver.GetTimings();
    timings_.cloth += timings.cloth;
    timings_.findingContacts += timings.findingContacts;
    timings_.contacts += timings.contacts;
    timings_.other += timings.other;
    simulation_ += Clock::now() - start;
}

TagTree Advance::Report()
{
    TagTree answer;
    TagTree& bodies = answer.Append("Bodies").tree;
    for (const auto& [name, body] : scene_.bodies_)
    {
        const TagTree* const request = Find(bodies_, name);
        // A body that the request doesn't name isn't called at all, so a garment then writes no
        // positions to its region. An empty report still gets a node; only nullopt gets none.
        if (auto report = request ? body->Report(*request) : std::nullopt)
            bodies.Append(name, std::move(*report));
    }
    if (statsFilter_.Size() > 0)
        answer.Append("Stats", Measure());
    MergeAssign(answer, "Steps", steps_);
    return answer;
}

TagTree Advance::Measure() const
{
    const std::span<const Layer> layers = scene_.world_.layers;
    const auto duration = [](Clock::duration value) {
        return rt::bits::ttree::MakeDurationTree(
            std::chrono::duration_cast<std::chrono::microseconds>(value));
    };
    const auto number = [](float value)
    {
        TagTree tree;
        Assign(tree, value);
        return tree;
    };
    const auto speeds = [&](float limit)
    {
        std::vector<float> values;
        // Speeds under the limit count as zero instead of being dropped: with a limit of 2, speeds
        // of 1 and 5 give 0 and 3.
        for (const Vector3& velocity : Collect(layers, &solver::Shape::GetVelocities))
            values.push_back(std::max(Length(velocity) - limit, 0.0f));
        return number(values.empty() ? 0 : physics::MeanOfGreatest(std::move(values)));
    };
    // Functions rather than values, so that only what the filter names is computed. The results
    // come in the order of this table, not of the filter.
    const std::pair<const char*, std::function<TagTree()>> measures[] = {
        {"AdvanceDuration", [&] { return duration(Clock::now() - start_); }},
        {"SimulateDuration", [&] { return duration(simulation_); }},
        {"SolverDuration", [&] { return duration(timings_.cloth); }},
        {"CdDuration", [&] { return duration(timings_.findingContacts); }},
        {"CrDuration", [&] { return duration(timings_.contacts); }},
        {"OtherDuration", [&] { return duration(timings_.other); }},
        {"Position", [&] { return MakeVectorTree(Mean(Collect(layers, &solver::Shape::GetPositions))); }},
        {"LinearVelocity",
         [&] { return MakeVectorTree(Mean(Collect(layers, &solver::Shape::GetVelocities))); }},
        {"ParticlesVelocity", [&] { return speeds(0); }},
        {"ParticlesVelocityOverLimit", [&] { return speeds(scene_.world_.solver->GetVelocityLimit()); }},
        {"Stitching", [&] { return number(0); }}, // seams are sewn from the start
    };
    TagTree stats;
    for (const auto& [name, measure] : measures)
    {
        if (Find(statsFilter_, name))
            stats.Append(name, measure());
    }
    return stats;
}

} // namespace orvan::simulator
