#include "physics/solver/elimination.hpp"

#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <cstring>
#include <random>

namespace orvan::physics::solver
{
namespace
{

struct System
{
    Lists neighbours;
    std::vector<float> inverseMasses;
    std::vector<float> anchors;
    std::vector<float> stiffness;
    std::vector<Lanes> pulls;
};

/// Masses, anchors and stiffness that differ by orders of magnitude. Every seventh vertex stays where it is.
System MakeSystem(int count, const std::vector<numeric::Edge>& edges)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> exponent(-2, 2);
    std::vector<numeric::Edge> pairs;
    std::vector<std::pair<int, float>> values;
    for (const auto& [first, second] : edges)
    {
        const float value = std::pow(10.0f, exponent(random));
        pairs.insert(pairs.end(), {{first, second}, {second, first}});
        values.insert(values.end(), {{first, value}, {second, value}});
    }
    System system = {Lists(count, pairs), {}, {}, {}, {}};
    for (int vertex = 0; vertex < count; ++vertex)
    {
        system.inverseMasses.push_back(vertex % 7 == 3 ? 0 : std::pow(10.0f, exponent(random)));
        system.anchors.push_back(vertex % 5 == 0 ? std::pow(10.0f, exponent(random)) : 0);
        system.pulls.push_back(Lanes{exponent(random), exponent(random), exponent(random), 0});
    }
    std::ranges::stable_sort(values, {}, &std::pair<int, float>::first); // as the lists are
    for (const auto& [vertex, value] : values)
        system.stiffness.push_back(value);
    return system;
}

std::vector<Lanes> Solve(Elimination& elimination, const System& system)
{
    std::vector<Lanes> ways(system.pulls.size());
    elimination.Solve([&](int vertex) { return system.pulls[vertex]; },
                      [&](int vertex, Lanes way) { ways[vertex] = way; });
    return ways;
}

std::vector<Lanes> FactorAndSolve(const System& system)
{
    Elimination elimination(system.neighbours);
    elimination.Factor(system.neighbours, system.inverseMasses, system.anchors, system.stiffness);
    return Solve(elimination, system);
}

/// By Gauss, with every number there is.
std::vector<std::array<double, 3>> SolveDensely(const System& system)
{
    const int count = static_cast<int>(system.pulls.size());
    std::vector rows(count, std::vector<double>(count + 3));
    for (int vertex = 0, next = 0; vertex < count; ++vertex)
    {
        std::vector<double>& row = rows[vertex];
        const bool moves = system.inverseMasses[vertex] > 0;
        row[vertex] = moves ? 1.0 / system.inverseMasses[vertex] + system.anchors[vertex] : 1;
        for (const int neighbour : system.neighbours[vertex])
        {
            const double stiffness = moves ? system.stiffness[next] : 0;
            row[vertex] += stiffness;
            row[neighbour] -= stiffness;
            ++next;
        }
        for (int axis = 0; axis < 3; ++axis)
            row[count + axis] = moves ? system.pulls[vertex][axis] : 0;
    }
    for (int pivot = 0; pivot < count; ++pivot)
        for (int row = 0; row < count; ++row)
            if (const double factor = rows[row][pivot] / rows[pivot][pivot]; row != pivot && factor != 0)
                for (int column = pivot; column < count + 3; ++column)
                    rows[row][column] -= factor * rows[pivot][column];
    std::vector<std::array<double, 3>> ways(count);
    for (int vertex = 0; vertex < count; ++vertex)
        for (int axis = 0; axis < 3; ++axis)
            ways[vertex][axis] = rows[vertex][count + axis] / rows[vertex][vertex];
    return ways;
}

std::vector<numeric::Edge> MakeGrid(int width, int height, int first = 0)
{
    std::vector<numeric::Edge> edges;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
        {
            const int vertex = first + y * width + x;
            if (x + 1 < width)
                edges.push_back({vertex, vertex + 1});
            if (y + 1 < height)
                edges.push_back({vertex, vertex + width});
            if (x > 0 && y + 1 < height)
                edges.push_back({vertex, vertex + width - 1});
        }
    return edges;
}

std::vector<numeric::Edge> Join(std::vector<numeric::Edge> edges, const std::vector<numeric::Edge>& others)
{
    edges.insert(edges.end(), others.begin(), others.end());
    return edges;
}

TEST(Elimination, SolvesWhatADenseSolutionDoes)
{
    // Two tips, each of them connected with everything around.
    std::vector<numeric::Edge> tips;
    for (int vertex = 2; vertex < 400; ++vertex)
        tips.insert(tips.end(), {{0, vertex}, {1, vertex}, {vertex, vertex < 399 ? vertex + 1 : 2}});

    const struct
    {
        const char* name;
        int count;
        std::vector<numeric::Edge> edges;
    } cases[] = {
        {"nothing", 0, {}},
        {"one vertex", 1, {}},
        {"isolated vertices", 300, {}},
        {"a sheet", 520, MakeGrid(26, 20)},
        {"parts of different sizes", 500,
         Join(Join(MakeGrid(5, 5), MakeGrid(30, 12, 30)), MakeGrid(2, 40, 400))},
        {"doubled edges", 200, Join(MakeGrid(20, 10), MakeGrid(20, 10))},
        {"two tips", 400, tips},
    };

    for (const auto& [name, count, edges] : cases)
    {
        SCOPED_TRACE(name);
        const System system = MakeSystem(count, edges);
        const std::vector<Lanes> ways = FactorAndSolve(system);
        const auto expected = SolveDensely(system);
        double greatest = 0;
        for (const auto& way : expected)
            for (const double value : way)
                greatest = std::max(greatest, std::abs(value));
        for (int vertex = 0; vertex < count; ++vertex)
            for (int axis = 0; axis < 3; ++axis)
                ASSERT_NEAR(ways[vertex][axis], expected[vertex][axis], 1e-5 * greatest) << vertex;
    }
}

TEST(Elimination, GivesTheSameOnAnyNumberOfThreads)
{
    const System system = MakeSystem(6000, MakeGrid(100, 60));
    std::vector<std::vector<Lanes>> ways;
    for (const int threadsNum : {1, 3, 8})
    {
        const tbb::global_control control(tbb::global_control::max_allowed_parallelism, threadsNum);
        ways.push_back(FactorAndSolve(system));
    }
    for (const auto& others : ways)
        EXPECT_EQ(std::memcmp(others.data(), ways[0].data(), others.size() * sizeof(Lanes)), 0);
}

/// With all that depends on each other, the factors would take up gigabytes.
TEST(Elimination, StaysSmallAndStableWhereEverythingIsEntangled)
{
    constexpr int kCount = 20000;
    std::mt19937 random(1);
    std::uniform_int_distribution<int> any(0, kCount - 1);
    std::vector<numeric::Edge> pairs;
    for (int edge = 0; edge < 3 * kCount; ++edge)
        if (const int first = any(random), second = any(random); first != second)
            pairs.insert(pairs.end(), {{first, second}, {second, first}});
    System system = {Lists(kCount, pairs),
                     std::vector(kCount, 1.0f),
                     std::vector(kCount, 0.0f),
                     std::vector(pairs.size(), 100.0f),
                     {}};
    for (int vertex = 0; vertex < kCount; ++vertex)
        system.pulls.push_back(Lanes{vertex % 2 ? 1.0f : -1.0f, 1, 0, 0});
    // It may go less far than it should, but never farther.
    for (const Lanes way : FactorAndSolve(system))
    {
        ASSERT_LE(std::abs(way[0]), 1.001f);
        ASSERT_GE(way[1], 0);
        ASSERT_LE(way[1], 1.001f);
    }
}

} // namespace
} // namespace orvan::physics::solver
