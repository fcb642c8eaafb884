/*
 * Turns axes, angles and matrices into quaternions and Srt values, and chains two of these.
 * RotationQuaternion needs axes of unit length, so SrtFromMatrix measures the columns of its
 * matrix and divides the lengths out before it calls it.
 */
#include "numeric/geometry/transform.hpp"

namespace orvan::numeric::sda
{

namespace
{

Vector<3, float> ColumnLengths(const Matrix<3, 3>& matrix)
{
    return {Length(matrix.columns[0]), Length(matrix.columns[1]), Length(matrix.columns[2])};
}

} // namespace

template <typename T>
BasicQuaternion<T> RotationQuaternion(const Vector<3, T>& x, const Vector<3, T>& y, const Vector<3, T>& z)
{
    // Divide by the largest of the four components, which is never small.
    const T trace = x.x + y.y + z.z;
    if (trace > 0)
    {
        const T factor = T(0.5) / std::sqrt(trace + 1);
        return {T(0.25) / factor, (y.z - z.y) * factor, (z.x - x.z) * factor, (x.y - y.x) * factor};
    }
    if (x.x > y.y && x.x > z.z)
    {
        const T root = std::sqrt(x.x + 1 - y.y - z.z);
        const T factor = T(0.5) / root;
        return {(y.z - z.y) * factor, T(0.5) * root, (y.x + x.y) * factor, (z.x + x.z) * factor};
    }
    if (y.y > z.z)
    {
        const T root = std::sqrt(y.y + 1 - x.x - z.z);
        const T factor = T(0.5) / root;
        return {(z.x - x.z) * factor, (y.x + x.y) * factor, T(0.5) * root, (z.y + y.z) * factor};
    }
    const T root = std::sqrt(z.z + 1 - x.x - y.y);
    const T factor = T(0.5) / root;
    return {(x.y - y.x) * factor, (z.x + x.z) * factor, (z.y + y.z) * factor, T(0.5) * root};
}

// The template's body is only in this file, so other types would not link.
template BasicQuaternion<float> RotationQuaternion(const Vector<3, float>&, const Vector<3, float>&,
                                                   const Vector<3, float>&);
template BasicQuaternion<double> RotationQuaternion(const Vector<3, double>&, const Vector<3, double>&,
                                                    const Vector<3, double>&);

// This is the product of the turns about Y, X and Z, written out. Each turn holds the sine and
// cosine of half its angle.
Quaternion EulerRotation(const Vector<3, float>& angles)
{
    const Vector<3, float> halves = angles * 0.5f;
    const auto [s0, s1, s2] = Map([](float angle) { return std::sin(angle); }, halves);
    const auto [c0, c1, c2] = Map([](float angle) { return std::cos(angle); }, halves);
    return {c0 * c1 * c2 + s0 * s1 * s2, c0 * s1 * c2 + s0 * c1 * s2, s0 * c1 * c2 - c0 * s1 * s2,
            c0 * c1 * s2 - s0 * s1 * c2};
}

Srt SrtFromMatrix(const Matrix<4, 4>& matrix)
{
    const auto& [x, y, z, translation] = Affine(matrix).columns;
    const Vector<3, float> scaling = ColumnLengths({x, y, z});
    // Each column must have a length, since it is divided by it.
    const Matrix<3, 3> rotation = {x * (1 / scaling.x), y * (1 / scaling.y), z * (1 / scaling.z)};
    return {scaling, RotationQuaternion(rotation), translation};
}

Srt Compose(const Srt& outer, const Srt& inner)
{
    // Lengths have no sign: an inner scaling of (-2, 1, 1) counts as (2, 1, 1).
    const Matrix<3, 3> innerMap = RotationMatrix(inner.rotation) * Diagonal(inner.scaling);
    return {outer.scaling * ColumnLengths(innerMap), outer.rotation * inner.rotation,
            TransformPoint(outer, inner.translation)};
}

} // namespace orvan::numeric::sda
