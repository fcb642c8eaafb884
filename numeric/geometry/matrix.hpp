#pragma once

#include "numeric/geometry/vector.hpp"

namespace orvan::numeric::sda
{

/// Floats in R rows and C columns, stored column by column. A product applies its right side first.
///
/// Three rows and four columns are an affine transform: the images of the three axes and a translation.
template <int R, int C>
struct Matrix
{
    Vector<R, float> columns[C];

    friend constexpr bool operator==(const Matrix&, const Matrix&) = default;
};

template <int R, int C>
constexpr Vector<R, float> operator*(const Matrix<R, C>& matrix, const Vector<C, float>& vector)
{
    const auto& columns = matrix.columns;
    Vector<R, float> sum = columns[0] * vector.x + columns[1] * vector.y;
    if constexpr (C > 2)
        sum += columns[2] * vector.z;
    if constexpr (C > 3)
        sum += columns[3] * vector.w;
    return sum;
}

template <int R, int K, int C>
constexpr Matrix<R, C> operator*(const Matrix<R, K>& left, const Matrix<K, C>& right)
{
    Matrix<R, C> product;
    for (int column = 0; column < C; ++column)
        product.columns[column] = left * right.columns[column];
    return product;
}

/// A position under an affine transform.
constexpr Vector<3, float> TransformPoint(const Matrix<3, 4>& transform, const Vector<3, float>& point)
{
    return transform * Extended(point, 1);
}

/// The upper three rows: the affine part of a homogeneous transform.
constexpr Matrix<3, 4> Affine(const Matrix<4, 4>& matrix)
{
    const auto& [x, y, z, translation] = matrix.columns;
    return {Shortened(x), Shortened(y), Shortened(z), Shortened(translation)};
}

/// An affine transform without its translation.
constexpr Matrix<3, 3> Linear(const Matrix<3, 4>& matrix)
{
    return {matrix.columns[0], matrix.columns[1], matrix.columns[2]};
}

constexpr Matrix<3, 3> Transpose(const Matrix<3, 3>& matrix)
{
    const auto& [x, y, z] = matrix.columns;
    return {{{x.x, y.x, z.x}, {x.y, y.y, z.y}, {x.z, y.z, z.z}}};
}

constexpr Matrix<3, 3> Diagonal(const Vector<3, float>& vector)
{
    return {{{vector.x, 0, 0}, {0, vector.y, 0}, {0, 0, vector.z}}};
}

constexpr float Determinant(const Matrix<3, 3>& matrix)
{
    return Dot(matrix.columns[0], Cross(matrix.columns[1], matrix.columns[2]));
}

/// The elements are not finite when the matrix has no inverse.
constexpr Matrix<3, 3> Inverse(const Matrix<3, 3>& matrix)
{
    const auto& [x, y, z] = matrix.columns;
    const float factor = 1 / Determinant(matrix);
    return Transpose({Cross(y, z) * factor, Cross(z, x) * factor, Cross(x, y) * factor});
}

/// What turns normals when a linear map turns positions; their lengths change. A map that flattens space
/// leaves no normals: its matrix is zero.
inline Matrix<3, 3> NormalMatrix(const Matrix<3, 3>& linear)
{
    const Matrix<3, 3> transposed = Transpose(linear);
    return std::isnormal(Determinant(transposed)) ? Inverse(transposed) : Matrix<3, 3>{};
}

} // namespace orvan::numeric::sda

namespace orvan::numeric
{

using Matrix23 = sda::Matrix<2, 3>;
using Matrix33 = sda::Matrix<3, 3>;
using Matrix34 = sda::Matrix<3, 4>;
using Matrix44 = sda::Matrix<4, 4>;

static_assert(sizeof(Matrix23) == 24 && sizeof(Matrix33) == 36);
static_assert(sizeof(Matrix34) == 48 && sizeof(Matrix44) == 64);

} // namespace orvan::numeric
