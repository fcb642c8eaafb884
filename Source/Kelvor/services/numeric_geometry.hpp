#pragma once

#include "engine/core/containers.hpp"
#include "engine/core/math.hpp"
#include "engine/object/object.hpp"
#include "numeric/geometry/bounds.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <array>
#include <span>

/// A mesh as it is drawn, traced and recorded: streams of plain numbers that scripts can read and write. An
/// empty stream is absent. Axes are the editor's.
class UKelvorNumericGeometry : public UObject
{
public:
    static const UClass& StaticClass();

    TArray<float> vertices;         // x, y, z
    TArray<std::int32_t> triangles; // three vertices
    TArray<float> normals;          // x, y, z
    TArray<float> tangents;         // x, y, z and the sign of the bitangent; only with normals
    TArray<float> uv0s;             // u, v
    TArray<float> uv1s;
    TArray<float> uv2s;
    TArray<float> uv3s;
    TArray<float> scalars; // four channels

    /// Of the vertices as they were when somebody last measured them.
    FBoxSphereBounds bounds;
};

namespace orvan::kelvor
{

/// The streams of a geometry as what they hold: an element for each vertex or triangle. Numbers at the end of
/// a stream that make no whole element are left out.
struct GeometryView
{
    explicit GeometryView(const UKelvorNumericGeometry& geometry);

    /// Whether a triangle's vertices exist.
    bool Holds(const numeric::Triangle& triangle) const
    {
        return numeric::geometry::IsInside(triangle, vertices.size());
    }

    std::span<const FVector3f> vertices;
    std::span<const numeric::Triangle> triangles;
    std::span<const FVector3f> normals;
    std::span<const numeric::Vector4> tangents;
    std::array<std::span<const FVector2f>, 4> uvs;
    std::span<const numeric::Vector4> scalars;
};

/// Makes room in a stream for an element for each of `count` vertices.
template <typename Element>
std::span<Element> ResizeStream(TArray<float>& stream, std::size_t count)
{
    stream.resize(count * sizeof(Element) / sizeof(float));
    return {reinterpret_cast<Element*>(stream.data()), count};
}

/// Whether a geometry is live and its streams have as many elements as it has vertices. Triangles may still
/// name vertices that don't exist.
bool IsValidGeometry(const UKelvorNumericGeometry* geometry);

bool AreValidGeometries(std::span<UKelvorNumericGeometry* const> geometries);

/// Measures vertices: a box around them and the smallest sphere about its centre.
FBoxSphereBounds MeasureBounds(std::span<const FVector3f> vertices);

/// Between the texture coordinates of documents and those of the editor; its own inverse.
constexpr FVector2f FlipUv(const FVector2f& uv)
{
    return {uv.x, 1 - uv.y};
}

/// A document's tangent in the editor's axes, with the sign of its bitangent.
numeric::Vector4 MakeTangent(const FVector3f& tangent, const FVector3f& normal, const FVector3f& bitangent);

/// Fills a geometry for each of a mesh's components, or one for a mesh without any: those of the array, in
/// order, and new ones with the given outer behind them. Raises LookupError for indices of what doesn't
/// exist; the geometry that failed is the last one that was filled.
void YieldGeometries(const TagTree& mesh, TArray<UKelvorNumericGeometry*>& geometries, UObject* outer);

/// The mesh document of a valid geometry: its triangles, positions, normals and colours.
TagTree ConstrueGeometry(const UKelvorNumericGeometry& geometry);

/// A colour's or any other channel's byte: the value from 0 to 1 as 0 to 255, its LowByte if it lies
/// outside.
std::uint8_t ToByte(float value);

/// The low 8 bits of a number without its fraction; 0 for what is no number or too large for an integer.
std::uint8_t LowByte(float value);

} // namespace orvan::kelvor
