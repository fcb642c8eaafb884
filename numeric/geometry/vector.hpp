#pragma once

#include <cmath>
#include <compare>
#include <type_traits>

// Small values without padding or storage of their own. Arrays of them are the bytes that documents and mesh
// files hold, so their layouts must never change.

namespace orvan::numeric::sda
{

/// N numbers: a point, a direction, texture coordinates, the corners of a triangle.
template <int N, typename T>
struct Vector;

template <typename T>
struct Vector<2, T>
{
    T x, y;

    friend constexpr auto operator<=>(const Vector&, const Vector&) = default;
};

template <typename T>
struct Vector<3, T>
{
    T x, y, z;

    /// The element at 0, 1 or 2.
    constexpr T& operator[](int place) { return place == 0 ? x : place == 1 ? y : z; }

    constexpr const T& operator[](int place) const { return place == 0 ? x : place == 1 ? y : z; }

    friend constexpr auto operator<=>(const Vector&, const Vector&) = default;
};

template <typename T>
struct Vector<4, T>
{
    T x, y, z, w;

    friend constexpr auto operator<=>(const Vector&, const Vector&) = default;
};

/// The function's results for the first elements of all vectors, for the second ones, and so on.
template <typename Function, int N, typename... T>
constexpr auto Map(Function function, const Vector<N, T>&... vectors)
{
    using Result = Vector<N, decltype(function(vectors.x...))>;
    if constexpr (N == 2)
        return Result{function(vectors.x...), function(vectors.y...)};
    else if constexpr (N == 3)
        return Result{function(vectors.x...), function(vectors.y...), function(vectors.z...)};
    else
        return Result{function(vectors.x...), function(vectors.y...), function(vectors.z...),
                      function(vectors.w...)};
}

/// The vector with elements of another type.
template <typename T, int N, typename Source>
constexpr Vector<N, T> Convert(const Vector<N, Source>& vector)
{
    return Map([](Source element) { return static_cast<T>(element); }, vector);
}

template <int N, typename T>
constexpr Vector<N, T> operator+(const Vector<N, T>& left, const Vector<N, T>& right)
{
    return Map([](T a, T b) { return a + b; }, left, right);
}

template <int N, typename T>
constexpr Vector<N, T> operator-(const Vector<N, T>& left, const Vector<N, T>& right)
{
    return Map([](T a, T b) { return a - b; }, left, right);
}

/// The product of each pair of elements.
template <int N, typename T>
constexpr Vector<N, T> operator*(const Vector<N, T>& left, const Vector<N, T>& right)
{
    return Map([](T a, T b) { return a * b; }, left, right);
}

template <int N, typename T>
constexpr Vector<N, T> operator*(const Vector<N, T>& vector, std::type_identity_t<T> factor)
{
    return Map([factor](T element) { return element * factor; }, vector);
}

template <int N, typename T>
constexpr Vector<N, T> operator/(const Vector<N, T>& vector, std::type_identity_t<T> divisor)
{
    return Map([divisor](T element) { return element / divisor; }, vector);
}

template <int N, typename T>
constexpr Vector<N, T>& operator+=(Vector<N, T>& target, const Vector<N, T>& other)
{
    return target = target + other;
}

template <int N, typename T>
constexpr Vector<N, T>& operator*=(Vector<N, T>& target, const Vector<N, T>& other)
{
    return target = target * other;
}

template <typename T>
constexpr T Dot(const Vector<2, T>& left, const Vector<2, T>& right)
{
    return left.x * right.x + left.y * right.y;
}

template <typename T>
constexpr T Dot(const Vector<3, T>& left, const Vector<3, T>& right)
{
    return left.x * right.x + left.y * right.y + left.z * right.z;
}

template <typename T>
constexpr Vector<3, T> Cross(const Vector<3, T>& left, const Vector<3, T>& right)
{
    return {left.y * right.z - left.z * right.y, left.z * right.x - left.x * right.z,
            left.x * right.y - left.y * right.x};
}

template <int N, typename T>
T Length(const Vector<N, T>& vector)
{
    return std::sqrt(Dot(vector, vector));
}

/// Below it, Normalized finds no direction in a vector.
constexpr float kLeastSquaredLength = 1.1920929e-7f;

/// The vector at unit length, or (1, 0, 0) for a short one. This is how meshes get the normals of their
/// vertices.
inline Vector<3, float> Normalized(const Vector<3, float>& vector)
{
    const float squaredLength = Dot(vector, vector);
    if (squaredLength >= kLeastSquaredLength)
        return vector * (1 / std::sqrt(squaredLength));
    return {1, 0, 0};
}

/// The vector at unit length, however short it is; (1, 0, 0) only for one without a length.
inline Vector<3, float> Direction(const Vector<3, float>& vector)
{
    // The squares of all floats are doubles.
    const Vector<3, double> wide = {vector.x, vector.y, vector.z};
    const double squaredLength = wide.x * wide.x + wide.y * wide.y + wide.z * wide.z;
    if (!(squaredLength > 0))
        return {1, 0, 0};
    const double factor = 1 / std::sqrt(squaredLength);
    return Map([factor](double element) { return static_cast<float>(element * factor); }, wide);
}

/// The first vector's share is the weight, the second one has the rest.
template <int N>
constexpr Vector<N, float> Blend(const Vector<N, float>& first, const Vector<N, float>& second, float weight)
{
    return first * weight + second * (1 - weight);
}

/// The value between those of a triangle's corners that has these weights.
template <int N>
constexpr Vector<N, float> Interpolate(const Vector<3, float>& weights, const Vector<N, float>& first,
                                       const Vector<N, float>& second, const Vector<N, float>& third)
{
    return first * weights.x + second * weights.y + third * weights.z;
}

constexpr Vector<4, float> Extended(const Vector<3, float>& vector, float w)
{
    return {vector.x, vector.y, vector.z, w};
}

constexpr Vector<3, float> Shortened(const Vector<4, float>& vector)
{
    return {vector.x, vector.y, vector.z};
}

} // namespace orvan::numeric::sda

namespace orvan::numeric
{

using Vector2 = sda::Vector<2, float>;
using Vector3 = sda::Vector<3, float>;
using Vector4 = sda::Vector<4, float>;
/// Two vertices.
using Edge = sda::Vector<2, int>;
/// Three vertices a, b and c. Its normal is (b - a) x (c - a).
using Triangle = sda::Vector<3, int>;
/// Four bones of a vertex, or a colour: red, green, blue and alpha.
using Bytes4 = sda::Vector<4, unsigned char>;

static_assert(sizeof(Vector2) == 8 && sizeof(Vector3) == 12 && sizeof(Vector4) == 16);
static_assert(sizeof(Edge) == 8 && sizeof(Triangle) == 12 && sizeof(Bytes4) == 4);

} // namespace orvan::numeric
