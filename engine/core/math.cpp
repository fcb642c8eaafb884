/*
 * Computes transforms, bounds, and where lines meet spheres, boxes and triangles. A transform
 * scales first, then rotates, then translates, and its inverse relies on a rotation of length 1.
 * Bounds pair a box with a sphere around the same origin, and both are kept large enough when
 * bounds are transformed or joined. Vectors and scales too small to divide by give zeros instead
 * of huge numbers.
 */
#include "engine/core/math.hpp"

#include <algorithm>
#include <cmath>

using orvan::numeric::sda::Cross;
using orvan::numeric::sda::Dot;
using orvan::numeric::sda::Length;
using orvan::numeric::sda::Map;

namespace
{

// Compared with scales as they are, but with the squared lengths of vectors, where it means a
// length of 0.0001.
constexpr double kSmallNumber = 1e-8;

constexpr FQuat Conjugate(const FQuat& rotation)
{
    return {rotation.w, -rotation.x, -rotation.y, -rotation.z};
}

FVector Minimum(const FVector& left, const FVector& right)
{
    return Map([](double a, double b) { return std::min(a, b); }, left, right);
}

FVector Maximum(const FVector& left, const FVector& right)
{
    return Map([](double a, double b) { return std::max(a, b); }, left, right);
}

FVector Magnitudes(const FVector& vector)
{
    return Map([](double element) { return std::abs(element); }, vector);
}

double LargestElement(const FVector& vector)
{
    return std::max({vector.x, vector.y, vector.z});
}

/// The inverse of each scale; 0 for one that leaves no extent.
FVector Reciprocal(const FVector& scale)
{
    return Map([](double element) { return std::abs(element) <= kSmallNumber ? 0 : 1 / element; }, scale);
}

} // namespace

FVector GetSafeNormal(const FVector& vector)
{
    const double squaredLength = Dot(vector, vector);
    if (squaredLength == 1)
        return vector;
    if (squaredLength < kSmallNumber)
        return {0, 0, 0};
    return vector * (1 / std::sqrt(squaredLength));
}

// Keeps the direction of z, which needs length 1 before the parts along it are taken from x and y.
// With z (0, 0, 1), x (0, 0, 3) and y (0, 1, 0), nothing is left of x, so the cross product makes
// it (1, 0, 0).
void CreateOrthonormalBasis(FVector& x, FVector& y, FVector& z)
{
    const auto isNearlyZero = [](const FVector& axis) { return Dot(axis, axis) < kSmallNumber; };
    z = GetSafeNormal(z);
    x = x - z * Dot(x, z);
    y = y - z * Dot(y, z);
    if (isNearlyZero(x))
        x = Cross(y, z);
    if (isNearlyZero(y))
        y = Cross(z, x);
    x = GetSafeNormal(x);
    y = GetSafeNormal(y);
}

FQuat ToRotation(const FMatrix& matrix)
{
    constexpr double kTolerance = 1e-4;
    const auto& M = matrix.M;
    const FVector axes[] = {
        {M[0][0], M[0][1], M[0][2]}, {M[1][0], M[1][1], M[1][2]}, {M[2][0], M[2][1], M[2][2]}};
    // A row scaled by 2 has the squared length 4 and fails, as does one with NaN; the answer is
    // then the default rotation.
    const bool isRotation = std::ranges::all_of(axes, [](const FVector& axis)
                                                { return std::abs(Dot(axis, axis) - 1) <= kTolerance; });
    return isRotation ? RotationQuaternion(axes[0], axes[1], axes[2]) : FTransform().rotation;
}

FTransform FTransform::Inverse() const
{
    if (LargestElement(Magnitudes(scale)) <= kSmallNumber)
        return {};
    FTransform inverse = {Conjugate(rotation), {0, 0, 0}, Reciprocal(scale)};
    // Needs the inverse rotation and scale in place. With a scale of 2 and a translation of 4, -4
    // is halved to -2; the point 1, moved to 6, comes back as 3 - 2 = 1.
    inverse.translation = inverse.TransformVector(translation * -1);
    return inverse;
}

// Gives the transform that yields this one when the other is applied after it. At 14 with scale 6,
// relative to 10 with scale 2, that is (14 - 10) / 2 = 2 with scale 3.
FTransform FTransform::GetRelativeTransform(const FTransform& other) const
{
    const FQuat inverseRotation = Conjugate(other.rotation);
    const FVector inverseScale = Reciprocal(other.scale);
    return {inverseRotation * rotation,
            Rotate(inverseRotation, translation - other.translation) * inverseScale, scale * inverseScale};
}

FTransform operator*(const FTransform& outer, const FTransform& inner)
{
    return {outer.rotation * inner.rotation, outer.TransformPosition(inner.translation),
            outer.scale * inner.scale};
}

