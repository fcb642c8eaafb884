/*
 * Describes a human body by a function that tells roughly how far a point is from its surface,
 * negative inside. Height is y, the front is at positive z, and the left side at positive x.
 * MeasureParts measures torso, head and limbs separately, with x mirrored so that one side serves
 * for both. MeasureBody blends these distances into one surface, while FindBone compares them to
 * tell which bone a point belongs to.
 */
#include "samples/studio/body_shape.hpp"

#include <algorithm>
#include <functional>
#include <span>

namespace orvan::studio
{

namespace
{

/// A value at a height, or at a part of a limb.
struct Key
{
    // Has to increase strictly from key to key, since Follow divides by the differences.
    float place;
    float value;
};

/// A smooth curve through the keys.
float Follow(std::span<const Key> keys, float place)
{
    if (place <= keys.front().place)
        return keys.front().value;
    if (place >= keys.back().place)
        return keys.back().value;
    std::size_t index = 0;
    // Ends before the last key, because places from there on have been answered above.
    while (place > keys[index + 1].place)
        ++index;
    // The slope between a key's neighbours, used on both of its sides so that the curve has no
    // kink. For the keys (0, 0), (1, 1), (2, 4), the slopes at the first two are 1 and 2, and the
    // curve at 0.5 is 0.5 + 0.25 * (0.5 - 1) = 0.375.
    const auto slopeAt = [&](std::size_t key)
    {
        const Key& before = keys[key == 0 ? 0 : key - 1];
        const Key& after = keys[std::min(key + 1, keys.size() - 1)];
        return (after.value - before.value) / (after.place - before.place);
    };
    const float width = keys[index + 1].place - keys[index].place;
    const float t = (place - keys[index].place) / width;
    const float rest = 1 - t;
    return keys[index].value * rest * rest * (1 + 2 * t) + keys[index + 1].value * t * t * (3 - 2 * t) +
           width * t * rest * (slopeAt(index) * rest - slopeAt(index + 1) * t);
}

/// The nearer of two surfaces, rounded where they meet.
float Join(float first, float second, float rounding)
{
    // Distances that differ by the rounding or more give the plain minimum. Equal ones get the
    // most, a quarter of the rounding: 2 and 2 with a rounding of 4 give 1. The rounding has to be
    // positive.
    const float nearness = std::max(rounding - std::abs(first - second), 0.0f) / rounding;
    return std::min(first, second) - nearness * nearness * rounding / 4;
}

/// What is inside both, rounded likewise.
float Cut(float first, float second, float rounding)
{
    return -Join(-first, -second, rounding);
}

float MeasureEllipsoid(const Vector3& point, const Vector3& radii)
{
    const Vector3 scaled = Map(std::divides(), point, radii);
    const float length = Length(scaled);
    // Exact on the axes, an estimate elsewhere: with a radius of 2, a point at 4 has the scaled
    // length 2, and 2 * (2 - 1) / 1 = 2. The centre would be 0 / 0, so it gets a fixed negative
    // value.
    return length < 1e-6f ? -1 : length * (length - 1) / Length(Map(std::divides(), scaled, radii));
}

float MeasureLimb(const Vector3& point, const Vector3& start, const Vector3& end, std::span<const Key> radii)
{
    const Vector3 bone = end - start;
    // Clamping makes both ends round. The share also selects the radius, so the keys of a limb go
    // from 0 at its start to 1 at its end.
    const float share = std::clamp(Dot(point - start, bone) / Dot(bone, bone), 0.0f, 1.0f);
    return Length(point - start - bone * share) - Follow(radii, share);
}

// These joints shape the limbs and also stand in kJoints, so surface and skeleton move together.
// Only kFingers is no joint: it gives the hand its direction.
constexpr Vector3 kShoulder = {15.6f, 139, -1.2f};
constexpr Vector3 kElbow = {29.264f, 113.989f, -1.77f};
constexpr Vector3 kWrist = {39.458f, 91.162f, 1.23f};
constexpr Vector3 kFingers = {42.72f, 83.857f, 2.43f};
constexpr Vector3 kHip = {9.6f, 90, 0};
constexpr Vector3 kKnee = {9.8f, 49, 1};
constexpr Vector3 kAnkle = {9.8f, 8.5f, -1.5f};

// Needs an x that isn't negative, as std::pow gives NaN for a negative base with this exponent.
float MeasureTorso(const Vector3& point)
{
    constexpr Key kHalfWidths[] = {{76, 11},     {82, 15.5f},    {90, 17.3f}, {99, 15.6f},  {108, 12.8f},
                                   {117, 13.8f}, {126, 15.6f},   {134, 16},   {140, 15.4f}, {143.5f, 13.2f},
                                   {147, 9.2f},  {150.5f, 6.3f}, {154, 5.4f}, {158, 5.4f}};
    constexpr Key kHalfDepths[] = {{76, 7},     {82, 10.2f}, {90, 11},     {99, 10.2f}, {108, 8.9f},
                                   {117, 9.8f}, {126, 11},   {134, 10.2f}, {140, 8.2f}, {144, 6.6f},
                                   {148, 5.9f}, {152, 5.6f}, {158, 5.4f}};
    constexpr Key kMiddles[] = {{76, -0.5f},  {90, -1.2f},  {99, -0.3f},  {108, 0.4f}, {126, 0.6f},
                                {134, -0.2f}, {144, -1.6f}, {152, -0.6f}, {158, 0.6f}};
    constexpr float kExponent = 2.25f; // a little fuller than ellipses
    const float halfWidth = Follow(kHalfWidths, point.y);
    const float halfDepth = Follow(kHalfDepths, point.y);
    const float x = point.x / halfWidth;
    const float z = (point.z - Follow(kMiddles, point.y)) / halfDepth;
    const float length = std::pow(std::pow(x, kExponent) + std::pow(std::abs(z), kExponent), 1 / kExponent);
    const float slope = std::hypot(x / halfWidth, z / halfDepth);
    // At height 134 the half width is 16; a point at x = 20 in the middle plane of the depth has
    // the length 1.25, and 1.25 * 0.25 / (1.25 / 16) = 4.
    float distance = length < 1e-3f ? -halfDepth : length * (length - 1) / std::max(slope, 1e-6f);
    // Near the axis the estimate would approach the half width, though front and back are nearer,
    // hence the limit.
    distance = Cut(std::max(distance, -halfDepth), 77 - point.y, 7);
    distance = Cut(distance, point.y - 157, 2);
    // As x is mirrored, this ellipsoid in front and the next one behind each stand for a pair.
    distance = Join(distance, MeasureEllipsoid(point - Vector3{7.2f, 126.5f, 7}, {6.6f, 6.4f, 5.2f}), 4.5f);
    return Join(distance, MeasureEllipsoid(point - Vector3{7.6f, 88, -6.2f}, {8.2f, 9, 6.2f}), 5);
}

float MeasureHead(const Vector3& point)
{
    return Join(MeasureEllipsoid(point - Vector3{0, 165.2f, 1.6f}, {7.6f, 11.2f, 9.3f}),
                MeasureEllipsoid(point - Vector3{0, 158.6f, 4.2f}, {5.4f, 6, 5.6f}), 5);
}

float MeasureHand(const Vector3& point)
{
    const Vector3 along = Normalized(kFingers - kWrist);
    const Vector3 across = Normalized(Cross(along, {0, 0, 1}));
    // The centre is 8.2 beyond the wrist and the half length 9.8, so the hand reaches 1.6 back
    // into the forearm. It is thinnest sideways.
    const Vector3 way = point - (kWrist + along * 8.2f);
    return MeasureEllipsoid({Dot(way, along), Dot(way, Cross(across, along)), Dot(way, across)},
                            {9.8f, 4, 1.9f});
}

float MeasureShin(const Vector3& point)
{
    constexpr Key kRadii[] = {{0, 5.2f},     {0.12f, 5.2f}, {0.32f, 5.8f},
                              {0.65f, 4.3f}, {0.9f, 3.4f},  {1, 3.5f}};
    // Adding to z moves the surface backwards, by 1.1 at height 36 and by about 0.4 at heights 25
    // and 47.
    const float fromCalf = (point.y - 36) / 11;
    return MeasureLimb(point + Vector3{0, 0, 1.1f * std::exp(-fromCalf * fromCalf)}, kKnee, kAnkle, kRadii);
}

float MeasureFoot(const Vector3& point)
{
    constexpr Key kRadii[] = {{0, 3.7f}, {0.45f, 3.9f}, {0.75f, 4}, {1, 3}};
    // The toes' end, with radius 3 at height 1.6, would reach down to -1.4; the cut at height 0
    // makes the sole flat.
    return Cut(MeasureLimb(point, {9.8f, 3.6f, -3.8f}, {11.6f, 1.6f, 13.5f}, kRadii), -point.y, 1.6f);
}

/// The parts of the left side, to which the right one is equal.
struct Parts
{
    float torso, head, arm, forearm, hand, thigh, shin, foot;
};

Parts MeasureParts(const Vector3& point)
{
    // Arm and forearm have the same radius at the elbow, as thigh and shin have at the knee.
    // Change them together, or a step appears.
    constexpr Key kArmRadii[] = {{0, 5.1f}, {0.18f, 5.15f}, {0.5f, 4.6f}, {0.8f, 4}, {1, 3.75f}};
    constexpr Key kForearmRadii[] = {{0, 3.75f}, {0.22f, 4.05f}, {0.6f, 3.4f}, {1, 2.5f}};
    constexpr Key kThighRadii[] = {{0, 8.2f}, {0.15f, 8.55f}, {0.4f, 8}, {0.75f, 6.1f}, {1, 5.2f}};
    const Vector3 left = {std::abs(point.x), point.y, point.z};
    return {.torso = MeasureTorso(left),
            .head = MeasureHead(point),
            .arm = MeasureLimb(left, kShoulder, kElbow, kArmRadii),
            .forearm = MeasureLimb(left, kElbow, kWrist, kForearmRadii),
            .hand = MeasureHand(left),
            .thigh = MeasureLimb(left, kHip, kKnee, kThighRadii),
            .shin = MeasureShin(left),
            .foot = MeasureFoot(left)};
}

constexpr Vector3 Mirror(const Vector3& point)
{
    return {-point.x, point.y, point.z};
}

} // namespace

// Four joints in the middle plane, then the left limbs, then the right ones in the same order.
const std::array<Vector3, BonesNum> kJoints = {{{0, 95, 0},
                                                {0, 104, 0},
                                                {0, 118, 0},
                                                {0, 150, -0.5f},
                                                kShoulder,
                                                kElbow,
                                                kWrist,
                                                kHip,
                                                kKnee,
                                                kAnkle,
                                                Mirror(kShoulder),
                                                Mirror(kElbow),
                                                Mirror(kWrist),
                                                Mirror(kHip),
                                                Mirror(kKnee),
                                                Mirror(kAnkle)}};

float MeasureBody(const Vector3& point)
{
    // More rounding at elbows and knees would make them thicker.
    const auto [torso, head, arm, forearm, hand, thigh, shin, foot] = MeasureParts(point);
    // Where both distances are equal, Join adds a quarter of the rounding: 0.15 here, but 0.75
    // with a rounding of 3.
    const float wholeArm = Join(Join(arm, forearm, 0.6f), hand, 3);
    const float wholeLeg = Join(Join(thigh, shin, 0.6f), foot, 4);
    return Join(Join(Join(torso, head, 3.5f), wholeArm, 5), wholeLeg, 3);
}

Bone FindBone(const Vector3& point)
{
    const auto [torso, head, arm, forearm, hand, thigh, shin, foot] = MeasureParts(point);
    // Pelvis stands for the whole torso here; the height decides below which bone it really is.
    const std::pair<float, Bone> parts[] = {{torso, Pelvis},        {head, Head},     {arm, LeftArm},
                                            {forearm, LeftForearm}, {hand, LeftHand}, {thigh, LeftThigh},
                                            {shin, LeftShin},       {foot, LeftFoot}};
    const Bone nearest = std::ranges::min_element(parts)->second;
    if (nearest == Pelvis)
        return point.y < 100 ? Pelvis : point.y < 117 ? Spine : point.y < 149 ? Chest : Head;
    if (nearest == Head)
        return Head;
    // The shin's lower end surrounds the ankle, at height 8.5, and has to turn with the foot.
    const Bone left = nearest == LeftShin && point.y < 9 ? LeftFoot : nearest;
    return point.x < 0 ? static_cast<Bone>(left + kToRight) : left;
}

} // namespace orvan::studio
