// A dress without sleeves that is buttoned from the neck to the hem.

#include "samples/studio/cutting.hpp"
#include "samples/studio/outfit.hpp"
#include "samples/studio/smooth_step.hpp"

#include <algorithm>

namespace orvan::studio
{

namespace
{

// Its left half, from the hem over the side, the armhole and the shoulder to the neck.
constexpr Vector2 kHem = {37, 54};
constexpr Vector2 kWaist = {18.8f, 108};
constexpr Vector2 kArmpit = {24.5f, 125};
constexpr Vector2 kShoulderTip = {16, 148};
constexpr Vector2 kNeck = {9.2f, 151};

/// How far the halves of the front reach over the middle.
constexpr float kOverlap = 2.5f;

Path MakeSide()
{
    return Join(Curve(kHem, {31, 78}, {20, 100}, kWaist), Curve(kWaist, {19, 115}, {23.5f, 122}, kArmpit));
}

Path MakeArmhole()
{
    return Curve(kArmpit, {17, 126}, {15, 139}, kShoulderTip);
}

Vector3 Place(const Vector2& point, bool isBack)
{
    const float halfWidth =
        point.y > kWaist.y
            ? std::lerp(kWaist.x, kArmpit.x, SmoothStep((point.y - kWaist.y) / (kArmpit.y - kWaist.y)))
            : std::lerp(kWaist.x, kHem.x, (kWaist.y - point.y) / (kWaist.y - kHem.y));
    return PlaceAroundTorso(point, halfWidth, isBack);
}

/// Edges: hem, side, armhole, shoulder, neckline, middle.
Pattern MakeLeftFront()
{
    const Path hem = Curve({-kOverlap, 51}, {12, 51}, {25, 51.5f}, kHem);
    const Path neckline = Curve(kNeck, {8.5f, 143}, {5, 138}, {-kOverlap, 138});
    return {
        .name = "LeftFront",
        .edges =
            {hem, MakeSide(), MakeArmhole(), {kShoulderTip, kNeck}, neckline, {neckline.back(), hem.front()}},
        .place = [](const Vector2& point) { return Place(point, false); }};
}

/// The same the other way round: middle, neckline, shoulder, armhole, side, hem.
Pattern MakeRightFront()
{
    Pattern pattern = MakeLeftFront();
    pattern.name = "RightFront";
    std::ranges::reverse(pattern.edges);
    std::ranges::transform(pattern.edges, pattern.edges.begin(), Mirror);
    // It lies over the left one.
    pattern.place = [](const Vector2& point) { return Place(point, false) + Vector3{0, 0, 0.6f}; };
    return pattern;
}

/// Edges: hem, left side, armhole and shoulder, neckline, right shoulder, armhole and side.
Pattern MakeBack()
{
    const Path hem = Curve({0, 51}, {12, 51}, {25, 51.5f}, kHem);
    const Path neckline = Curve(kNeck, {7, 148}, {3, 147.4f}, {0, 147.4f});
    const Path shoulder = {kShoulderTip, kNeck};
    return {.name = "Back",
            .edges = {Join(Mirror(hem), hem), MakeSide(), MakeArmhole(), shoulder,
                      Join(neckline, Mirror(neckline)), Mirror(shoulder), Mirror(MakeArmhole()),
                      Mirror(MakeSide())},
            .place = [](const Vector2& point) { return Place(point, true); },
            .isTurned = true};
}

} // namespace

Garment MakeDress(float spacing)
{
    enum
    {
        LeftFront,
        RightFront,
        Back
    };

    Design dress = {
        .name = "Dress",
        .patterns = {MakeLeftFront(), MakeRightFront(), MakeBack()},
        .seams = {{LeftFront, 1, Back, 1}, // sides
                  {RightFront, 4, Back, 7},
                  {LeftFront, 3, Back, 3}, // shoulders
                  {RightFront, 2, Back, 5}},
        .fabric = {.properties = {{"BendingConnection.Stiffness", 0.95f}}, .color = [](const Vector2&) {
                       return Vector3{0.16f, 0.36f, 0.40f};
                   }}};
    for (float height = 136; height > 52; height -= 8)
        dress.buttons.push_back({LeftFront, {0, height}, RightFront, {0, height}});
    return Sew(dress, spacing);
}

} // namespace orvan::studio
