#pragma once

#include "numeric/geometry/matrix.hpp"

namespace orvan::numeric::sda
{

/// A rotation. Only a quaternion of unit length is one, and no function here makes it so.
template <typename T>
struct BasicQuaternion
{
    T w, x, y, z;

    friend constexpr bool operator==(const BasicQuaternion&, const BasicQuaternion&) = default;
};

using Quaternion = BasicQuaternion<float>;

/// The rotation that applies the right side first.
template <typename T>
constexpr BasicQuaternion<T> operator*(const BasicQuaternion<T>& left, const BasicQuaternion<T>& right)
{
    const auto& [w1, x1, y1, z1] = left;
    const auto& [w2, x2, y2, z2] = right;
    return {w1 * w2 - x1 * x2 - y1 * y2 - z1 * z2, w1 * x2 + x1 * w2 + y1 * z2 - z1 * y2,
            w1 * y2 - x1 * z2 + y1 * w2 + z1 * x2, w1 * z2 + x1 * y2 - y1 * x2 + z1 * w2};
}

template <typename T>
constexpr Vector<3, T> Rotate(const BasicQuaternion<T>& rotation, const Vector<3, T>& vector)
{
    const Vector<3, T> axis = {rotation.x, rotation.y, rotation.z};
    return vector + Cross(axis, Cross(axis, vector) + vector * rotation.w) * 2;
}

constexpr Matrix<3, 3> RotationMatrix(const Quaternion& rotation)
{
    const auto& [w, x, y, z] = rotation;
    return {{{1 - 2 * (y * y + z * z), 2 * (x * y + w * z), 2 * (x * z - w * y)},
             {2 * (x * y - w * z), 1 - 2 * (x * x + z * z), 2 * (y * z + w * x)},
             {2 * (x * z + w * y), 2 * (y * z - w * x), 1 - 2 * (x * x + y * y)}}};
}

/// The rotation that turns the axes of the world into these, which must be at right angles and of unit
/// length. There is one of floats and one of doubles.
template <typename T>
BasicQuaternion<T> RotationQuaternion(const Vector<3, T>& x, const Vector<3, T>& y, const Vector<3, T>& z);

/// The inverse of RotationMatrix.
inline Quaternion RotationQuaternion(const Matrix<3, 3>& matrix)
{
    return RotationQuaternion(matrix.columns[0], matrix.columns[1], matrix.columns[2]);
}

/// Rotates about the Z axis by the third angle, then about X by the second, then about Y by the first one.
/// Angles are in radians.
Quaternion EulerRotation(const Vector<3, float>& angles);

/// The affine transform that applies `inner` first.
constexpr Matrix<3, 4> Compose(const Matrix<3, 4>& outer, const Matrix<3, 4>& inner)
{
    const auto& [x, y, z] = (Linear(outer) * Linear(inner)).columns;
    return {{x, y, z, TransformPoint(outer, inner.columns[3])}};
}

/// Scales, then rotates, then moves.
struct Srt
{
    Vector<3, float> scaling = {1, 1, 1};
    Quaternion rotation = {1, 0, 0, 0};
    Vector<3, float> translation = {0, 0, 0};

    friend constexpr bool operator==(const Srt&, const Srt&) = default;
};

constexpr Vector<3, float> TransformPoint(const Srt& transform, const Vector<3, float>& point)
{
    return Rotate(transform.rotation, transform.scaling * point) + transform.translation;
}

constexpr Matrix<4, 4> ToMatrix(const Srt& transform)
{
    const auto& [x, y, z] = (RotationMatrix(transform.rotation) * Diagonal(transform.scaling)).columns;
    return {{Extended(x, 0), Extended(y, 0), Extended(z, 0), Extended(transform.translation, 1)}};
}

/// The inverse of ToMatrix for a matrix that neither mirrors nor shears.
Srt SrtFromMatrix(const Matrix<4, 4>& matrix);

/// The transform that applies `inner` first. What the inner one mirrors is no longer mirrored.
Srt Compose(const Srt& outer, const Srt& inner);

} // namespace orvan::numeric::sda

namespace orvan::numeric
{

using sda::Quaternion;
using sda::Srt;

static_assert(sizeof(Quaternion) == 16 && sizeof(Srt) == 40);
static_assert(std::is_trivially_copyable_v<Srt>);

} // namespace orvan::numeric
