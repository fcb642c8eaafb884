/*
 * Translates between the parameters of a simulation in documents and those of the solver. Gravity,
 * drag and the velocity limit default to those of a fresh solver::Parameters in both directions,
 * while the default of 30 iterations is written in both functions and has to agree.
 */
#include "physics/common/parameters.hpp"

#include "physics/common/vector_tree.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::physics
{

TagTree MakeDefaultParameters()
{
    const solver::Parameters parameters;
    TagTree tree;
    DocComposer compose{tree};
    compose("TimeStep", 0.01f)("SolverIterations", 30)("VelocityLimit", parameters.velocityLimit);
    compose("Gravity", MakeVectorTree(parameters.gravity))(Tag("Wind") / "Drag", parameters.drag);
    compose("Snapping", parameters.snapping)("SelfCollision", parameters.selfCollision);
    compose("HeatmapBlurDistance", 6)("HeatmapBlurIterations", 12)("SuspensionTimeLimit", 0);
    compose(Tag("Floor") / "Normal"); // without a direction: there is none
    return tree;
}

// The 30 iterations of a default document become 30 * 4 / 6 = 20 for the solver. The product is
// taken in 64 bits, since four times a large int would overflow.
solver::Parameters ReadParameters(const TagTree& tree)
{
    solver::Parameters parameters;
    if (const TagTree* const gravity = Find(tree, "Gravity"))
        parameters.gravity = ReadVectorTree(*gravity);
    const TagTree& wind = FindOr(tree, "Wind");
    parameters.wind = ReadVectorTree(FindOr(wind, "Velocity"));
    parameters.drag = FetchOr(wind, "Drag", parameters.drag);
    // The solver takes shorter steps for more of them, and counts those two thirds that constrain the cloth.
    parameters.iterations = static_cast<int>(std::int64_t{FetchOr(tree, "SolverIterations", 30)} * 4 / 6);
    parameters.velocityLimit = FetchOr(tree, "VelocityLimit", parameters.velocityLimit);
    parameters.selfCollision = FetchOr(tree, "SelfCollision", true);
    parameters.snapping = FetchOr(tree, "Snapping", true);
    if (const TagTree* const floor = Find(tree, "Floor"))
    {
        // The tag alone makes a floor. Without a normal in the document, it keeps the one it was
        // constructed with.
        parameters.floor.emplace();
        parameters.floor->point = ReadVectorTree(FindOr(*floor, "Point"));
        if (const TagTree* const normal = Find(*floor, "Normal"))
            parameters.floor->normal = ReadVectorTree(*normal);
    }
    return parameters;
}

} // namespace orvan::physics
