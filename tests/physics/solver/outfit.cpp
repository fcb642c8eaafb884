#include "physics/solver/body_surface.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"
#include "samples/studio/cutting.hpp"
#include "samples/studio/fitting.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace orvan::physics::solver
{

namespace
{

using studio::Fitting;
using studio::Garment;

constexpr float kSpacing = 2; // with some 5,000 vertices
constexpr float kStep = 0.01f;

std::vector<Vector3> GetPositions(const Shape& shape)
{
    std::vector<Vector3> positions(shape.GetVerticesNum());
    shape.GetPositions(positions);
    return positions;
}

std::vector<std::vector<Vector3>> WalkOn(int threadsNum)
{
    const tbb::global_control control(tbb::global_control::max_allowed_parallelism, threadsNum);
    Fitting fitting(kSpacing);
    for (int step = 0; step < 40; ++step)
        fitting.Walk(kStep);
    std::vector<std::vector<Vector3>> positions;
    for (const Cloth* const cloth : fitting.GetCloths())
        positions.push_back(GetPositions(*cloth));
    return positions;
}

TEST(Outfit, IsTheSameOnAnyNumberOfThreads)
{
    EXPECT_EQ(WalkOn(1), WalkOn(8));
}

/// Checks that no vertex is inside the body and that no edge is torn.
void CheckFit(const Fitting& fitting)
{
    constexpr float kDeepest = 0.5f;
    constexpr float kLongest = 2;
    BodySurface body(GetPositions(fitting.GetBody()), fitting.GetFigure().triangles);
    for (std::size_t index = 0; index < fitting.GetCloths().size(); ++index)
    {
        const Garment& garment = fitting.GetGarments()[index];
        const std::vector<Vector3> positions = GetPositions(*fitting.GetCloths()[index]);
        float deepest = 0;
        int insideNum = 0;
        for (const Vector3& position : positions)
            if (const auto touch = body.Find(0, ToLanes(position), 10))
            {
                deepest = std::min(deepest, touch->height);
                insideNum += touch->height < 0;
            }
        EXPECT_GT(deepest, -kDeepest);
        EXPECT_LE(insideNum, 2); // under the arms, where there is no room for it

        float longest = 0;
        for (std::size_t triangle = 0; triangle < garment.triangles.size(); ++triangle)
        {
            const auto& [a, b, c] = garment.triangles[triangle];
            const float* const lengths = &garment.edgeLengths[3 * triangle];
            longest = std::max({longest, Length(positions[b] - positions[a]) / lengths[0],
                                Length(positions[c] - positions[b]) / lengths[1],
                                Length(positions[a] - positions[c]) / lengths[2]});
        }
        EXPECT_LT(longest, kLongest);
    }
}

TEST(Outfit, StaysOnAFigureThatWalksAndStartsOver)
{
    Fitting fitting(kSpacing);
    for (int step = 1; step <= 180; ++step)
    {
        fitting.Walk(kStep);
        SCOPED_TRACE(step);
        if (step % 20 == 0)
            CheckFit(fitting);
    }
    // The figure is back where it began, 170 cm behind, with its other leg in front.
    for (int step = 0; step < 20; ++step)
    {
        fitting.GetBody().Move(Pose(fitting.GetFigure(), static_cast<float>(step) * kStep), kStep);
        fitting.GetSolver().Step(kStep);
    }
    CheckFit(fitting);

    const std::vector<Vector3> skirt = GetPositions(*fitting.GetCloths().back());
    for (const int vertex : fitting.GetGarments().back().held)
        EXPECT_NEAR(skirt[vertex].y, 106, 3);
}

TEST(Outfit, StaysOnAFigureThatIsPutElsewhere)
{
    Fitting fitting(kSpacing);
    for (int step = 0; step < 80; ++step)
        fitting.Walk(kStep);
    float side = 1; // it turns back and forth
    for (const float moment : {0.3f, 1.1f, 0.4f, 2.0f, 1.4f, 0.8f})
    {
        side = -side;
        std::vector<Vector3> positions = Pose(fitting.GetFigure(), moment);
        for (Vector3& position : positions)
            position = {side * position.x + 300 * side, position.y, side * position.z};
        fitting.GetBody().Move(positions, 0);
        for (int step = 0; step < 20; ++step)
            fitting.GetSolver().Step(kStep);
        SCOPED_TRACE(moment);
        CheckFit(fitting);
    }
}

/// Two pieces that lie on the shoulders and arms, with more cloth than there is room for beside the body.
Garment MakePoncho(float spacing)
{
    constexpr float kTop = 151;
    constexpr float kHalf = 58;
    constexpr float kHem = 89;
    const auto makeHalf = [](bool isBack)
    {
        const float depth = isBack ? 4 : 11;
        const studio::Path neckline =
            studio::Curve({9, kTop}, {8, kTop - depth / 2}, {4, kTop - depth}, {0, kTop - depth});
        const auto place = [isBack](const numeric::Vector2& point)
        {
            constexpr float kShoulder = 19;
            const float out = std::abs(point.x);
            const float down = kTop - point.y;
            const float onArm = std::max(0.0f, out - kShoulder);
            const float bend = std::min(down / 14, 1.0f) * std::numbers::pi_v<float> / 2;
            return Vector3{std::copysign(std::min(out, kShoulder) + 0.55f * onArm + 0.05f * down, point.x),
                           152.5f - 0.2f * std::min(out, kShoulder) - 0.835f * onArm -
                               9 * (1 - std::cos(bend)) - std::max(0.0f, down - 14),
                           (isBack ? -15 : 15) * std::sin(bend)};
        };
        return studio::Pattern{.name = isBack ? "Back" : "Front",
                               .edges = {{{-kHalf, kHem}, {kHalf, kHem}},
                                         {{kHalf, kHem}, {kHalf, kTop}},
                                         {{kHalf, kTop}, {9, kTop}},
                                         studio::Join(neckline, studio::Mirror(neckline)),
                                         {{-9, kTop}, {-kHalf, kTop}},
                                         {{-kHalf, kTop}, {-kHalf, kHem}}},
                               .place = place,
                               .isTurned = isBack};
    };
    return studio::Sew({.name = "Poncho",
                        .patterns = {makeHalf(false), makeHalf(true)},
                        .seams = {{0, 2, 1, 2}, {0, 4, 1, 4}},
                        .fabric = {.color =
                                       [](const numeric::Vector2&) {
                                           return Vector3{1, 1, 1};
                                       }}},
                       spacing);
}

TEST(Outfit, ComesToRestUntilItsWearerWalks)
{
    Fitting fitting(kSpacing, studio::Wear<MakePoncho>);
    const auto stand = [&](int steps)
    {
        for (int step = 0; step < steps; ++step)
            fitting.GetSolver().Step(kStep);
        return GetPositions(*fitting.GetCloths()[0]);
    };
    const auto measureFarthest = [](std::span<const Vector3> before, std::span<const Vector3> after)
    {
        float farthest = 0;
        for (std::size_t vertex = 0; vertex < before.size(); ++vertex)
            farthest = std::max(farthest, Length(after[vertex] - before[vertex]));
        return farthest;
    };
    const std::vector<Vector3> before = stand(1000);
    EXPECT_LT(measureFarthest(before, stand(100)), 0.1f);

    for (int step = 0; step < 30; ++step)
        fitting.Walk(kStep);
    EXPECT_GT(measureFarthest(before, stand(0)), 5);
    CheckFit(fitting);
}

TEST(Outfit, StaysButtoned)
{
    constexpr float kWidestGap = 0.5f;
    Fitting fitting(kSpacing, studio::Wear<studio::MakeDress>);
    const Garment& dress = fitting.GetGarments()[0];
    for (int step = 1; step <= 180; ++step)
    {
        fitting.Walk(kStep);
        const std::vector<Vector3> positions = GetPositions(*fitting.GetCloths()[0]);
        const auto find = [&](const studio::Place& place)
        { return positions[dress.pieces[place.piece].vertices[place.point]]; };
        for (const auto& [button, hole] : dress.buttons)
            ASSERT_LT(Length(find(button) - find(hole)), kWidestGap) << step;
    }
    CheckFit(fitting);
}

TEST(Outfit, SaysWhatIsWrongWithADesign)
{
    const studio::Pattern front = {
        .name = "Front",
        .edges = {{{0, 0}, {9, 0}}, {{9, 0}, {9, 9}}, {{9, 9}, {0, 9}}, {{0, 9}, {0, 0}}},
        .place = [](const numeric::Vector2& point) {
            return Vector3{point.x, point.y, 0};
        }};
    studio::Design bag = {
        .name = "Bag",
        .patterns = {front, front},
        .seams = {{0, 1, 1, 1}},
        .buttons = {{0, {4, 4}, 1, {4, 4}}},
        .fabric = {.properties = {{"Thickness", 0.2f}}, .color = [](const numeric::Vector2&) {
                       return Vector3{1, 1, 1};
                   }}};
    bag.patterns[1].name = "Back";
    studio::Sew(bag, 1);

    using studio::Design;

    const struct
    {
        void (*spoil)(Design& design);
        const char* reason;
    } kCases[] = {
        {[](Design& design) { design.name = "Big bag"; }, "not \"Big bag\""},
        {[](Design& design) { design.patterns.clear(); }, "Bag: it has no patterns"},
        {[](Design& design) { design.patterns[1].place = {}; }, "Bag: Back has no place"},
        {[](Design& design) { design.patterns[1].edges.clear(); }, "Bag: Back has no edges"},
        {[](Design& design) { design.patterns[1].edges[2].clear(); }, "Bag: edge 2 of Back has no length"},
        {[](Design& design) {
             design.patterns[1].edges[2] = {{9, 9}, {9, 9}};
         },
         "Bag: edge 2 of Back has no length"},
        {[](Design& design) {
             design.patterns[1].edges[0].front() = {0, 1};
         },
         "Bag: edge 0 of Back doesn't begin where edge 3 ends"},
        {[](Design& design)
         {
             std::ranges::reverse(design.patterns[1].edges);
             std::ranges::for_each(design.patterns[1].edges, std::ranges::reverse);
         },
         "Bag: the edges of Back go round it clockwise"},
        {[](Design& design) { // a figure eight
             design.patterns[1].edges = {
                 {{0, 0}, {8, 8}}, {{8, 8}, {0, 8}}, {{0, 8}, {8, 0}}, {{8, 0}, {0, 0}}};
         },
         "Bag: the outline of Back crosses or touches itself at 4, 4"},
        {[](Design& design) { // out and back again
             design.patterns[1].edges[1] = {{9, 0}, {14, 0}, {9, 0}, {9, 9}};
         },
         "Bag: the outline of Back crosses or touches itself at 9, 0"},
        {[](Design& design)
         {
             for (studio::Path& edge : design.patterns[1].edges)
                 for (numeric::Vector2& point : edge)
                     point = point * 100;
         },
         "Bag: Back is 900 by 900 cm"},
        {[](Design& design) {
             design.seams.push_back({0, 3, 1, 4});
         },
         "Bag: seam 1 names edge 4 of Back, which has 4"},
        {[](Design& design) {
             design.seams.push_back({0, 3, 1, 1});
         },
         "Bag: seam 1 names edge 1 of Back, which is in seam 0 already"},
        {[](Design& design) {
             design.waistbands = {{0, -1, 1}};
         },
         "Bag: waistband 0 names edge -1 of Front, which has 4"},
        {[](Design& design) { design.buttons[0].holePattern = 2; }, "Bag: button 0 names pattern 2 of 2"},
        {[](Design& design) { design.buttons[0].hole.y = 10; },
         "Bag: button 0 is outside of Back, at 4.0, 10.0"},
        {[](Design& design) { design.fabric.properties[0].first = "Thicknes"; }, "Thicknes"},
        {[](Design& design) { design.fabric.color = {}; }, "Bag: its fabric has no color"},
    };

    const auto expectReason = [](const auto& action, const std::string& reason)
    {
        try
        {
            action();
            ADD_FAILURE() << reason;
        }
        catch (const rt::diag::ArgumentError&)
        {
            EXPECT_THAT(rt::diag::SummarizeException(), testing::HasSubstr(reason));
        }
    };
    for (const auto& [spoil, reason] : kCases)
    {
        Design design = bag;
        spoil(design);
        expectReason([&] { studio::Sew(design, 1); }, reason);
    }
    expectReason([] { studio::Wear<studio::MakeSkirt, studio::MakeSkirt>(3); }, "Skirt");
}

} // namespace

} // namespace orvan::physics::solver