FBox FBox::Around(std::span<const FVector3f> points)
{
    if (points.empty())
        return {};
    FBox box = {Convert<double>(points.front()), Convert<double>(points.front())};
    for (const FVector3f& point : points)
    {
        box.min = Minimum(box.min, Convert<double>(point));
        box.max = Maximum(box.max, Convert<double>(point));
    }
    return box;
}

FBoxSphereBounds FBoxSphereBounds::TransformBy(const FTransform& transform) const
{
    // Each half edge is transformed alone and the magnitudes are added, which gives the upright
    // box around the turned one: (2, 1, 0) turned by 90 degrees around z becomes (1, 2, 0).
    const auto reach = [&](const FVector& edge) { return Magnitudes(transform.TransformVector(edge)); };
    return {transform.TransformPosition(origin),
            reach({boxExtent.x, 0, 0}) + reach({0, boxExtent.y, 0}) + reach({0, 0, boxExtent.z}),
            sphereRadius * LargestElement(Magnitudes(transform.scale))};
}

FBoxSphereBounds operator+(const FBoxSphereBounds& left, const FBoxSphereBounds& right)
{
    const FVector min = Minimum(left.origin - left.boxExtent, right.origin - right.boxExtent);
    const FVector max = Maximum(left.origin + left.boxExtent, right.origin + right.boxExtent);
    const FVector extent = (max - min) * 0.5;
    const FVector origin = min + extent;
    const auto reach = [&](const FBoxSphereBounds& bounds)
    { return Length(bounds.origin - origin) + bounds.sphereRadius; };
    // The half diagonal of the box and the farthest reach of the two spheres are both large
    // enough, so the smaller one will do.
    return {origin, extent, std::min(Length(extent), std::max(reach(left), reach(right)))};
}

// Takes a direction of length 1 and a line without ends. A line that misses gives the point of the
// sphere closest to it, any other the crossing nearer to the line's origin: with the chord's
// middle at 5 and half its length 4, that is at 1, and for -5 at -1.
FVector FMath::SphereDistToLine(const FVector& center, double radius, const FVector& lineOrigin,
                                const FVector& lineDirection)
{
    const double middle = Dot(center - lineOrigin, lineDirection);
    const FVector nearest = lineOrigin + lineDirection * middle;
    const FVector offset = nearest - center;
    const double squaredHalfChord = radius * radius - Dot(offset, offset);
    if (squaredHalfChord <= 0)
        return center + GetSafeNormal(offset) * radius;
    const double halfChord = std::sqrt(squaredHalfChord);
    return lineOrigin + lineDirection * (middle > 0 ? middle - halfChord : middle + halfChord);
}

bool FMath::LineBoxIntersection(const FBox& box, const FVector& start, const FVector& end)
{
    // The part of the segment within all pairs of faces, from 0 at its start to 1 at its end.
    double entry = 0, exit = 1;
    for (const auto axis : {&FVector::x, &FVector::y, &FVector::z})
    {
        const double toMin = box.min.*axis - start.*axis;
        const double toMax = box.max.*axis - start.*axis;
        const double length = end.*axis - start.*axis;
        if (length == 0)
        {
            if (toMin > 0 || toMax < 0)
                return false;
            continue; // borders are inside
        }
        // Which face comes first depends on the direction. A segment from 0 to 10 is between faces
        // at 2 and 4 from 0.2 to 0.4; faces at 12 and 14 give an entry of 1.2, past the exit at 1.
        entry = std::max(entry, std::min(toMin / length, toMax / length));
        exit = std::min(exit, std::max(toMin / length, toMax / length));
    }
    return entry <= exit;
}

std::optional<FMath::FTriangleHit> FMath::SegmentTriangleIntersection(const FVector& start,
                                                                      const FVector& end, const FVector& a,
                                                                      const FVector& b, const FVector& c)
{
    // Lets no line slip through between two triangles.
    constexpr double kLeastWeight = -1e-9;

    const FVector direction = end - start;
    const FVector ab = b - a;
    const FVector ac = c - a;
    const FVector normal = Cross(ab, ac);
    // It is 0 when the segment runs along the plane or the triangle has no area. Both signs go on,
    // so either side can be hit.
    const double slope = -Dot(direction, normal);
    if (slope == 0)
        return std::nullopt;
    const FVector offset = start - a;
    const double distance = Dot(offset, normal) / slope;
    const FVector moment = Cross(direction, offset) * (1 / slope);
    const double weightB = -Dot(ac, moment);
    const double weightC = Dot(ab, moment);
    // Written so that what is no number is no hit.
    const bool isHit = distance >= 0 && distance <= 1 && weightB >= kLeastWeight && weightC >= kLeastWeight &&
                       weightB + weightC <= 1 - kLeastWeight;
    if (!isHit)
        return std::nullopt;
    return FTriangleHit{start + direction * distance, normal * (1 / Length(normal))};
}
