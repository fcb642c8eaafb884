/*
 * Builds the bodies of a scene from a graph and passes commands, parameters and rays on to them.
 * Construction puts default parameters in force, creates the bodies while writing a description of
 * them, and then lays out shared memory for their positions, as its size is known only once all
 * are there. Afterwards, commands find their body by the name given in that description. The world
 * that all bodies refer to holds the solver, the parameters and the mutexes.
 */
#include "samples/physics/scene.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/schema.hpp"
#include "physics/common/parameters.hpp"
#include "physics/common/vector_tree.hpp"
#include "physics/engine/engine.hpp"
#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/container/ttree/rewrite.hpp"

namespace orvan::simulator
{

namespace geometry = numeric::geometry;
namespace solver = physics::solver;
using physics::ReadVectorTree;

namespace
{

/// A shape that is to become a body, and where that is described.
struct Shape
{
    const TagTree* tree;
    // Points into the scene's description, so that node must stay where it is while others are
    // added around it.
    TagTree* description;
};

struct Shapes
{
    std::vector<Shape> solids;
    std::vector<Shape> cloths;
};

/// Refuses a list of nodes where the bytes of an array belong: it would be an array without elements.
void CheckArray(const TagTree& mesh, const rt::bits::ttree::Path& path)
{
    const TagTree* const array = Find(mesh, path);
    if (array && array->payload.empty() && array->Size() > 0)
        ORVAN_RAISE(physics::EngineError, "array isn't given as bytes",
                    rt::bits::ttree::QueryInfo(path.ToText()));
}

/// Triangles that name vertices which aren't there make no part of a body.
std::size_t CountIncomplete(const TagTree& mesh)
{
    // These triangles are only counted here, so that the description can tell how many were left
    // out.
    const std::size_t verticesNum = Fetch(mesh, geometry::kPositions).size();
    return std::ranges::count_if(Fetch(mesh, geometry::kTriangles), [&](const numeric::Triangle& triangle)
                                 { return !geometry::IsInside(triangle, verticesNum); });
}

/// Finds the shapes in a graph, and gives the description the same nodes.
Shapes FindShapes(const TagTree& graph, TagTree& description)
{
    Shapes shapes;
    // A stack in place of recursion, so the depth of a graph isn't limited by that of calls.
    std::vector<Shape> next{{&graph, &description}};
    while (!next.empty())
    {
        const Shape node = next.back();
        next.pop_back();
        const std::string_view kind = Text(*node.tree);
        CheckArray(*node.tree, geometry::kPositions);
        CheckArray(*node.tree, geometry::kTriangles);
        if (kind == "Cloth")
            shapes.cloths.push_back(node);
        else if (kind == "Guided" || kind == "Rigid" || kind == "Polyhedral")
            shapes.solids.push_back(node);
        else if (!kind.empty())
            ORVAN_RAISE(physics::EngineError, "invalid body type", rt::diag::MakeNameInfo(kind));
        else
        {
            // Children are taken from the back, so the new ones are reversed to be visited in the
            // order of the document. With X waiting and children A and B, the stack becomes X, B,
            // A. The order counts, as it decides the names of bodies and which garment lies
            // further out.
            const auto first = static_cast<std::ptrdiff_t>(next.size());
            for (const auto& [tag, child] : *node.tree)
                next.push_back({&child, &node.description->Append(tag).tree});
            std::reverse(next.begin() + first, next.end());
        }
    }
    return shapes;
}

} // namespace

Scene::Scene(const ObjectTree& objects, const TagTree& content) : world_{.objects = objects}
{
    // Comes first, since bodies are created with a world that already has its parameters and time
    // step.
    ApplyParameters(physics::MakeDefaultParameters());
    const std::vector<TagTree*> descriptions =
        CreateBodies(Resolve(content, "Graph"), description_.Append("Graph").tree);
    ShareMemory(descriptions);
    description_.Append("Parameters", world_.parameters);
}

std::vector<TagTree*> Scene::CreateBodies(const TagTree& graph, TagTree& description)
{
    static const TagTree mask = geometry::MakeMask({geometry::kPositions, geometry::kTriangles});
    const Body* wearer = nullptr;
    std::vector<TagTree*> descriptions;
    const auto add = [&](const Shape& shape, std::unique_ptr<Body> body)
    {
        // Numbered over bodies of all kinds in order of creation, which makes names unique. A
        // guided body and a garment become "Guided-0" and "Cloth-1", even if the garment comes
        // first in the graph.
        const std::string name = std::string(Text(*shape.tree)) + "-" + std::to_string(bodies_.size());
        Assign(*shape.description, Text(*shape.tree));
        DocComposer{*shape.description}("Name", name)("Mesh");
        CopyFiltered(Resolve(*shape.description, "Mesh"), mask, *shape.tree);
        if (const std::size_t count = CountIncomplete(*shape.tree))
            MergeAssign(*shape.description, "TrianglesLeftOut", count);
        // Both lists grow together, so that the same index stands for the same body in each.
        // ShareMemory relies on that.
        descriptions.push_back(shape.description);
        bodies_.push_back({name, std::move(body)});
    };
    const Shapes shapes = FindShapes(graph, description);
    for (const Shape& shape : shapes.solids)
    {
        add(shape, CreateSolid(world_, *shape.tree));
        // It may have been placed.
        bodies_.back().body->GetShape().GetPositions(
            Fetch(Resolve(*shape.description, "Mesh"), geometry::kPositions));
        // The first guided body becomes the wearer of all garments; other solids never do. The
        // pointer stays good while bodies_ grows, since the list holds the bodies by unique_ptr.
        if (!wearer && Text(*shape.tree) == "Guided")
            wearer = bodies_.back().body.get();
    }
    // Cloth comes last, since its wearer must be there.
    for (const Shape& shape : shapes.cloths)
        add(shape, CreateCloth(world_, wearer, *shape.tree));
    return descriptions;
}

void Scene::ShareMemory(std::span<TagTree* const> descriptions)
{
    const auto sizeOf = [](const TagTree& description)
    { return Fetch(Resolve(description, "Mesh"), geometry::kPositions).size() * sizeof(Vector3); };
    std::uint64_t size = 0;
    for (const TagTree* const description : descriptions)
        size += sizeOf(*description);
    // Nothing is shared if no body has vertices. The regions then stay empty.
    if (size == 0)
        return;

    // The names stay with the scene until an Advance that names bodies drops them.
    const SharedNames& names = sharedNames_.emplace();
    const auto memory = physics::SharedMemory::Create(names.GetMemory(), size);
    world_.inputMutex = physics::SharedMutex::Create(names.GetInputMutex());
    world_.outputMutex = physics::SharedMutex::Create(names.GetOutputMutex());
    TagTree& ipc = description_.Emplace(0, "Ipc").tree;
    DocComposer{ipc}("Memory", names.GetMemory())("InputMutex", names.GetInputMutex())(
        "OutputMutex", names.GetOutputMutex());

    // The regions lie one after another in the order of bodies_. Bodies with 4 and 3 vertices
    // begin at 0 and at 4 * sizeof(Vector3).
    std::uint64_t offset = 0;
    for (std::size_t index = 0; index < bodies_.size(); ++index)
    {
        const std::uint64_t own = sizeOf(*descriptions[index]);
        bodies_[index].body->region = memory.Map(offset, own);
        // A body without vertices gets no place in the description, as there is nothing to read or
        // write for it.
        if (own > 0)
            DocComposer{*descriptions[index]}(Tag("Ipc") / "Offset", offset)(Tag("Ipc") / "Size", own);
        offset += own;
    }
}

void Scene::SetParameters(const TagTree& parameters)
{
    // Works on a copy, so that the parameters in force stay as they are if the combined ones are
    // refused.
    TagTree combined = world_.parameters;
    Combine(combined, parameters, Combiner::ReplaceChildren);
    ApplyParameters(std::move(combined));
}

void Scene::ApplyParameters(TagTree parameters)
{
    // The time step is checked and the solver has taken the parameters before the world's own
    // fields change, so a refusal leaves those two fields in agreement with each other.
    const float timeStep = FetchOr(parameters, "TimeStep", 0.01f);
    if (!solver::IsTimeStep(timeStep))
        ORVAN_RAISE(rt::diag::ArgumentError, "invalid time step", rt::diag::ValueInfo<float>(timeStep));
    world_.solver->SetParameters(physics::ReadParameters(parameters));
    world_.timeStep = timeStep;
    world_.parameters = std::move(parameters);
}

void Scene::Perform(std::string_view command, const TagTree& content)
{
    const std::string_view name = Text(Resolve(content, "Body"));
    const auto found = std::ranges::find(bodies_, name, &NamedBody::name);
    if (found == bodies_.end())
        ORVAN_RAISE(physics::EngineError, "invalid body name", rt::diag::MakeNameInfo(name));
    // The group is kept by every kind of body and only matters for rays, so it is set here instead
    // of in each kind's commands.
    if (command == "SetGroup")
        found->body->group = Fetch<unsigned>(content, "Group");
    else
        found->body->Perform(command, content);
}

TagTree Scene::CastRay(const TagTree& content) const
{
    const Vector3 origin = ReadVectorTree(Resolve(content, Tag("Ray") / "Origin"));
    const Vector3 direction = ReadVectorTree(Resolve(content, Tag("Ray") / "Direction"));
    // Without a group, the ray can hit every body; with one, only those whose group is equal.
    // Bodies start in group 0.
    const auto group = FetchOptional<unsigned>(content, "Group");
    std::optional<solver::RayHit> nearest;
    const NamedBody* owner = nullptr;
    for (const NamedBody& candidate : bodies_)
    {
        if (group && candidate.body->group != *group)
            continue;
        const auto hit = candidate.body->CastRay(origin, direction);
        // At equal distances the body that was created earlier wins, as only a smaller distance
        // replaces a hit.
        if (hit && (!nearest || hit->distance < nearest->distance))
        {
            nearest = hit;
            owner = &candidate;
        }
    }

    TagTree answer;
    // Given back even if nothing was hit, so an answer without "Body" can still be matched to its
    // question.
    answer.Append("Token", Resolve(content, "Token"));
    if (nearest)
        DocComposer{answer}("Body", owner->name)("Particle", nearest->vertex);
    return answer;
}

} // namespace orvan::simulator
