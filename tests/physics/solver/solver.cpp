#include "physics/solver/solver.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/physics/meshes.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <numbers>
#include <vector>

namespace orvan::physics::solver
{

namespace
{

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
constexpr float kInfinity = std::numeric_limits<float>::infinity();

/// The same mesh with vertices of its own for each triangle, as meshes for drawing have them at hard edges.
Mesh Split(const Mesh& mesh)
{
    Mesh split;
    for (const auto& [a, b, c] : mesh.triangles)
    {
        const int first = static_cast<int>(split.positions.size());
        split.triangles.push_back({first, first + 1, first + 2});
        split.positions.insert(split.positions.end(),
                               {mesh.positions[a], mesh.positions[b], mesh.positions[c]});
    }
    return split;
}

std::vector<Vector3> GetPositions(const Shape& shape)
{
    std::vector<Vector3> positions(shape.GetVerticesNum());
    shape.GetPositions(positions);
    return positions;
}

float GetFastest(const Shape& shape)
{
    std::vector<Vector3> velocities(shape.GetVerticesNum());
    shape.GetVelocities(velocities);
    float fastest = 0;
    for (const Vector3& velocity : velocities)
        fastest = std::max(fastest, Length(velocity));
    return fastest;
}

Vector3 GetPosition(const Shape& shape, int vertex)
{
    return GetPositions(shape)[vertex];
}

void Advance(Solver& solver, int stepsNum, float seconds = 0.01f)
{
    for (int step = 0; step < stepsNum; ++step)
        solver.Step(seconds);
}

/// How deep the box around the origin is cut by the threads of a cloth.
float MeasureDepth(const Mesh& mesh, std::span<const Vector3> positions, const Vector3& halfSize)
{
    float deepest = 0;
    for (const auto& [a, b, c] : mesh.triangles)
        for (const Vector3& point : {positions[a], (positions[a] + positions[b]) / 2,
                                     (positions[a] + positions[b] + positions[c]) / 3})
            deepest =
                std::max(deepest, std::min({halfSize.x - std::abs(point.x), halfSize.y - std::abs(point.y),
                                            halfSize.z - std::abs(point.z)}));
    return deepest;
}

TEST(Solver, DrapesClothOverABoxOfTwelveTriangles)
{
    const Vector3 halfSize = {15, 10, 15};
    const Mesh box = Split(MakeBox(halfSize));
    // Far fewer vertices than the box's edges need to be found by chance.
    for (const int side : {16, 40})
    {
        const auto solver = CreateSolver();
        solver->AddCollider(box.positions, box.triangles);
        const Mesh sheet = MakeSheet(side, 44, 12);
        const Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
        Advance(*solver, 40, 0.05f);

        const std::vector<Vector3> positions = GetPositions(cloth);
        EXPECT_LT(MeasureDepth(sheet, positions, halfSize), 0.2f);
        EXPECT_NEAR(positions[positions.size() / 2].y, halfSize.y, 0.5f);
        EXPECT_LT(positions.front().y, halfSize.y / 2); // a corner hangs down
        EXPECT_TRUE(cloth.CastRay({0, 100, 0}, {0, -1, 0}));
        std::vector<float> pressures(positions.size());
        cloth.GetPressures(pressures);
        EXPECT_GT(pressures[positions.size() / 2], 0);
    }
}

/// A table with this many sides, one of whose upper edges is at the origin and faces +x.
Mesh MakeTable(int sides, float radius = 75)
{
    const float angle = 2 * std::numbers::pi_v<float> / float(sides);
    Mesh table = {{{}, {0, -20, 0}}, {}};
    for (int side = 0; side < sides; ++side)
    {
        const float direction = (float(side) - 0.5f) * angle;
        for (const float height : {0, -20})
            table.positions.push_back({radius * std::cos(direction), height, radius * std::sin(direction)});
        const int upper = 2 + 2 * side;
        const int next = 2 + 2 * ((side + 1) % sides);
        for (const Triangle& triangle :
             {Triangle{0, next, upper}, Triangle{1, upper + 1, next + 1}, Triangle{upper, next, upper + 1},
              Triangle{next, next + 1, upper + 1}})
            table.triangles.push_back(triangle);
    }
    for (Vector3& position : table.positions)
        position.x -= radius * std::cos(angle / 2);
    return table;
}

TEST(Solver, LetsClothSlideOffATableWhenMostOfItHangs)
{
    const struct
    {
        int tableSides;
        int sheetSide;
        float turn;
    } cases[] = {{4, 25, 0}, {4, 25, 0.8f}, {4, 50, 0}, {4, 50, 0.8f}, {48, 25, 0.8f}, {48, 50, 0}};

    Parameters parameters;
    parameters.selfCollision = false; // takes most of the time
    for (const auto& [tableSides, sheetSide, turn] : cases)
    {
        const Mesh table = MakeTable(tableSides);
        for (const float hanging : {0.4f, 0.75f})
        {
            Mesh sheet = MakeSheet(sheetSide, 50, 0.5f);
            std::vector<float> places;
            for (Vector3& position : sheet.positions)
            {
                const auto [x, y, z] = position;
                position = {x * std::cos(turn) + z * std::sin(turn), y,
                            z * std::cos(turn) - x * std::sin(turn)};
                places.push_back(position.x);
            }
            std::ranges::sort(places, std::greater());
            const float edge = places[static_cast<std::size_t>(hanging * float(places.size()))];
            for (Vector3& position : sheet.positions)
                position.x -= edge;

            const auto solver = CreateSolver();
            solver->SetParameters(parameters);
            solver->AddCollider(table.positions, table.triangles);
            const Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
            Advance(*solver, 30, 0.05f);
            const float highest = std::ranges::max(GetPositions(cloth), {}, &Vector3::y).y;
            EXPECT_EQ(highest > 0, hanging < 0.5f)
                << tableSides << " sides, " << sheetSide << ", turned by " << turn << ", " << hanging;
        }
    }
}

/// An upright tube of cloth around the origin, 10 cm high.
Mesh MakeBand(float radius)
{
    constexpr int kColumns = 36;
    constexpr int kRows = 6;
    Mesh band;
    for (int vertex = 0; vertex < kColumns * kRows; ++vertex)
    {
        const int row = vertex / kColumns;
        const float angle = 2 * std::numbers::pi_v<float> * float(vertex) / kColumns;
        band.positions.push_back({radius * std::cos(angle), 5 - 2 * float(row), radius * std::sin(angle)});
        const int next = row * kColumns + (vertex + 1) % kColumns;
        if (row + 1 < kRows)
            band.triangles.insert(band.triangles.end(), {{vertex, next, vertex + kColumns},
                                                         {next, next + kColumns, vertex + kColumns}});
    }
    return band;
}

TEST(Solver, TurnsAllLayersOfClothWithTheirBody)
{
    constexpr float kRadius = 10;
    constexpr int kStepsNum = 300;     // for two turns
    for (const float height : {20, 3}) // on the lower one, cloth only touches sharp edges
    {
        Mesh column = MakeTable(48, kRadius);
        const float axis = column.positions[0].x;
        for (Vector3& position : column.positions)
            position = {position.x - axis, position.y < 0 ? -height / 2 : height / 2, position.z};
        const auto solver = CreateSolver();
        Collider& body = solver->AddCollider(column.positions, column.triangles);
        // They are too narrow, and cling to it.
        const Mesh band = MakeBand(kRadius);
        std::vector<const Cloth*> layers;
        for (const float room : {1.0f, 1.3f})
        {
            Cloth& cloth = solver->AddCloth(band.positions, band.triangles);
            cloth.SetPositions(MakeBand(kRadius + room).positions);
            layers.push_back(&cloth);
        }
        Advance(*solver, 50);
        const Vector3 before[] = {GetPosition(*layers[0], 0), GetPosition(*layers[1], 0)};

        for (int step = 1; step <= kStepsNum; ++step)
        {
            const float angle = 4 * std::numbers::pi_v<float> * float(step) / kStepsNum;
            std::vector<Vector3> positions;
            for (const auto& [x, y, z] : column.positions)
                positions.push_back({x * std::cos(angle) + z * std::sin(angle), y,
                                     z * std::cos(angle) - x * std::sin(angle)});
            body.Move(positions, 0.01f);
            Advance(*solver, 1);
        }
        for (const int layer : {0, 1})
            EXPECT_LT(Length(GetPosition(*layers[layer], 0) - before[layer]), 1)
                << height << " cm high, layer " << layer;
    }
}

TEST(Solver, LimitsClothByTheSpeedOfBodies)
{
    constexpr float kLimit = 100;
    const auto solver = CreateSolver();
    Parameters parameters;
    parameters.velocityLimit = kLimit;
    solver->SetParameters(parameters);
    Mesh box = MakeBox({5, 5, 5});
    Collider& body = solver->AddCollider(box.positions, box.triangles);
    body.EnableCollisions(false); // cloth might hang on it all the same
    const Mesh sheet = MakeSheet(4, 8, -100);
    Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);

