// Binary documents and archives in memory, through the serializer that everybody calls: bulk data against
// memcpy, many small nodes against building the same tree by hand.

#include "runtime/model/data/document.hpp"
#include "runtime/model/data/serializer.hpp"

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

namespace orvan::rt
{

namespace
{

constexpr std::size_t kArrayCount = 10;
constexpr int kGroups = 1000;
// Together with the groups this makes 101,000 nodes below the root.
constexpr int kLeaves = 100;

/// With some megabytes, as meshes have.
TagTree MakeBulkDocument(std::size_t size)
{
    TagTree document;
    // All arrays get the same tag, and each is appended as a node of its own. The division rounds
    // down: 1,000,000 bytes make ten arrays of 100,000.
    for (std::size_t index = 0; index < kArrayCount; ++index)
        document.Append("Positions", TagTree(Array<char>(size / kArrayCount, 'x')));
    return document;
}

// The size is ignored. It is there so that this function fits the same pointer type as
// MakeBulkDocument in Save and Load, and has a default for BuildByHand.
TagTree MakeSmallNodes(std::size_t = 0)
{
    TagTree document;
    for (int group = 0; group < kGroups; ++group)
    {
        TagTree& node = document.Append("Group").tree;
        for (int leaf = 0; leaf < kLeaves; ++leaf)
            node.Append("Leaf", TagTree(Array<char>(std::string_view("12345"))));
    }
    return document;
}

std::unique_ptr<DocSerializer> MakeSerializer()
{
    TagTree settings;
    for (const char* format : {"Binary", "Archive"})
        bits::ttree::MergeAssign(settings, Tag("Formats") / format / "Loader" / "NodeNumberLimit", 0);
    std::unique_ptr<DocSerializer> serializer = CreateDocSerializer();
    // The settings have to be in place before the first document is saved or loaded.
    serializer->Setup(settings);
    return serializer;
}

/// Copies into memory that is used again and again, as a serializer's is.
void CopyToKeptMemory(benchmark::State& state)
{
    const TagTree document = MakeBulkDocument(state.range(0));
    // Allocated and written once before the loop, so that no iteration pays for new memory. The
    // arrays fit because their total is never more than the argument.
    std::string memory(state.range(0), 'x');
    for (auto _ : state)
    {
        char* target = memory.data();
        for (const auto& array : document)
            target = std::copy(array.tree.payload.begin(), array.tree.payload.end(), target);
        // Makes the compiler assume that the copied bytes are read, or else it could leave out the
        // copying.
        benchmark::DoNotOptimize(memory.data());
        benchmark::ClobberMemory();
    }
}

/// Copies into fresh memory, as every new document needs.
void CopyToNewMemory(benchmark::State& state)
{
    const TagTree document = MakeBulkDocument(state.range(0));
    for (auto _ : state)
    {
        // Lives for one iteration, so freeing the copies is measured along with allocating them.
        std::vector<Array<char>> arrays;
        for (const auto& array : document)
            arrays.push_back(array.tree.payload);
        benchmark::DoNotOptimize(arrays.data());
    }
}

void BuildByHand(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(MakeSmallNodes());
}

// Takes the maker as a function, so that one benchmark serves both kinds of documents. The
// document is made before the loop and isn't measured.
void Save(benchmark::State& state, TagTree (*make)(std::size_t), DocFormat format)
{
    const TagTree document = make(state.range(0));
    const auto serializer = MakeSerializer();
    for (auto _ : state)
        benchmark::DoNotOptimize(serializer->Save(document, format).data());
}

/// As the gateway does, which keeps the bytes until they are sent.
void SaveAndKeep(benchmark::State& state)
{
    const TagTree document = MakeBulkDocument(state.range(0));
    const auto serializer = MakeSerializer();
    for (auto _ : state)
    {
        // The move takes the bytes over without copying them, but also takes the memory away from
        // the serializer, which so can't use it again for the next document.
        const std::string bytes = std::move(serializer->Save(document, DocFormat::Binary));
        benchmark::DoNotOptimize(bytes.data());
    }
}

void Load(benchmark::State& state, TagTree (*make)(std::size_t), DocFormat format)
{
    const auto serializer = MakeSerializer();
    // Saved once before the loop, so that only loading is measured, including the freeing of each
    // loaded document.
    const std::string bytes = serializer->Save(make(state.range(0)), format);
    for (auto _ : state)
        benchmark::DoNotOptimize(serializer->Load(std::string_view(bytes), format));
}

constexpr int kMegabyte = 1'000'000;
// The order puts each benchmark beside its yardstick: saving after copying to kept memory, loading
// after copying to new memory, and the small nodes after building by hand.
BENCHMARK(CopyToKeptMemory)->Arg(kMegabyte)->Arg(100 * kMegabyte);
BENCHMARK_CAPTURE(Save, Bulk, MakeBulkDocument, DocFormat::Binary)->Arg(kMegabyte)->Arg(100 * kMegabyte);
BENCHMARK(SaveAndKeep)->Arg(kMegabyte)->Arg(100 * kMegabyte);
BENCHMARK(CopyToNewMemory)->Arg(kMegabyte)->Arg(100 * kMegabyte);
BENCHMARK_CAPTURE(Load, Bulk, MakeBulkDocument, DocFormat::Binary)->Arg(kMegabyte)->Arg(100 * kMegabyte);
BENCHMARK(BuildByHand);
// The argument has no effect on the small nodes, but Save and Load ask for state.range(0), so
// there has to be one.
BENCHMARK_CAPTURE(Save, SmallNodes, MakeSmallNodes, DocFormat::Binary)->Arg(0);
BENCHMARK_CAPTURE(Load, SmallNodes, MakeSmallNodes, DocFormat::Binary)->Arg(0);
BENCHMARK_CAPTURE(Save, SmallNodesArchive, MakeSmallNodes, DocFormat::Archive)->Arg(0);
BENCHMARK_CAPTURE(Load, SmallNodesArchive, MakeSmallNodes, DocFormat::Archive)->Arg(0);

} // namespace

} // namespace orvan::rt
