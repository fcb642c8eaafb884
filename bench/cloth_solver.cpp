// How cloth hangs, rests and touches itself in cases that are hard for it, by what can be seen: lengths in
// cm, speeds in mm/s. What a step takes is that of 0.01 s, in ms, at best.

#include "samples/studio/fitting.hpp"
#include "tests/physics/meshes.hpp"

#include <benchmark/benchmark.h>
#include <tbb/parallel_for.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <functional>
#include <map>
#include <numbers>
#include <random>

namespace orvan::physics::solver
{

namespace
{

using Positions = std::vector<Vector3>;
using benchmark::State;

// Clock::Run counts its steps in this unit, and Hang, Wear and Close advance by exactly one of
// them at a time. The loop of 1000 in Hang is therefore 10 s, which the name of its speed counter
// relies on.
constexpr float kStep = 0.01f;
constexpr float kPi = std::numbers::pi_v<float>;

Positions GetPositions(const Shape& shape)
{
    Positions positions(shape.GetVerticesNum());
    shape.GetPositions(positions);
    return positions;
}

// The largest speed among the vertices, where the factor 10 turns cm/s into mm/s. Without vertices
// it is 0.
float GetFastest(const Shape& shape)
{
    Positions velocities(shape.GetVerticesNum());
    shape.GetVelocities(velocities);
    float fastest = 0;
    for (const Vector3& velocity : velocities)
        fastest = std::max(fastest, 10 * Length(velocity));
    return fastest;
}

/// Steps a solver, and says how long that takes.
class Clock
{
public:
    explicit Clock(State& state) : state_(state) {}

    // The counter is written when the clock leaves the scope, so it covers all calls of Run in one
    // case, those that let a cloth settle included.
    ~Clock() { state_.counters["ms/step"] = shortest_.count(); }

    void Run(Solver& solver, float seconds)
    {
        // The quotient is rounded because kStep isn't exactly 0.01 in binary. A plain cast could
        // lose a step where the quotient falls just short of a whole number. Run(solver, 1.5f)
        // makes 150 steps and Run(solver, kStep) makes one.
        for (int step = 0; step < std::lround(seconds / kStep); ++step)
        {
            const auto start = std::chrono::steady_clock::now();
            solver.Step(kStep);
            // Just the step itself lies between the two clock readings, so callers may measure or
            // move things between steps at no cost. The minimum drops steps that something else on
            // the machine has slowed down.
            shortest_ = std::min<Duration>(shortest_, std::chrono::steady_clock::now() - start);
        }
    }

private:
    using Duration = std::chrono::duration<double, std::milli>;