    for (const auto& [speed, limit] :
         {std::pair(0.0f, kLimit), {900, 900 + kLimit}, {0, kLimit}, {9000, kLimit}}) // the last is a jump
    {
        for (Vector3& position : box.positions)
            position.x += speed * 0.01f;
        body.Move(box.positions, 0.01f);
        for (int vertex = 0; vertex < static_cast<int>(sheet.positions.size()); ++vertex)
            cloth.PushVertex(vertex, {5000, 0, 0});
        Advance(*solver, 1);
        EXPECT_NEAR(solver->GetVelocityLimit(), limit, 1) << speed;
        EXPECT_NEAR(GetFastest(cloth), limit, 5) << speed;
    }
}

TEST(JumpDetector, TellsWhatIsSuddenFromWhatIsFast)
{
    const struct
    {
        const char* name;
        /// In frames one after the other, in m/s, and an x for each jump.
        std::vector<float> speeds;
        std::string_view jumps;
    } cases[] = {{"a dash", {0, 9, -9, 0}, "...."},
                 {"a sprinter's foot", {6, 14, 21, 14, 6}, "....."},
                 {"frames of one step and of two", {12, 17, 34, 17, 34}, "....."},
                 {"a quarter turn of a hand", {0, 20, 0}, ".x."},
                 {"a skip in a walk", {3, 25, 3}, ".x."},
                 {"cloth that is taken along gains no speed", {20, 20, 20}, "xxx"}};

    constexpr float kFrame = 1.0f / 30;
    for (const auto& [name, speeds, jumps] : cases)
    {
        JumpDetector detector;
        std::vector<Vector3> positions(2);
        std::string found;
        for (const float speed : speeds)
        {
            const std::vector<Vector3> former = positions;
            positions.back().z += 100 * speed * kFrame;
            found += detector.Detect(former, positions, kFrame) ? 'x' : '.';
        }
        EXPECT_EQ(found, jumps) << name;
    }
}

TEST(Solver, BringsClothOutOfABodyThatIsPutIntoIt)
{
    const Vector3 halfSize = {20, 10, 20};
    const auto solver = CreateSolver();
    Parameters parameters;
    parameters.gravity = {};
    solver->SetParameters(parameters);
    const Mesh sheet = MakeSheet(20, 20, 6);
    Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
    Advance(*solver, 1);
    const Mesh box = MakeBox(halfSize);
    Collider& body = solver->AddCollider(box.positions, box.triangles);
    Advance(*solver, 50);
    EXPECT_EQ(MeasureDepth(sheet, GetPositions(cloth), halfSize), 0);

    body.EnableCollisions(false);
    cloth.SetPositions(sheet.positions);
    Advance(*solver, 1);
    body.EnableCollisions(true);
    Advance(*solver, 50);
    EXPECT_EQ(MeasureDepth(sheet, GetPositions(cloth), halfSize), 0) << "it has become solid";

    body.Put(std::vector<Vector3>(box.positions.size(), {0, 100, 0}));
    cloth.SetPositions(sheet.positions);
    Advance(*solver, 1);
    body.Put(box.positions);
    Advance(*solver, 50);
    EXPECT_EQ(MeasureDepth(sheet, GetPositions(cloth), halfSize), 0) << "it has come back";
}

TEST(Solver, TakesTheSameTimeInStepsOfAnyLength)
{
    for (const auto& [seconds, count] : {std::pair(0.001f, 400), std::pair(0.033f, 12), std::pair(0.4f, 1)})
    {
        const auto solver = CreateSolver();
        const Mesh sheet = MakeSheet(4, 10, 0);
        const Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
        Advance(*solver, count, seconds);
        // The air slows it down a lot.
        EXPECT_NEAR(GetPosition(cloth, 12).y, -39, 2) << seconds;
    }
}

TEST(Solver, HangsAtItsLengthHoweverFineItIs)
{
    for (const int rows : {20, 80})
    {
        constexpr int kSide = 80;
        Mesh sheet = MakeSheet(kSide, 80, 0);
        // Narrow columns beside wide ones, and some triangles twice.
        for (Vector3& position : sheet.positions)
            position = {position.x * (position.x > 0 ? 0.1f : 1), (position.z - 40) * float(rows) / kSide, 0};
        sheet.triangles.insert(sheet.triangles.end(), sheet.triangles.begin(), sheet.triangles.begin() + 50);
        const auto solver = CreateSolver();
        Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
        std::vector<Material> materials(sheet.positions.size());
        for (std::size_t vertex = 0; vertex < materials.size(); ++vertex)
            materials[vertex].inverseMass = sheet.positions[vertex].y < -0.01f;
        cloth.SetMaterials(materials);
        Advance(*solver, 100);
        const std::vector<Vector3> positions = GetPositions(cloth);
        const float lowest = std::ranges::min_element(positions, {}, &Vector3::y)->y;
        EXPECT_NEAR(lowest, -rows, 0.02f * float(rows));
    }
}

TEST(Solver, LetsAHeapLieWhereItFell)
{
    const auto solver = CreateSolver();
    Parameters parameters;
    parameters.floor.emplace();
    solver->SetParameters(parameters);
    Mesh sheet = MakeSheet(30, 50, 0);
    for (Vector3& position : sheet.positions)
        position = {position.x, position.z + 26,
                    0.3f * std::sin(position.z * 0.3f) + 0.1f * std::sin(position.x)};
    const Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
    const auto getMiddle = [&]
    {
        Vector3 sum = {};
        for (const Vector3& position : GetPositions(cloth))
            sum += position / static_cast<float>(sheet.positions.size());
        return sum;
    };
    Advance(*solver, 100);
    const Vector3 before = getMiddle();
    Advance(*solver, 200);
    EXPECT_LT(Length(getMiddle() - before), 0.2f);
}

TEST(Solver, HangsStillUntilSomethingChanges)
{
    const auto solver = CreateSolver();
    Mesh sheet = MakeSheet(20, 40, 0);
    std::vector<Material> materials;
    for (Vector3& position : sheet.positions)
    {
        materials.push_back({.inverseMass = position.z < 19.9f ? 1.0f : 0.0f});
        position = {position.x, position.z, 0.1f * std::sin(position.x)};
    }
    Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
    cloth.SetMaterials(materials);
    Advance(*solver, 1000);
    EXPECT_LT(GetFastest(cloth), 0.01f);

    const float before = GetPosition(cloth, 0).z;
    Parameters parameters;
    parameters.gravity.z = 20;
    solver->SetParameters(parameters);
    Advance(*solver, 50);
    EXPECT_GT(GetPosition(cloth, 0).z, before + 0.1f);
}

TEST(Solver, WakesClothWhateverChanges)
{
    const Mesh box = MakeBox({5, 5, 5});
    const Mesh sheet = MakeSheet(10, 14, 5.5f);
    using Change = std::function<void(Solver&, Collider&, Cloth&)>;
    const std::pair<const char*, Change> changes[] = {
        {"a body is gone", [](Solver&, Collider& body, Cloth&) { body.EnableCollisions(false); }},
        {"a body moves",
         [&](Solver&, Collider& body, Cloth&)
         {
             std::vector<Vector3> positions = box.positions;
             for (Vector3& position : positions)
                 position.y += 0.3f;
             body.Move(positions, 0.1f);
         }},
        {"wind",
         [](Solver& solver, Collider&, Cloth&)
         {
             Parameters parameters;
             parameters.wind = {300, 300, 0};
             solver.SetParameters(parameters);
         }},
        {"cloth ignores bodies", [](Solver&, Collider&, Cloth& cloth) { cloth.EnableCollisions(false); }},
        {"a place",
         [](Solver&, Collider&, Cloth& cloth) {
             cloth.MoveVertex(0, {0, 1, 0});
         }},
        {"a push",
         [](Solver&, Collider&, Cloth& cloth) {
             cloth.PushVertex(0, {0, 300, 0});
         }},
        {"a hand",
         [](Solver&, Collider&, Cloth& cloth)
         {
             cloth.Grip(0, {});
             cloth.MoveGrip({0, 20, 0});
         }},
        {"thickness", [&](Solver&, Collider&, Cloth& cloth)
         { cloth.SetMaterials(std::vector(sheet.positions.size(), Material{.thickness = 1})); }},
        {"lengths", [&](Solver&, Collider&, Cloth& cloth)
         { cloth.SetEdgeLengths(std::vector<float>(3 * sheet.triangles.size(), 1)); }},
        {"a fastener",
         [](Solver&, Collider&, Cloth& cloth) {
             cloth.SetFasteners(std::vector<Edge>{{0, 10}});
         }},
        {"a snap",
         [](Solver&, Collider& body, Cloth& cloth) {
             cloth.SetSnaps(body, std::vector<Snap>{{0, 0, {1, 0, 0}, 1, 0.5f, 100}});
         }},
        {"a pleat",
         [](Solver&, Collider&, Cloth& cloth) {
             cloth.SetPleats(std::vector<Pleat>{{1, 11, 0, 12, 1}});
         }},
    };
    for (const auto& [name, change] : changes)
    {
        SCOPED_TRACE(name);
        const auto solver = CreateSolver();
        Collider& body = solver->AddCollider(box.positions, box.triangles);
        Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
        Advance(*solver, 700);
        const std::vector<Vector3> before = GetPositions(cloth);
        Advance(*solver, 10);
        ASSERT_EQ(GetPositions(cloth), before);
        change(*solver, body, cloth);
        Advance(*solver, 30);
        const std::vector<Vector3> after = GetPositions(cloth);
        float farthest = 0;
        for (std::size_t vertex = 0; vertex < before.size(); ++vertex)
            farthest = std::max(farthest, Length(after[vertex] - before[vertex]));
        EXPECT_GT(farthest, 0.01f);
    }
}

TEST(Solver, TakesAlongWhatHangsOnABodyThatDoesNotPush)
{
    const auto solver = CreateSolver();
    Mesh box = MakeBox({5, 5, 5});
    const Mesh sheet = MakeSheet(4, 8, 0);
    Collider& body = solver->AddCollider(box.positions, box.triangles);
    body.EnableCollisions(false);
    Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
    cloth.SetSnaps(body, std::vector<Snap>{{0, 0, {1, 0, 0}, 1, 0.5f, 100}});
    Advance(*solver, 1000);
    const Vector3 before = GetPosition(cloth, 0);
    Advance(*solver, 10);
    ASSERT_EQ(GetPosition(cloth, 0), before);

    for (Vector3& position : box.positions)
        position.y += 2;
    body.Move(box.positions, 0.1f);
    Advance(*solver, 30);
    EXPECT_NEAR(GetPosition(cloth, 0).y, before.y + 2, 0.2f);
}

TEST(Solver, KeepsClothsInTheirOrder)
{
    const auto solver = CreateSolver();
    Parameters parameters;
    parameters.floor = Floor{};
    solver->SetParameters(parameters);
    const Mesh sheet = MakeSheet(15, 15, 1);
    Cloth& lower = solver->AddCloth(sheet.positions, sheet.triangles);
    Mesh turned = MakeSheet(14, 14, 0.7f); // a little on the wrong side
    Cloth& upper = solver->AddCloth(turned.positions, turned.triangles);
    const auto measure = [&] { return GetPosition(upper, 112).y - GetPosition(lower, 119).y; };
    Advance(*solver, 100);
    EXPECT_NEAR(measure(), 0.25f, 0.1f);
    lower.PutOver(upper);
    Advance(*solver, 200);
    EXPECT_NEAR(measure(), -0.25f, 0.1f);

    parameters.floor->normal = {};
    solver->SetParameters(parameters);
    Advance(*solver, 50);
    EXPECT_LT(GetPosition(upper, 112).y, -10) << "there is no floor any more";
}

TEST(Solver, FoldsPleats)
{
    const auto solver = CreateSolver();
    Parameters parameters;
    parameters.gravity = {};
    solver->SetParameters(parameters);
    constexpr int kSide = 8;
    const Mesh sheet = MakeSheet(kSide, 8, 0);
    Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
    // The line in the middle, from either end.
    for (const float angle : {2.0f, -2.0f})
    {
        std::vector<Pleat> pleats;
        for (int x = 0; x < kSide; ++x)
        {
            const int start = kSide / 2 * (kSide + 1) + x;
            pleats.push_back({start, start + 1, start + kSide + 1, start + 1 - kSide - 1, angle});
            if (x % 2)
                std::swap(pleats.back().start, pleats.back().end);
        }
        cloth.SetPleats(pleats);
        Advance(*solver, 200);

        const std::vector<Vector3> positions = GetPositions(cloth);
        const auto at = [&](int z) { return positions[z * (kSide + 1) + kSide / 2]; };
        const Vector3 first = Normalized(at(kSide) - at(kSide / 2));
        const Vector3 second = Normalized(at(0) - at(kSide / 2));
        EXPECT_NEAR(std::acos(Dot(first, second)), 2, 0.1f);
        EXPECT_EQ((first + second).y > 0, angle > 0); // the front looks up
    }
}

TEST(Solver, HoldsWhatIsPinnedGrippedAndFastened)
{
    const auto solver = CreateSolver();
    constexpr int kSide = 20;
    const Mesh sheet = MakeSheet(kSide, 40, 0);
    Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
    std::vector<Material> materials(sheet.positions.size());
    for (int x = 0; x <= kSide; ++x)
        materials[x].inverseMass = 0;
    cloth.SetMaterials(materials);
    Advance(*solver, 300);
    const int corner = kSide * (kSide + 1);
    const Vector3 rest = GetPosition(cloth, corner);
    EXPECT_EQ(GetPosition(cloth, 0), sheet.positions[0]);
    EXPECT_NEAR(rest.y, -40, 2);
    std::vector<float> tensions(sheet.positions.size());
    cloth.GetTensions(tensions);
    EXPECT_GT(tensions[kSide + 2], 1);

    cloth.Grip(corner, {});
    const Vector3 target = rest + Vector3{0, 15, 20};
    cloth.MoveGrip(target);
    Advance(*solver, 100);
    EXPECT_LT(Length(GetPosition(cloth, corner) - target), 1);
    cloth.ReleaseGrip();
    Advance(*solver, 300);
    EXPECT_LT(Length(GetPosition(cloth, corner) - rest), 2);

    const Edge lowerCorners[] = {{corner, corner + kSide}, {corner, -1}};
    cloth.SetFasteners(lowerCorners);
    Advance(*solver, 200);
    EXPECT_LT(Length(GetPosition(cloth, corner) - GetPosition(cloth, corner + kSide)), 2.5f);
}

TEST(Solver, RefusesWhatWouldSpoilTheCloth)
{
    const auto solver = CreateSolver();
    const Mesh box = MakeBox({5, 5, 5});
    Collider& body = solver->AddCollider(box.positions, box.triangles);
    const Mesh sheet = MakeSheet(4, 8, 8);
    Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
    const std::size_t count = sheet.positions.size();
    const std::vector<Vector3> broken(count, {0, kNan, 0});
    const std::vector<Vector3> tooFew(count - 1);

    Parameters heavy;
    heavy.gravity.y = -kInfinity;

    const std::function<void()> attempts[] = {
        [&] { solver->AddCloth(broken, sheet.triangles); },
        [&] { solver->AddCollider(broken, sheet.triangles); },
        [&] { cloth.SetPositions(broken); },
        [&] { cloth.SetPositions(tooFew); },
        [&] {
            cloth.MoveVertex(0, {kInfinity, 0, 0});
        },
        [&] {
            cloth.PushVertex(0, {1e30f, 0, 0});
        },
        [&] { cloth.SetMaterials(std::vector(count, Material{.thickness = kNan})); },
        [&] { cloth.SetEdgeLengths(std::vector(3 * sheet.triangles.size(), -1.0f)); },
        [&] {
            cloth.SetPleats(std::vector{Pleat{0, 1, 2, 3, kNan}});
        },
        [&] {
            cloth.SetSnaps(body, std::vector{Snap{0, 0, {1, 0, 0}, kNan, 1, 1}});
        },
        [&] {
            cloth.MoveGrip({0, 0, kNan});
        },
        [&] {
            body.Move(std::vector(box.positions.size(), Vector3{kNan, 0, 0}), 0.01f);
        },
        [&] { body.Move(box.positions, kNan); },
        [&] { solver->SetParameters(heavy); },
        [&] { solver->Step(0); },
        [&] { solver->Step(1e-40f); },
        [&] { solver->Step(1.5f); },
        [&] { solver->Step(kNan); },
    };
    for (const auto& attempt : attempts)
        EXPECT_THROW(attempt(), rt::diag::ArgumentError) << &attempt - attempts;
    EXPECT_THROW(cloth.PushVertex(static_cast<int>(count), {}), rt::diag::LookupError);
    EXPECT_EQ(GetPositions(cloth), sheet.positions);
    Advance(*solver, 10);
    EXPECT_TRUE(std::isfinite(GetPosition(cloth, 0).y));
}

TEST(Solver, LeavesOutWhatIsNotThere)
{
    const auto solver = CreateSolver();
    Mesh sheet = MakeSheet(4, 8, 8);
    const std::size_t trianglesNum = sheet.triangles.size();
    const Triangle strange[] = {{0, 1, 1'000'000}, {-1, 0, 1}, {2, 2, 3}, {3, 3, 3}};
    sheet.triangles.insert(sheet.triangles.end(), std::begin(strange), std::end(strange));
    sheet.positions.push_back({1, 2, 3}); // belongs to no triangle
    solver->AddCollider(sheet.positions, strange);
    solver->AddCollider({}, {});
    solver->AddCloth({}, {});
    Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
    std::vector<float> lengths(3 * sheet.triangles.size(), kNan);
    std::fill_n(lengths.begin(), 3 * trianglesNum, 2.0f);
    EXPECT_THROW(cloth.SetEdgeLengths(lengths), rt::diag::ArgumentError);
    Advance(*solver, 10);
    EXPECT_EQ(GetPositions(cloth).back(), sheet.positions.back());
    EXPECT_LT(GetPosition(cloth, 0).y, 8);

    // The vertex beside it is the only one near another cloth.
    const Mesh other = MakeSheet(4, 2, 2.9f);
    solver->AddCloth(other.positions, other.triangles);
    Advance(*solver, 1);
}

TEST(Solver, BearsABodyThatShrinksToALine)
{
    // As animations hide limbs, at once or slowly.
    for (const float seconds : {0.0f, 0.05f})
    {
        const auto solver = CreateSolver();
        Collider& body = solver->AddCollider(std::vector<Vector3>{{-5, 0, 0}, {5, 0, 0}, {0, 0, -20}},
                                             std::vector<Triangle>{{0, 1, 2}});
        const Mesh sheet = MakeSheet(8, 8, 0.5f);
        const Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
        Advance(*solver, 2);
        body.Move(std::vector<Vector3>{{}, {}, {0, 0, -20}}, seconds);
        Advance(*solver, 10);
        for (const Vector3& position : GetPositions(cloth))
            ASSERT_LT(Length(position), 30) << seconds;
    }
}

} // namespace

} // namespace orvan::physics::solver
