#include "samples/studio/outfit.hpp"

#include "samples/studio/body_shape.hpp"
#include "samples/studio/cutting.hpp"
#include "samples/studio/smooth_step.hpp"

#include <algorithm>
#include <numbers>

namespace orvan::studio
{

namespace
{

constexpr float kPi = std::numbers::pi_v<float>;

// The left half of the blouse, from the hem over the side, the armhole and the shoulder to the neck.
constexpr Vector2 kHem = {24.5f, 88};
constexpr Vector2 kWaist = {18.8f, 108};
constexpr Vector2 kArmpit = {25.5f, 123.5f};
constexpr Vector2 kShoulderTip = {18.6f, 147};
constexpr Vector2 kNeck = {9.2f, 151};

const Path& GetArmhole()
{
    static const Path armhole = Curve(kArmpit, {18.5f, 124.3f}, {17, 137}, kShoulderTip);
    return armhole;
}

Pattern MakeBodice(bool isBack)
{
    const Path hem = Curve({-kHem.x, kHem.y}, {-12, 86.5f}, {12, 86.5f}, kHem);
    const Path side =
        Join(Curve(kHem, {22.6f, 95}, {19.3f, 101}, kWaist), Curve(kWaist, {19, 114}, {24, 121}, kArmpit));
    const Path shoulder = {kShoulderTip, kNeck};
    const Path neckline = isBack ? Curve(kNeck, {7, 148}, {3, 147.4f}, {0, 147.4f})
                                 : Curve(kNeck, {8.4f, 143.5f}, {5, 140}, {0, 140});
    const auto place = [isBack](const Vector2& point)
    {
        const float halfWidth =
            point.y > kWaist.y
                ? std::lerp(kWaist.x, kArmpit.x, SmoothStep((point.y - kWaist.y) / (kArmpit.y - kWaist.y)))
                : kWaist.x + (kWaist.y - point.y) * 0.285f;
        return PlaceAroundTorso(point, halfWidth, isBack);
    };
    return {.name = isBack ? "Back" : "Front",
            .edges = {hem, side, GetArmhole(), shoulder, Join(neckline, Mirror(neckline)), Mirror(shoulder),
                      Mirror(GetArmhole()), Mirror(side)},
            .place = place,
            .isTurned = isBack};
}

/// The armhole's front half meets the sleeve's right half.
Pattern MakeSleeve(bool isRight)
{
    constexpr float kHalfWidth = 16.5f;
    constexpr float kHalfCuff = 12;
    constexpr float kLength = 41;
    const auto makeCap = [](float height) {
        return Curve({kHalfWidth, 0}, {0.55f * kHalfWidth, 0}, {0.5f * kHalfWidth, height}, {0, height});
    };
    // The cap is as long as the armhole, and a little longer.
    constexpr float kEase = 0.4f;
    float low = 2;
    float high = 30;
    for (int step = 0; step < 20; ++step)
    {
        const float middle = (low + high) / 2;
        (Measure(makeCap(middle)) < Measure(GetArmhole()) + kEase ? low : high) = middle;
    }

    const auto place = [height = low, isRight](const Vector2& point) -> Vector3
    {
        const Vector3& shoulder = kJoints[LeftArm];
        const Vector3& elbow = kJoints[LeftForearm];
        const Vector3& wrist = kJoints[LeftHand];
        const Vector3 along = Normalized(wrist - shoulder);
        const Vector3 up = Normalized(Vector3{0, 1, 0} - along * along.y);
        const Vector3 front = Cross(along, up);
        const float halfWidth =
            point.y > 0 ? kHalfWidth : std::lerp(kHalfWidth, kHalfCuff, -point.y / kLength);
        const float angle = point.x / halfWidth * kPi;
        const float radius = halfWidth / kPi * 1.02f;
        const float way = height - 1.5f - point.y;
        const float toElbow = Length(elbow - shoulder);
        const Vector3 middle = way < toElbow ? shoulder + Normalized(elbow - shoulder) * way
                                             : elbow + Normalized(wrist - elbow) * (way - toElbow);
        const Vector3 position =
            middle + up * (radius * std::cos(angle)) + front * (radius * std::sin(angle));
        return {isRight ? -position.x : position.x, position.y, position.z};
    };
    const Path underside = {{kHalfCuff, -kLength}, {kHalfWidth, 0}};
    const Path cap = makeCap(low);
    return {.name = isRight ? "RightSleeve" : "LeftSleeve",
            .edges = {{{-kHalfCuff, -kLength}, {kHalfCuff, -kLength}},
                      underside,
                      cap,
                      Mirror(cap),
                      Mirror(underside)},
            .place = place,
            .isTurned = !isRight};
}

// The skirt's halves are parts of a ring.
constexpr float kInnerRadius = 26;
constexpr float kOuterRadius = 84;
constexpr float kHalfOpening = 36.5f / kInnerRadius / 2;
constexpr float kSkirtTop = 106;

Path MakeArc(float radius, float from, float to)
{
    constexpr int kSegmentsNum = 60;
    Path arc;
    for (int index = 0; index <= kSegmentsNum; ++index)
    {
        const float angle = std::lerp(from, to, static_cast<float>(index) / kSegmentsNum);
        arc.push_back({radius * std::sin(angle), kSkirtTop + kInnerRadius - radius * std::cos(angle)});
    }
    return arc;
}

/// The angle on an ellipse, from its depth to its width, that has this share of the arc behind it. The half
/// depth is this part of the half width.
float FindAngle(float share, float flatness)
{
    constexpr int kStepsNum = 200;
    float lengths[kStepsNum + 1] = {};
    for (int step = 0; step < kStepsNum; ++step)
    {
        const float angle = (static_cast<float>(step) + 0.5f) / kStepsNum * kPi / 2;
        lengths[step + 1] = lengths[step] + std::hypot(std::cos(angle), flatness * std::sin(angle));
    }
    const auto next = std::ranges::upper_bound(lengths, share * lengths[kStepsNum]) - 1;
    const long step = std::min<long>(next - lengths, kStepsNum - 1);
    const float rest = (share * lengths[kStepsNum] - lengths[step]) / (lengths[step + 1] - lengths[step]);
    return (static_cast<float>(step) + rest) / kStepsNum * kPi / 2;
}

Pattern MakePanel(bool isBack)
{
    // Half of a cone that is true to length, or the cloth would crumple at once.
    const auto place = [isBack](const Vector2& point) -> Vector3
    {
        constexpr float kFlatness = 0.76f;
        constexpr float kSteepness = 0.885f;
        const float below = kSkirtTop + kInnerRadius - point.y;
        const float radius = std::hypot(point.x, below);
        const float share = std::min(std::atan2(std::abs(point.x), below) / kHalfOpening, 1.0f);
        const float halfWidth = radius * kHalfOpening * 2 / (kPi * 0.888f);
        const float angle = FindAngle(share, kFlatness);
        return {std::copysign(halfWidth * std::sin(angle), point.x),
                kSkirtTop - (radius - kInnerRadius) * kSteepness,
                0.2f + (isBack ? -1 : 1) * kFlatness * halfWidth * std::cos(angle)};
    };
    const Path hem = MakeArc(kOuterRadius, -kHalfOpening, kHalfOpening);
    const Path waist = MakeArc(kInnerRadius, kHalfOpening, -kHalfOpening);
    return {.name = isBack ? "Back" : "Front",
            .edges = {hem, {hem.back(), waist.front()}, waist, {waist.back(), hem.front()}},
            .place = place,
            .isTurned = isBack};
}

} // namespace

Garment MakeBlouse(float spacing)
{
    enum
    {
        Front,
        Back,
        LeftSleeve,
        RightSleeve
    };

    const auto paint = [](const Vector2& point)
    {
        const float stripe = point.y / 3.2f - std::floor(point.y / 3.2f);
        return stripe < 0.35f ? Vector3{0.13f, 0.18f, 0.32f} : Vector3{0.93f, 0.92f, 0.88f};
    };
    return Sew({.name = "Blouse",
                .patterns = {MakeBodice(false), MakeBodice(true), MakeSleeve(false), MakeSleeve(true)},
                .seams = {{Front, 1, Back, 1}, // sides
                          {Front, 7, Back, 7},
                          {Front, 3, Back, 3}, // shoulders
                          {Front, 5, Back, 5},
                          {LeftSleeve, 1, LeftSleeve, 4}, // undersides
                          {RightSleeve, 1, RightSleeve, 4},
                          {LeftSleeve, 2, Front, 2}, // armholes
                          {LeftSleeve, 3, Back, 2},
                          {RightSleeve, 2, Front, 6},
                          {RightSleeve, 3, Back, 6}},
                .fabric = {.color = paint}},
               spacing);
}

Garment MakeSkirt(float spacing)
{
    return Sew({.name = "Skirt",
                .patterns = {MakePanel(false), MakePanel(true)},
                .seams = {{0, 1, 1, 1}, {0, 3, 1, 3}},
                .waistbands = {{0, 2, 0.93f}, {1, 2, 0.93f}},
                .fabric = {.color =
                               [](const Vector2&) {
                                   return Vector3{0.62f, 0.16f, 0.17f};
                               }}},
               spacing);
}

} // namespace orvan::studio
