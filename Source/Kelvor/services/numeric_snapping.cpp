/*
 * Ties a point to the nearest triangle of some cloth and finds its place again once the cloth has
 * moved. Snap walks through the components of the given frames and keeps the best triangle so far;
 * what it writes names the frame by digest, the component by tag or position, the triangle by
 * number, and holds weights, height and a rotation. Resnap looks for the frame with that digest
 * and runs the same geometry backwards. Both measure the surface's rotation in the same way, so
 * the rotation that Resnap returns is relative to the one at the time of snapping.
 */
#include "Source/Kelvor/services/numeric.hpp"
#include "engine/object/declare.hpp"
#include "numeric/geometry/projection.hpp"
#include "numeric/geometry/schema.hpp"

#include <cmath>
#include <limits>
#include <string>

using orvan::TagTree;
using orvan::kelvor::Try;
using orvan::numeric::Triangle;
using orvan::numeric::Vector3;
namespace geo = orvan::numeric::geometry;

namespace
{

/// What a snapping calls a component: its tag or, when others have the same one or none has any, its position
/// as a query.
FString NameComponent(const TagTree& components, std::size_t position)
{
    const auto& tag = components.at(position).tag;
    // The fourth component, if its tag isn't unique, is called "*[3]"; FindComponent recognises
    // the first two characters.
    return components.FindUnique(tag) ? ToFString(tag) : ToFString("*[" + std::to_string(position) + "]");
}

// Undoes NameComponent: a name that starts with "*[" is run as a query, anything else is looked up
// as a tag.
const TagTree& FindComponent(const TagTree& components, std::string_view name)
{
    return Resolve(components, name.starts_with("*[") ? orvan::Query(name) : orvan::Tag(name));
}

/// A component's mesh, whose corners are checked when they are used.
struct Surface
{
    // Keeps references into the component's tree and copies nothing, so the document must outlive
    // the surface.
    explicit Surface(const TagTree& component)
        : mesh(Resolve(component, geo::kUnwelded)),
          triangles(Fetch(mesh, geo::kTriangles)),
          positions(Fetch(mesh, geo::kPositions))
    {
    }

    // Must stay the first member: the other two are fetched from it during construction, and
    // members are initialised in the order of their declaration.
    const TagTree& mesh;
    const orvan::Array<Triangle, geo::TrianglesTag>& triangles;
    const orvan::Array<Vector3, geo::PositionsTag>& positions;
};

/// Where a point is over the triangle next to it.
struct Nearest
{
    // Stays -1 when no triangle beats the limit, which Snap takes as nothing found.
    int triangle = -1;
    geo::Projection projection = {};
    float squaredDistance = std::numeric_limits<float>::infinity();
};

/// Whether a point is found again by its place over a triangle. It is lost over one without an area, and over
/// one whose area is no more than what rounding has left.
bool IsFoundAgain(const Vector3& point, const Vector3& a, const Vector3& b, const Vector3& c,
                  const geo::Projection& projection)
{
    // Relative to the size of things: with an edge of 10 and a point 5 away from a, an error of up
    // to 0.15 passes. An error that is NaN compares false, so its triangle is refused as well.
    constexpr float kTolerance = 0.01f;
    const Vector3 error = geo::UnprojectFromTriangle(projection, a, b, c) - point;
    return Length(error) <= kTolerance * (Length(b - a) + Length(point - a));
}

// Over the triangle, the distance is the height above its plane. Beside it, the height alone would
// be too small, so the nearest of the three edges counts.
float MeasureSquaredDistance(const Vector3& point, const Vector3& a, const Vector3& b, const Vector3& c,
                             const geo::Projection& projection)
{
    if (geo::AreInside(projection.weights))
        return projection.height * projection.height;
    const auto measure = [&](const Vector3& start, const Vector3& end)
    {
        const Vector3 way = geo::NearestOnSegment(start, end, point) - point;
        return Dot(way, way);
    };
    return std::min({measure(c, a), measure(b, c), measure(a, b)});
}

/// Finds what is nearer than the limit, if anything.
Nearest FindNearest(const Surface& surface, const Vector3& point, float squaredLimit)
{
    // Starting from the caller's limit rather than infinity means that a triangle has to beat what
    // earlier components and frames have offered.
    Nearest nearest = {.squaredDistance = squaredLimit};
    for (std::size_t index = 0; index < surface.triangles.size(); ++index)
    {
        const Triangle& triangle = surface.triangles[index];
        // Checked access: a triangle that names a missing vertex raises here instead of reading
        // beyond the positions.
        const Vector3& a = surface.positions.at(triangle.x);
        const Vector3& b = surface.positions.at(triangle.y);
        const Vector3& c = surface.positions.at(triangle.z);
        const geo::Projection projection = geo::ProjectOntoTriangle(point, a, b, c);
        const float squaredDistance = MeasureSquaredDistance(point, a, b, c, projection);
        // Strictly less, so the first of several equally near triangles stays. The check by
        // unprojecting comes second and runs just for triangles that would win.
        if (squaredDistance < nearest.squaredDistance && IsFoundAgain(point, a, b, c, projection))
            nearest = {static_cast<int>(index), projection, squaredDistance};
    }
    return nearest;
}

/// How the surface lies at a point of a triangle: along its texture and its normal.
FQuat MeasureRotation(const TagTree& mesh, const Triangle& triangle, const Vector3& weights)
{
    // Blends the three corners' vectors by the weights; triangles index normals, tangents and
    // bitangents just as they index positions.
    const auto interpolate = [&](const auto& path)
    {
        const auto& vectors = Fetch(mesh, path);
        return Convert<double>(
            Interpolate(weights, vectors.at(triangle.x), vectors.at(triangle.y), vectors.at(triangle.z)));
    };
    FVector normal = interpolate(geo::kNormals);
    FVector tangent = interpolate(geo::kTangents);
    FVector bitangent = interpolate(geo::kBitangents);
    CreateOrthonormalBasis(tangent, bitangent, normal);
    // Only a right-handed basis is a rotation, and many textures make left-handed ones.
    if (Dot(Cross(tangent, bitangent), normal) < 0)
        bitangent = bitangent * -1;
    const auto [w, x, y, z] = ToRotation({{{tangent.x, tangent.y, tangent.z},
                                           {bitangent.x, bitangent.y, bitangent.z},
                                           {normal.x, normal.y, normal.z}}});
    // Sheared cloth has tangents that aren't at right angles.
    const double factor = 1 / std::sqrt(w * w + x * x + y * y + z * z);
    // Unit length matters to Snap, which negates x, y and z to invert the rotation; that is the
    // inverse of a unit quaternion alone.
    return {w * factor, x * factor, y * factor, z * factor};
}

} // namespace

