#pragma once

#include "numeric/geometry/vector.hpp"

#include <array>

// The shape of a woman of 176 cm, standing at the origin with her face to the front (+z) and her arms a
// little away from her sides. Her left side is at +x.

namespace orvan::studio
{

using numeric::Vector3;

enum Bone
{
    Pelvis,
    Spine,
    Chest,
    Head,
    LeftArm,
    LeftForearm,
    LeftHand,
    LeftThigh,
    LeftShin,
    LeftFoot,
    RightArm,
    RightForearm,
    RightHand,
    RightThigh,
    RightShin,
    RightFoot,
    BonesNum
};

/// Bones of the right side follow those of the left side at this distance.
inline constexpr int kToRight = RightArm - LeftArm;

inline constexpr std::array<int, BonesNum> kParents = {
    -1,        Pelvis,   Spine, Chest,    Chest,        LeftArm, LeftForearm, Pelvis,
    LeftThigh, LeftShin, Chest, RightArm, RightForearm, Pelvis,  RightThigh,  RightShin};

/// Where each bone begins, and turns.
extern const std::array<Vector3, BonesNum> kJoints;

/// The distance from the skin, below 0 inside.
float MeasureBody(const Vector3& point);

/// The bone whose part of the body is nearest.
Bone FindBone(const Vector3& point);

} // namespace orvan::studio
