#pragma once

#include "numeric/geometry/transform.hpp"

#include <cstdint>
#include <optional>
#include <span>

using FVector = orvan::numeric::sda::Vector<3, double>;
using FVector2D = orvan::numeric::sda::Vector<2, double>;
using FVector3f = orvan::numeric::Vector3;
using FVector2f = orvan::numeric::Vector2;
using FIntPoint = orvan::numeric::sda::Vector<2, std::int32_t>;
using FQuat = orvan::numeric::sda::BasicQuaternion<double>;

/// The vector at unit length, or zero if it is too short for a direction.
FVector GetSafeNormal(const FVector& vector);

/// Brings three axes to unit length, the first two at right angles to the third one, which keeps its
/// direction. An axis along the third one is replaced by what makes the basis right-handed.
void CreateOrthonormalBasis(FVector& x, FVector& y, FVector& z);

struct FMatrix
{
    double M[4][4]; // row, column
};

/// The rotation of the matrix whose first three rows are the rotated axes; none if one isn't of unit length.
FQuat ToRotation(const FMatrix& matrix);

/// Scales, then rotates, then moves.
struct FTransform
{
    FQuat rotation = {1, 0, 0, 0};
    FVector translation = {0, 0, 0};
    FVector scale = {1, 1, 1};

    FVector TransformPosition(const FVector& position) const
    {
        return TransformVector(position) + translation;
    }

    /// A direction: translation has no part in it.
    FVector TransformVector(const FVector& vector) const { return Rotate(rotation, scale * vector); }

    /// Scales, rotates and moves by the inverse of each, which takes back a transform whose scale is the same
    /// on all axes. An axis without an extent stays without one; without any, the inverse is the identity.
    FTransform Inverse() const;

    /// What leads to this transform from the other one.
    FTransform GetRelativeTransform(const FTransform& other) const;

    /// The transform that applies `inner` first.
    friend FTransform operator*(const FTransform& outer, const FTransform& inner);

    friend bool operator==(const FTransform&, const FTransform&) = default;
};

/// A box along the axes.
struct FBox
{
    FVector min = {0, 0, 0};
    FVector max = {0, 0, 0};

    /// Holds all points.
    static FBox Around(std::span<const FVector3f> points);
};

/// A box and a sphere about the same centre. What they bound lies within both.
struct FBoxSphereBounds
{
    FVector origin = {0, 0, 0};
    FVector boxExtent = {0, 0, 0}; // half of the box
    double sphereRadius = 0;

    FBoxSphereBounds TransformBy(const FTransform& transform) const;

    /// Bounds of both.
    friend FBoxSphereBounds operator+(const FBoxSphereBounds& left, const FBoxSphereBounds& right);

    friend bool operator==(const FBoxSphereBounds&, const FBoxSphereBounds&) = default;
};

namespace FMath
{

/// The sphere's point nearest to a line. Where the line enters and leaves the sphere, the one nearer to the
/// line's origin counts. The direction is of unit length.
FVector SphereDistToLine(const FVector& center, double radius, const FVector& lineOrigin,
                         const FVector& lineDirection);

/// Whether a segment touches a box.
bool LineBoxIntersection(const FBox& box, const FVector& start, const FVector& end);

struct FTriangleHit
{
    FVector point;
    FVector normal; // (b - a) x (c - a) at unit length, whichever side was hit
};

/// Where a segment meets a triangle, its edges included. Triangles without an area are never hit, nor is one
/// that the segment lies in.
std::optional<FTriangleHit> SegmentTriangleIntersection(const FVector& start, const FVector& end,
                                                        const FVector& a, const FVector& b, const FVector& c);

} // namespace FMath