const UScriptStruct& FKelvorSnapping::StaticStruct()
{
    using declare::Field;
    using Self = FKelvorSnapping;
    const FMetadata category = {{"Category", "Kelvor|Numeric"}};
    // Built on the first call and shared by later ones.
    static const UScriptStruct type({"/Script/Kelvor", "services/numeric_240419"}, "KelvorSnapping",
                                    {Field("Frame", &Self::Frame, CPF_BlueprintVisible, category),
                                     Field("Component", &Self::Component, CPF_BlueprintVisible, category),
                                     Field("Primitive", &Self::Primitive, CPF_BlueprintVisible, category),
                                     Field("Barycentric", &Self::Barycentric, CPF_BlueprintVisible, category),
                                     Field("Height", &Self::Height, CPF_BlueprintVisible, category),
                                     Field("Rotation", &Self::Rotation, CPF_BlueprintVisible, category)});
    return type;
}

// Searches every triangle of the given frames. If none is found, the snapping keeps what it held
// before.
void UKelvorNumericService::Snap(EKelvorResult& result, FKelvorSnapping& snapping, const FVector& position,
                                 const TArray<UKelvorDocumentReference*>& frames) const
{
    Try(result, this,
        [&]
        {
            const Vector3 point = geo::SwapAxes(Convert<float>(position));
            // Carried across components and frames, so that the nearest triangle of them all wins
            // and not the nearest of the last one.
            float squaredLimit = std::numeric_limits<float>::infinity();
            for (const UKelvorDocumentReference* const reference : frames)
            {
                const TagTree& frame = UKelvorDocumentReference::Dereference(reference);
                const TagTree& components = Resolve(frame, geo::kComponents);
                for (std::size_t ordinal = 0; ordinal < components.Size(); ++ordinal)
                {
                    const Surface surface(components.at(ordinal).tree);
                    const auto [index, projection, squaredDistance] =
                        FindNearest(surface, point, squaredLimit);
                    if (index < 0)
                        continue;
                    const auto& [weights, height] = projection;
                    const auto [w, x, y, z] =
                        MeasureRotation(surface.mesh, surface.triangles[index], weights);
                    // Written as a whole after the rotation has been measured, so a failure there
                    // leaves the former best in place. The weights change axes like a vector, and
                    // Resnap swaps them back.
                    snapping = {.Frame = ToFString(Text(Resolve(frame, geo::kDigest))),
                                .Component = NameComponent(components, ordinal),
                                .Primitive = index,
                                .Barycentric = Convert<double>(geo::SwapAxes(weights)),
                                .Height = height,
                                .Rotation = {w, -x, -y, -z}};
                    squaredLimit = squaredDistance;
                }
            }
        });
}

// Position and rotation stay untouched if no frame has the digest; the result is then failed,
// although nothing was raised.
void UKelvorNumericService::Resnap(EKelvorResult& result, FVector& position, FQuat& rotation,
                                   const FKelvorSnapping& snapping,
                                   const TArray<UKelvorDocumentReference*>& frames) const
{
    const bool isFound = Try(
        this,
        [&]
        {
            const orvan::const_string digest = ToConstString(snapping.Frame);
            for (const UKelvorDocumentReference* const reference : frames)
            {
                const TagTree& frame = UKelvorDocumentReference::Dereference(reference);
                // The first frame with the digest decides; later ones aren't looked at.
                if (Text(Resolve(frame, geo::kDigest)) != digest)
                    continue;
                const Surface surface(
                    FindComponent(Resolve(frame, geo::kComponents), ToConstString(snapping.Component)));
                // The number comes from the caller and may not suit this mesh; a wrong one raises,
                // and the call ends as failed.
                const Triangle& triangle = surface.triangles.at(snapping.Primitive);
                const Vector3 weights = geo::SwapAxes(Convert<float>(snapping.Barycentric));
                const Vector3 point = geo::UnprojectFromTriangle(
                    {weights, snapping.Height}, surface.positions.at(triangle.x),
                    surface.positions.at(triangle.y), surface.positions.at(triangle.z));
                // The stored rotation is the inverse of the surface's at snapping time. On a
                // surface that hasn't turned since, the product is the identity; otherwise it is
                // the turn in between.
                rotation = MeasureRotation(surface.mesh, triangle, weights) * snapping.Rotation;
                position = Convert<double>(geo::SwapAxes(point));
                return true;
            }
            return false;
        },
        false);
    result = isFound ? EKelvorResult::then : EKelvorResult::failed;
}
