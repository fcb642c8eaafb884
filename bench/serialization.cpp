// Binary documents and archives in memory: bulk data against memcpy, many small nodes against building the
// same tree by hand.

#include "runtime/bits/container/ttree/serialization/archive.hpp"

#include <benchmark/benchmark.h>

#include <cstring>

namespace orvan::rt::bits::ttree
{

namespace
{

constexpr std::size_t kArrayCount = 10;
constexpr std::size_t kArraySize = 10'000'000;
constexpr int kGroups = 1000;
constexpr int kLeaves = 100;

TagTree MakeBulkDocument()
{
    TagTree document;
    for (std::size_t index = 0; index < kArrayCount; ++index)
        document.Append("Positions", TagTree(Array<char>(kArraySize, 'x')));
    return document;
}

TagTree MakeSmallNodes()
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

template <typename Save>
void WriteTo(MemoryBuffer& memory, const TagTree& document, Save save)
{
    memory.bytes.clear();
    ByteSink sink(memory);
    save(sink, document);
    sink.Flush();
}

const auto kSaveBinary = [](ByteSink& sink, const TagTree& document) { SaveBinary(sink, document); };
const auto kSaveArchive = [](ByteSink& sink, const TagTree& document) { SaveArchive(sink, document); };
const auto kLoadBinary = [](std::string_view bytes) { return LoadBinary(bytes, {0, 0}); };
const auto kLoadArchive = [](std::string_view bytes) { return LoadArchive(bytes, {{0, 0}}); };

/// Copies into memory that is used again and again, as a serializer's is.
void CopyToKeptMemory(benchmark::State& state)
{
    const TagTree document = MakeBulkDocument();
    std::string memory(kArrayCount * kArraySize, 'x');
    for (auto _ : state)
    {
        char* target = memory.data();
        for (const auto& array : document)
        {
            std::memcpy(target, array.tree.payload.data(), kArraySize);
            target += kArraySize;
        }
        benchmark::DoNotOptimize(memory.data());
    }
}

/// Copies into fresh memory, as every new document needs.
void CopyToNewMemory(benchmark::State& state)
{
    const std::string bytes(kArrayCount * kArraySize, 'x');
    for (auto _ : state)
    {
        std::vector<Array<char>> arrays;
        for (std::size_t index = 0; index < kArrayCount; ++index)
        {
            Array<char>& array = arrays.emplace_back(kArraySize);
            std::memcpy(array.data(), bytes.data() + index * kArraySize, kArraySize);
        }
        benchmark::DoNotOptimize(arrays.data());
    }
}

void BuildByHand(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(MakeSmallNodes());
}

template <typename Save>
void SaveDocument(benchmark::State& state, TagTree (*make)(), Save save)
{
    const TagTree document = make();
    MemoryBuffer memory;
    WriteTo(memory, document, save);
    for (auto _ : state)
    {
        WriteTo(memory, document, save);
        benchmark::DoNotOptimize(memory.bytes.data());
    }
}

template <typename Save, typename Load>
void LoadDocument(benchmark::State& state, TagTree (*make)(), Save save, Load load)
{
    MemoryBuffer memory;
    WriteTo(memory, make(), save);
    for (auto _ : state)
        benchmark::DoNotOptimize(load(memory.bytes));
}

BENCHMARK(CopyToKeptMemory);
BENCHMARK_CAPTURE(SaveDocument, Bulk, MakeBulkDocument, kSaveBinary);
BENCHMARK(CopyToNewMemory);
BENCHMARK_CAPTURE(LoadDocument, Bulk, MakeBulkDocument, kSaveBinary, kLoadBinary);
BENCHMARK(BuildByHand);
BENCHMARK_CAPTURE(SaveDocument, SmallNodes, MakeSmallNodes, kSaveBinary);
BENCHMARK_CAPTURE(LoadDocument, SmallNodes, MakeSmallNodes, kSaveBinary, kLoadBinary);
BENCHMARK_CAPTURE(SaveDocument, SmallNodesArchive, MakeSmallNodes, kSaveArchive);
BENCHMARK_CAPTURE(LoadDocument, SmallNodesArchive, MakeSmallNodes, kSaveArchive, kLoadArchive);

} // namespace

} // namespace orvan::rt::bits::ttree