    State& state_;
    Duration shortest_ = Duration::max();
};

/// A grid of vertices, which may be closed to a tube.
Mesh MakeGrid(int columns, int rows, bool isRound, const std::function<Vector3(int, int)>& place)
{
    Mesh mesh;
    // Vertices are stored row by row, so a vertex has the index row * columns + column. Hang, Turn
    // and Close compute indices from this order, and Turn also draws its random numbers in it.
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column)
            mesh.positions.push_back(place(column, row));
    // An open grid has one cell fewer than columns in each row, while a round one has as many
    // cells as columns. With 5 columns that makes 4 cells or 5.
    for (int row = 0; row + 1 < rows; ++row)
        for (int column = 0; column + !isRound < columns; ++column)
        {
            const int a = row * columns + column;
            // In a tube the last column is joined to column 0 of the same row. In an open grid the
            // remainder changes nothing, as the loop ends one column earlier.
            const int b = row * columns + (column + 1) % columns;
            // Both triangles of a cell have the same winding, so the whole grid faces one way.
            // With 4 columns the first cell gives {0, 1, 4} and {1, 5, 4}, which share the edge
            // from 1 to 4.
            mesh.triangles.push_back({a, b, a + columns});
            mesh.triangles.push_back({b, b + columns, a + columns});
        }
    return mesh;
}

Mesh MakePanel(float width, float length, float spacing)
{
    // One more vertex than there are gaps is needed each way: 30 by 100 cm at 0.5 cm makes 61
    // columns and 201 rows. The uppermost row gets y = -0, which compares equal to 0, as Hang
    // expects.
    return MakeGrid(static_cast<int>(width / spacing) + 1, static_cast<int>(length / spacing) + 1, false,
                    [=](int x, int y) {
                        return Vector3{spacing * static_cast<float>(x), -spacing * static_cast<float>(y), 0};
                    });
}

/// A skirt from a waist of this radius to a hem of another one, which is cut along its columns.
Mesh MakeSkirt(float waist, float hem, float length, float spacing)
{
    // This is the circumference halfway down, divided by the spacing. Radii of 12 and 30 at 1.03
    // give 131.9 / 1.03, so 128 columns. Cells are narrower than that at the waist and wider at
    // the hem. No column is added, since the last one joins the first.
    const int columns = static_cast<int>(kPi * (waist + hem) / spacing);
    const int rows = static_cast<int>(length / spacing) + 1;
    // The length is measured along the slope, so the height follows from Pythagoras: 105 cm with
    // radii of 12 and 30 is about 103.4 cm high. The length must not be less than the difference
    // of the radii, or the root is not a number.
    const float height = std::sqrt(length * length - (hem - waist) * (hem - waist));
    return MakeGrid(columns, rows, true,
                    [=](int x, int y)
                    {
                        const float angle = 2 * kPi * static_cast<float>(x) / static_cast<float>(columns);
                        // Runs from 0 at the waist to 1 at the hem, which takes at least two rows,
                        // as one row would divide zero by zero.
                        const float down = static_cast<float>(y) / static_cast<float>(rows - 1);
                        const float radius = std::lerp(waist, hem, down);
                        return Vector3{radius * std::cos(angle), -height * down, radius * std::sin(angle)};
                    });
}

/// Hangs by its uppermost row. Lengths are taken from row to row.
void Hang(State& state, const Mesh& mesh)
{
    // The width of a row is found by counting the vertices whose height is exactly 0. That works
    // for meshes whose first row alone lies there, as MakePanel and MakeSkirt build them. A mesh
    // moved up or down would break both the pinning and the measure.
    const int columns = static_cast<int>(std::ranges::count(mesh.positions, 0.0f, &Vector3::y));
    const auto measure = [&](const Positions& positions)
    {
        double sum = 0;
        // Each vertex is compared with the one directly above it, which is one row earlier in the
        // array. The sum thus takes in lengths down the cloth but no stretch sideways.
        for (std::size_t vertex = columns; vertex < positions.size(); ++vertex)
            sum += Length(positions[vertex] - positions[vertex - columns]);
        return sum;
    };
    for (auto _ : state)
    {
        Clock clock(state);
        const auto solver = CreateSolver();
        Cloth& cloth = solver->AddCloth(mesh.positions, mesh.triangles);
        std::vector<Material> materials(mesh.positions.size());
        // An inverse mass of zero stands for an infinite mass, so gravity and the cloth's own pull
        // can't move the first row. The other vertices keep the default material.
        std::fill_n(materials.begin(), columns, Material{.inverseMass = 0});
        cloth.SetMaterials(materials);
        const double atRest = measure(mesh.positions);
        double longest = 0;
        for (int step = 0; step < 1000; ++step)
        {
            clock.Run(*solver, kStep);
            // The measure is taken after every step, so a short overshoot while the cloth drops
            // counts too. The counter "at rest" uses the last state alone.
            longest = std::max(longest, measure(GetPositions(cloth)));
        }
        state.counters["vertices"] = static_cast<double>(mesh.positions.size());
        // A ratio to the initial length becomes a percentage: a sum of 1.02 times the initial one
        // is reported as 2. It is an average over all columns, so one overstretched thread hardly
        // shows.
        state.counters["stretch%"] = 100 * (longest / atRest - 1);
        state.counters["stretch% at rest"] = 100 * (measure(GetPositions(cloth)) / atRest - 1);
        state.counters["mm/s after 10 s"] = GetFastest(cloth);
    }
}

/// A crooked sheet without any force, or one that hangs by one vertex. Nothing makes it move or turn.
void Turn(State& state, bool isHung)
{
    constexpr int kSide = 41;
    // The fixed seed and the single mesh built before the loop give both variants the same crooked
    // sheet, so their results can be compared.
    std::mt19937 random(1);
    std::normal_distribution<float> bump(0, 0.12f);
    const Mesh mesh = MakeGrid(kSide, kSide, false,
                               [&](int x, int y)
                               {
                                   return Vector3{static_cast<float>(x) + bump(random),
                                                  static_cast<float>(-y) + bump(random), bump(random)};
                               });
    for (auto _ : state)
    {
        Clock clock(state);
        const auto solver = CreateSolver();
        Parameters parameters;
        // The hung sheet keeps the default gravity. The free one has none, so any speed left after
        // 10 s can't come from falling.
        if (!isHung)
            parameters.gravity = {};
        solver->SetParameters(parameters);
        Cloth& cloth = solver->AddCloth(mesh.positions, mesh.triangles);
        std::vector<Material> materials(mesh.positions.size());
        // Vertex 20 is the middle of the uppermost row of 41. It is pinned by an inverse mass of 0
        // in one case and free to move in the other.
        materials[kSide / 2].inverseMass = isHung ? 0 : 1;
        cloth.SetMaterials(materials);
        clock.Run(*solver, 10);
        state.counters["mm/s after 10 s"] = GetFastest(cloth);
    }
}

/// Very narrow triangles beside wide ones, some of them doubled, some alone, without any force.
void Refine(State& state)
{
    constexpr float kFine = 0.1f;
    constexpr int kBand = 20;
    Mesh mesh = MakeGrid(
        39 + kBand, 41, false,
        [=](int x, int y)
        {
            // Counts the narrow columns to the left of this vertex, from 0 up to x = 30 to 20 from
            // x = 50 on. Column 40 lies at 40 - 10 + 1 = 31 cm and the last one, 58, at 40 cm, so
            // the band of 20 columns takes up 2 cm.
            const auto narrow = static_cast<float>(std::clamp(x - 30, 0, kBand));
            return Vector3{static_cast<float>(x) - narrow + kFine * narrow, static_cast<float>(y), 0};
        });
    // Adds a second copy of every seventh triangle, from 0 to 693, on the same vertices. The grid
    // has 58 * 40 * 2 = 4640 triangles, so the indices stay in range.
    for (int triangle = 0; triangle < 100; ++triangle)
        mesh.triangles.push_back(mesh.triangles[7 * triangle]);
    // Must be taken before the insertion, as it is the index of the first new vertex. The triangle
    // made of them is 1 cm long and 0.001 cm high, and shares no vertex with the sheet, which ends
    // 20 cm away.
    const int alone = static_cast<int>(mesh.positions.size());
    mesh.positions.insert(mesh.positions.end(), {{60, 0, 0}, {61, 0, 0}, {60, 0.001f, 0}});
    mesh.triangles.push_back({alone, alone + 1, alone + 2});
    for (auto _ : state)
    {
        Clock clock(state);
        const auto solver = CreateSolver();
        Parameters parameters;
        parameters.gravity = {};
        solver->SetParameters(parameters);
        const Cloth& cloth = solver->AddCloth(mesh.positions, mesh.triangles);
        clock.Run(*solver, 3);
        const Positions positions = GetPositions(cloth);
        float longest = 0;
        // The largest distance of a vertex from where it began. As nothing pulls at the cloth,
        // whatever is found here was brought in by the solver.
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
            longest = std::max(longest, Length(positions[vertex] - mesh.positions[vertex]));
        state.counters["cm"] = longest;
    }
}

/// A sheet that flies at a thin plate.
void Hit(State& state, float speed, const Vector3& along)
{
    constexpr float kHalf = 0.25f;
    for (auto _ : state)
    {
        Clock clock(state);
        const auto solver = CreateSolver();
        Parameters parameters;
        // The limit equals the speed of the launch. At 1000 cm/s the sheet covers 10 cm in a step
        // of 0.01 s, many times kHalf, so positions at the ends of steps alone could miss the
        // plate.
        parameters.velocityLimit = speed;
        solver->SetParameters(parameters);
        const Mesh plate = MakeBox({100, kHalf, 100});
        solver->AddCollider(plate.positions, plate.triangles);
        Mesh sheet = MakeSheet(30, 30, 0);
        // The sheet's x axis is kept and its z axis is laid along the given direction: {0, 0, 1}
        // leaves it level, {0, 1, 0.02} sets it nearly upright, and {0, 0.7, 0.7} tilts it by 45
        // degrees.
        for (Vector3& position : sheet.positions)
            position = Vector3{position.x, kHalf + 37.3f, 0} + along * position.z;
        Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
        // Without air friction the sheet isn't slowed down on its way to the plate.
        cloth.SetMaterials(std::vector(sheet.positions.size(), Material{.airFriction = 0}));
        for (int vertex = 0; vertex < static_cast<int>(sheet.positions.size()); ++vertex)
            cloth.PushVertex(vertex, {0, -speed, 0});
        clock.Run(*solver, 1.5f);
        // Counts what is below the height 0 at the end of 150 steps. A vertex that went through
        // and came back before then isn't seen.
        state.counters["vertices below"] = static_cast<double>(std::ranges::count_if(
            GetPositions(cloth), [](const Vector3& position) { return position.y < 0; }));
    }
}

// Tells whether a segment goes through the inside of a triangle. The normal isn't scaled to length
// 1, since only the signs and the ratio of the two distances matter.
bool Pierces(const Vector3& start, const Vector3& end, const Vector3& a, const Vector3& b, const Vector3& c)
{
    const Vector3 normal = Cross(b - a, c - a);
    const float first = Dot(start - a, normal);
    const float second = Dot(end - a, normal);
    // Both ends on one side, or an end exactly in the plane, is no crossing. This also rejects
    // segments within the plane and triangles without area, and keeps the divisor below from being
    // zero.
    if (first * second >= 0)
        return false;
    // The signed distances tell how far along the plane is met: with 3 and -1 it is 3 / (3 + 1),
    // three quarters of the way from start to end.
    const Vector3 point = start + (end - start) * (first / (first - second));
    // The point is inside if it lies on the inner side of all three edges. The normal comes from
    // the same order of corners, so either winding works. A point exactly on an edge doesn't
    // count.
    const auto isInside = [&](const Vector3& from, const Vector3& to)
    { return Dot(Cross(to - from, point - from), normal) > 0; };
    return isInside(a, b) && isInside(b, c) && isInside(c, a);
}

/// Pairs of triangles that go through each other.
int CountCrossings(std::span<const Vector3> positions, std::span<const Triangle> triangles)
{
    float cellSize = 0;
    for (const auto& [a, b, c] : triangles)
        cellSize = std::max({cellSize, Length(positions[a] - positions[b]),
                             Length(positions[b] - positions[c]), Length(positions[c] - positions[a])});
    const auto getCell = [&](const Triangle& triangle)
    {
        const auto& [a, b, c] = triangle;
        // Dividing by 3 gives the centre of the triangle and dividing by the cell size gives its
        // place in cells, both at once. Each triangle is thus filed in exactly one cell.
        const Vector3 place = (positions[a] + positions[b] + positions[c]) / (3 * cellSize);
        return std::array{std::floor(place.x), std::floor(place.y), std::floor(place.z)};
    };
    // Floats can serve as keys here because they are whole numbers after std::floor, so adding 1
    // or -1 yields exactly the key of the neighbour.
    std::map<std::array<float, 3>, std::vector<int>> cells;
    const int count = static_cast<int>(triangles.size());
    for (int triangle = 0; triangle < count; ++triangle)
        cells[getCell(triangles[triangle])].push_back(triangle);

    const auto cross = [&](const Triangle& first, const Triangle& second)
    {
        const int* const one = &first.x;
        const int* const other = &second.x;
        // Triangles with a common vertex are left out, since neighbours in a mesh always meet
        // there. The search returns the end of the first range if no index is shared.
        if (std::find_first_of(one, one + 3, other, other + 3) != one + 3)
            return false;
        const auto pierces = [&](const int* edges, const int* face)
        {
            for (int side = 0; side < 3; ++side)
                if (Pierces(positions[edges[side]], positions[edges[(side + 1) % 3]], positions[face[0]],
                            positions[face[1]], positions[face[2]]))
                    return true;
            return false;
        };
        // Both directions are needed: a spike may go through the middle of a large triangle whose
        // own edges touch nothing.
        return pierces(one, other) || pierces(other, one);
    };
    // Many threads add to this at once, so it is atomic. The cells are complete before the loop
    // and are only read in it, so they need no lock.
    std::atomic<int> crossings = 0;
    tbb::parallel_for(0, count,
                      [&](int triangle)
                      {
                          const auto [x, y, z] = getCell(triangles[triangle]);
                          // The number is read as three digits in base 3, one for each axis, less
                          // 1. Number 5 gives the offsets 1, 0 and -1, and 13 is the triangle's
                          // own cell.
                          for (int number = 0; number < 27; ++number)
                          {
                              const auto cell = cells.find({x + static_cast<float>(number % 3 - 1),
                                                            y + static_cast<float>(number / 3 % 3 - 1),
                                                            z + static_cast<float>(number / 9 - 1)});
                              if (cell == cells.end())
                                  continue;
                              // A pair would be met from both of its triangles. Counting it only
                              // from the lower index counts it once and also keeps a triangle from
                              // being tested against itself.
                              for (const int other : cell->second)
                                  crossings +=
                                      other > triangle && cross(triangles[triangle], triangles[other]);
                          }
                      });
    return crossings;
}

/// A sheet that falls to the floor upright, and piles up there.
void Pile(State& state, float spacing)
{
    Mesh mesh = MakeSheet(static_cast<int>(50 / spacing), 50, 0);
    // The sheet's z becomes its height. The shallow waves, at most 0.4 cm deep, keep it from being
    // perfectly flat, so that it has a way to buckle when it lands.
    for (Vector3& position : mesh.positions)
        position = {position.x + 0.05f * std::sin(position.z), position.z + 26,
                    0.3f * std::sin(position.z * 0.3f) + 0.1f * std::sin(position.x * 0.5f)};
    for (auto _ : state)
    {
        Clock clock(state);
        const auto solver = CreateSolver();
        Parameters parameters;
        parameters.floor.emplace();
        solver->SetParameters(parameters);
        Cloth& cloth = solver->AddCloth(mesh.positions, mesh.triangles);
        int most = 0;
        for (int second = 0; second < 10; ++second)
        {
            clock.Run(*solver, 1);
            // Crossings are counted once per simulated second and the worst of these ten counts is
            // reported. The count is made outside the clock.
            most = std::max(most, CountCrossings(GetPositions(cloth), mesh.triangles));
        }
        state.counters["crossings"] = most;
        state.counters["mm/s after 10 s"] = GetFastest(cloth);
    }
}

/// An outfit of two layers, on a figure that stands or walks.
void Wear(State& state, float spacing, bool walks)
{
    for (auto _ : state)
    {
        Clock clock(state);
        studio::Fitting fitting(spacing);
        int most = 0;
        std::size_t verticesNum = 0;
        // A walk lasts 2.4 s and standing lasts 10 s, which is why the speed after 10 s is
        // reported for standing alone.
        for (int step = 1; step <= (walks ? 240 : 1000); ++step)
        {
            // The body is moved to the pose for the end of the step before the solver makes that
            // step.
            if (walks)
                fitting.GetBody().Move(Pose(fitting.GetFigure(), static_cast<float>(step) * kStep), kStep);
            clock.Run(fitting.GetSolver(), kStep);
            // Crossings are sought at every twentieth step. Both step counts, 240 and 1000, are
            // multiples of 20, so the final state is among those examined.
            if (step % 20)
                continue;
            Positions positions;
            std::vector<Triangle> triangles;
            for (std::size_t garment = 0; garment < fitting.GetGarments().size(); ++garment)
            {
                // All garments go into one mesh, so that crossings between the layers count as
                // well as those within one. Indices are shifted by the vertices already there:
                // after a garment of 500, {0, 1, 2} becomes {500, 501, 502}.
                const int first = static_cast<int>(positions.size());
                const Positions own = GetPositions(*fitting.GetCloths()[garment]);
                positions.insert(positions.end(), own.begin(), own.end());
                for (const Triangle& triangle : fitting.GetGarments()[garment].triangles)
                    triangles.push_back(Map([&](int vertex) { return first + vertex; }, triangle));
            }
            most = std::max(most, CountCrossings(positions, triangles));
            verticesNum = positions.size();
        }
        state.counters["vertices"] = static_cast<double>(verticesNum);
        state.counters["crossings"] = most;
        if (!walks)
            state.counters["mm/s after 10 s"] =
                std::max(GetFastest(*fitting.GetCloths()[0]), GetFastest(*fitting.GetCloths()[1]));
    }
}

/// A tight skirt on a walking figure that is buttoned in front, and has a stitch at each vertex behind.
void Close(State& state)
{
    constexpr float kWaist = 106;
    constexpr int kColumns = 44;
    constexpr int kRows = 50;
    constexpr int kButtonDistance = 8;
    studio::Garment skirt;
    std::vector<Edge> fasteners;
    // The skirt is made of two mirrored halves without common vertices. Each runs from the front
    // at angle 0 to the back at angle pi, where their edges meet at x = 0, so the fasteners begin
    // closed.
    for (const float side : {1.0f, -1.0f})
    {
        const int first = static_cast<int>(skirt.positions.size());
        const Mesh half =
            MakeGrid(kColumns, kRows, false,
                     [&](int x, int y)
                     {
                         const float angle = kPi * static_cast<float>(x) / (kColumns - 1);
                         const float radius = 13.5f + 0.1f * static_cast<float>(y);
                         return Vector3{side * radius * std::sin(angle), kWaist - static_cast<float>(y),
                                        radius * std::cos(angle)};
                     });
        skirt.positions.insert(skirt.positions.end(), half.positions.begin(), half.positions.end());
        // Mirroring turns the winding round, so one half has two corners swapped. Both halves then
        // face outwards.
        for (const auto& [a, b, c] : half.triangles)
            skirt.triangles.push_back(side > 0 ? Triangle{first + a, first + c, first + b}
                                               : Triangle{first + a, first + b, first + c});
        for (int column = 0; column < kColumns; ++column)
            skirt.held.push_back(first + column);
    }
    for (int row = 0; row < kRows; ++row)
    {
        const int front = row * kColumns;
        const int back = front + kColumns - 1;
        // The second half's vertices follow the 44 * 50 = 2200 of the first in the same order, so
        // partners differ by 2200: the uppermost stitch joins 43 and 2243. The front gets a button
        // in rows 0, 8 and so on to 48, seven in all.
        fasteners.push_back({back, back + kRows * kColumns});
        if (row % kButtonDistance == 0)
            fasteners.push_back({front, front + kRows * kColumns});
    }

    for (auto _ : state)
    {
        Clock clock(state);
        const studio::Figure figure = studio::MakeFigure();
        const auto solver = CreateSolver();
        Collider& body = solver->AddCollider(figure.positions, figure.triangles);
        Cloth& cloth = solver->AddCloth(skirt.positions, skirt.triangles);
        cloth.SetFasteners(fasteners);
        cloth.SetSnaps(body, studio::FindSnaps(skirt, skirt.positions, figure.positions, figure.triangles));
        // The skirt gets one second to settle on the standing figure. Gaps are measured only from
        // the first moving step on.
        clock.Run(*solver, 1);
        float widest = 0;
        for (int step = 1; step <= 240; ++step)
        {
            body.Move(Pose(figure, static_cast<float>(step) * kStep), kStep);
            clock.Run(*solver, kStep);
            const Positions positions = GetPositions(cloth);
            for (const auto& [start, end] : fasteners)
                widest = std::max(widest, 10 * Length(positions[end] - positions[start]));
        }
        state.counters["mm open"] = widest;
    }
}

void Register()
{
    const auto add = [](const char* name, auto run, auto... arguments)
    {
        // The arguments are captured by value, because the benchmarks run long after Register has
        // returned and the meshes passed to it are temporaries. One iteration is enough, as each
        // already simulates seconds.
        benchmark::RegisterBenchmark(name, [=](State& state) { run(state, arguments...); })
            ->Iterations(1)
            ->Unit(benchmark::kSecond);
    };
    add("Hang/panel", Hang, MakePanel(30, 100, 0.5f));
    add("Hang/curtain", Hang, MakePanel(141, 141, 1));
    add("Hang/flared skirt", Hang, MakeSkirt(12, 30, 105, 1.03f));
    add("Hang/flared skirt, finer", Hang, MakeSkirt(12, 30, 105, 0.585f));
    add("Turn/hung by a vertex", Turn, true);
    add("Turn/without weight", Turn, false);
    add("Refine", Refine);
    add("Hit/flat", Hit, 1000.0f, Vector3{0, 0, 1});
    add("Hit/edge-on", Hit, 1000.0f, Vector3{0, 1, 0.02f});
    add("Hit/tilted", Hit, 1000.0f, Vector3{0, 0.7f, 0.7f});
    add("Pile/1", Pile, 1.0f);
    add("Pile/0.5", Pile, 0.5f);
    add("Stand/2", Wear, 2.0f, false);
    add("Stand/1", Wear, 1.0f, false);
    add("Walk/2", Wear, 2.0f, true);
    add("Walk/1", Wear, 1.0f, true);
    add("Close", Close);
}

// Initialising this constant registers the benchmarks before main runs. The comma operator drops
// the void result and yields true.
[[maybe_unused]] const bool isRegistered = (Register(), true);

} // namespace

} // namespace orvan::physics::solver
