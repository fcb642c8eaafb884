// Reading and writing a Wavefront mesh of a million vertices against copying its text and against another
// reader. Its tenth part shows whether the time grows with the size alone.

#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/serialization/formats.hpp"

#include <benchmark/benchmark.h>

#define TINYOBJLOADER_IMPLEMENTATION
#include <cmath>
#include <cstring>
#include <tiny_obj_loader.h>

namespace orvan::numeric::geometry
{

using rt::bits::ttree::ByteSink;
using rt::bits::ttree::MemoryBuffer;

namespace
{

// The number of rows, which is fixed. The benchmarks vary the width, so their argument is not the
// number of vertices: 100 stands for 100'000 of them and 1000 for a million.
constexpr int kSide = 1000;

/// A waving sheet with a vertex at each place of a grid, and two triangles between each four.
TagTree MakeMesh(int width)
{
    TagTree mesh;
    auto& positions = FetchResized(mesh, kPositions, width * kSide);
    for (int vertex = 0; vertex < width * kSide; ++vertex)
    {
        const float x = static_cast<float>(vertex % width);
        const float y = static_cast<float>(vertex / width);
        positions[vertex] = {x * 0.37f, y * 0.37f, std::sin(x * 0.1f) * std::cos(y * 0.1f)};
    }

    auto& triangles = FetchResized(mesh, kTriangles, 2 * (width - 1) * (kSide - 1));
    // Walks through the array without a check of its end, so the size above has to match the
    // loops: 999 rows of width - 1 squares with two triangles, which is 1'996'002 for a width of
    // 1000.
    Triangle* triangle = triangles.begin();
    for (int y = 0; y + 1 < kSide; ++y)
    {
        // Stops one vertex short of the row's end, as a square from there would join the right
        // edge to the left edge of the next row. For a width of 100 the first row has the corners
        // 0 to 98.
        for (int corner = y * width; corner + 1 < (y + 1) * width; ++corner)
        {
            *triangle++ = {corner, corner + 1, corner + width};
            *triangle++ = {corner + 1, corner + width + 1, corner + width};
        }
    }
    return mesh;
}

void Write(MemoryBuffer& memory, const TagTree& mesh)
{
    // Starts the text anew, while the string can keep its memory for the next one.
    memory.bytes.clear();
    ByteSink sink(memory);
    SaveObj(sink, mesh);
    sink.Flush();
}

std::string MakeText(int width)
{
    MemoryBuffer memory;
    Write(memory, MakeMesh(width));
    return memory.bytes;
}

void CopyText(benchmark::State& state)
{
    const std::string text = MakeText(static_cast<int>(state.range(0)));
    // Filled ahead of the loop, so that the copy does not pay for touching fresh memory.
    std::string target(text.size(), ' ');
    for (auto _ : state)
    {
        std::memcpy(target.data(), text.data(), text.size());
        benchmark::DoNotOptimize(target.data());
    }
}

void ReadMesh(benchmark::State& state)
{
    const std::string text = MakeText(static_cast<int>(state.range(0)));
    for (auto _ : state)
        benchmark::DoNotOptimize(LoadObj(text));
}

void ReadWithTinyObjLoader(benchmark::State& state)
{
    const std::string text = MakeText(static_cast<int>(state.range(0)));
    for (auto _ : state)
    {
        // A new reader for each iteration, so that no parse builds on the result of the one
        // before.
        tinyobj::ObjReader reader;
        // SkipWithError only marks the run as failed and does not leave the loop, hence the
        // return.
        if (!reader.ParseFromString(text, ""))
            return state.SkipWithError(reader.Error().c_str());
        benchmark::DoNotOptimize(&reader.GetAttrib());
    }
}

void WriteMesh(benchmark::State& state)
{
    const TagTree mesh = MakeMesh(static_cast<int>(state.range(0)));
    MemoryBuffer memory;
    // Lets the buffer grow to its full size once, so that the timed writes below can reuse it.
    Write(memory, mesh);
    for (auto _ : state)
        Write(memory, mesh);
}

BENCHMARK(CopyText)->Arg(kSide / 10)->Arg(kSide)->Unit(benchmark::kMillisecond);
BENCHMARK(ReadWithTinyObjLoader)->Arg(kSide / 10)->Arg(kSide)->Unit(benchmark::kMillisecond);
BENCHMARK(ReadMesh)->Arg(kSide / 10)->Arg(kSide)->Unit(benchmark::kMillisecond);
BENCHMARK(WriteMesh)->Arg(kSide / 10)->Arg(kSide)->Unit(benchmark::kMillisecond);

} // namespace

} // namespace orvan::numeric::geometry
