// Tag trees against boost::property_tree, and against nested hash maps where only a look-up is at stake.

#include "runtime/model/data/document.hpp"

#include <benchmark/benchmark.h>
#include <boost/property_tree/ptree.hpp>

#include <memory>
#include <unordered_map>

namespace orvan
{

namespace
{

using PropertyTree = boost::property_tree::ptree;

// Leaves take the first 100 of the group names, so kLeaves must not exceed kGroups. A full tree
// has 1000 * 100 = 100000 leaves.
constexpr int kGroups = 1000;
constexpr int kLeaves = 100;

// The texts are made on the first call and then handed out by reference, so later calls add no
// formatting or allocation to what is timed.
const std::vector<std::string>& Names()
{
    static const std::vector<std::string> names = []
    {
        std::vector<std::string> result;
        for (int index = 0; index < kGroups; ++index)
            result.push_back("node" + std::to_string(index));
        return result;
    }();
    return names;
}

// Both overloads must give the same shape and texts, or the two libraries would be timed on
// different work. Each leaf holds its own name as its value.
void Build(TagTree& tree)
{
    for (int group = 0; group < kGroups; ++group)
    {
        TagTree& node = tree.Append(Names()[group]).tree;
        for (int leaf = 0; leaf < kLeaves; ++leaf)
            Assign(node.Append(Names()[leaf]).tree, Names()[leaf]);
    }
}

void Build(PropertyTree& tree)
{
    for (int group = 0; group < kGroups; ++group)
    {
        PropertyTree& node = tree.push_back({Names()[group], PropertyTree()})->second;
        for (int leaf = 0; leaf < kLeaves; ++leaf)
            node.push_back({Names()[leaf], PropertyTree(Names()[leaf])});
    }
}

// The tree goes out of scope at the end of each round, so its destruction is timed along with its
// building.
template <typename Tree>
void BuildAndDestroy(benchmark::State& state)
{
    for (auto _ : state)
    {
        Tree tree;
        Build(tree);
        benchmark::DoNotOptimize(&tree);
    }
}

void LookUpEach(benchmark::State& state, const TagTree& tree)
{
    for (auto _ : state)
    {
        for (const auto& group : tree)
        {
            for (int leaf = 0; leaf < kLeaves; ++leaf)
                benchmark::DoNotOptimize(group.tree.FindUnique(Names()[leaf]));
        }
    }
}

void LookUpEach(benchmark::State& state, const PropertyTree& tree)
{
    for (auto _ : state)
    {
        for (const auto& group : tree)
        {
            // The iterator is dereferenced unchecked, which holds only because Build gave each
            // group all of these names.
            for (int leaf = 0; leaf < kLeaves; ++leaf)
                benchmark::DoNotOptimize(&*group.second.find(Names()[leaf]));
        }
    }
}

// The tree is built once, before the timed loop. The type of Tree chooses the overloads of Build
// and LookUpEach.
template <typename Tree>
void LookUp(benchmark::State& state)
{
    Tree tree;
    Build(tree);
    LookUpEach(state, tree);
}

// Must set the same eight values as the overload for PropertyTree, as the two are timed against
// each other.
void BuildMessage(TagTree& message)
{
    MergeAssign(message, "LocalEndpoint", "Physics.Remote.Session.1");
    MergeAssign(message, Tag("LocalEndpoint") / "MessageId", 17);
    MergeAssign(message, "RemoteEndpoint", "Physics.Remote.Peer");
    MergeAssign(message, Tag("RemoteEndpoint") / "Slot", "Advance");
    MergeAssign(message, Tag("Schedule") / "Priority", "High");
    MergeAssign(message, Tag("Content") / "Steps", 4);
    MergeAssign(message, Tag("Content") / "Combine", true);
    MergeAssign(message, "Token", "x");
}

void BuildMessage(PropertyTree& message)
{
    message.put("LocalEndpoint", "Physics.Remote.Session.1");
    // A dot in the path separates steps, so this number goes into a child of a node that has a
    // text itself. Dots in values, as in the line above, are plain text.
    message.put("LocalEndpoint.MessageId", 17);
    message.put("RemoteEndpoint", "Physics.Remote.Peer");
    message.put("RemoteEndpoint.Slot", "Advance");
    message.put("Schedule.Priority", "High");
    message.put("Content.Steps", 4);
    message.put("Content.Combine", true);
    message.put("Token", "x");
}

// The parameter's type names Tree, so a plain Build or BuildMessage resolves to the overload for
// that tree. Destroying the copy is timed too.
template <typename Tree, void (*build)(Tree&)>
void Copy(benchmark::State& state)
{
    Tree tree;
    build(tree);
    for (auto _ : state)
    {
        Tree copy(tree);
        benchmark::DoNotOptimize(&copy);
    }
}

template <typename Tree>
void Message(benchmark::State& state)
{
    for (auto _ : state)
    {
        Tree message;
        BuildMessage(message);
        benchmark::DoNotOptimize(&message);
    }
}

void StaticPath(benchmark::State& state)
{
    static constexpr auto kPath = Tag("Streams") / "Vertices" / "Positions";
    TagTree mesh;
    for (const char* sibling : {"Normals", "Tangents", "Uvs"})
        Merge(mesh, Tag("Streams") / "Vertices" / sibling);
    Merge(mesh, kPath);
    for (auto _ : state)
        benchmark::DoNotOptimize(Find(mesh, kPath));
}

void NestedHashMaps(benchmark::State& state)
{
    struct Node
    {
        // Pointers, because Node is still incomplete where its own map is declared.
        std::unordered_map<std::string, std::unique_ptr<Node>> children;

        Node& operator[](const std::string& name)
        {
            // A new name first gets an empty pointer, which the next line fills, so a whole path
            // can be created by chained brackets.
            auto& child = children[name];
            return child ? *child : *(child = std::make_unique<Node>());
        }
    };

    Node mesh;
    for (const char* stream : {"Normals", "Tangents", "Uvs", "Positions"})
        mesh["Streams"]["Vertices"][stream];
    // Each name must exist, as the result of find isn't checked. The map's key type makes each
    // look-up build a std::string first.
    const auto child = [](const Node& node, const char* name) -> const Node&
    { return *node.children.find(name)->second; };
    for (auto _ : state)
        benchmark::DoNotOptimize(&child(child(child(mesh, "Streams"), "Vertices"), "Positions"));
}

void MoveArrayIntoDocument(benchmark::State& state)
{
    TagTree mesh;
    // The argument is a size in bytes: 1 << 10 gives 1024 / 4 = 256 floats.
    Array<float> array(state.range(0) / sizeof(float), 1.f);
    for (auto _ : state)
    {
        // The array goes in and comes back out, so that the next round has it to move again.
        MergeAssign(mesh, "Positions", std::move(array));
        array = std::move(Fetch<Array<float>>(mesh, "Positions"));
    }
}

BENCHMARK(BuildAndDestroy<PropertyTree>);
BENCHMARK(BuildAndDestroy<TagTree>);
BENCHMARK(Copy<PropertyTree, Build>);
BENCHMARK(Copy<TagTree, Build>);
BENCHMARK(LookUp<PropertyTree>);
BENCHMARK(LookUp<TagTree>);
BENCHMARK(Message<PropertyTree>);
BENCHMARK(Message<TagTree>);
BENCHMARK(Copy<PropertyTree, BuildMessage>);
BENCHMARK(Copy<TagTree, BuildMessage>);
BENCHMARK(NestedHashMaps);
BENCHMARK(StaticPath);
BENCHMARK(MoveArrayIntoDocument)->Arg(1 << 10)->Arg(100 << 20);

} // namespace

} // namespace orvan
