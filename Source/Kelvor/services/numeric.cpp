/*
 * Moves meshes between files, documents and render geometries, and answers questions about them,
 * such as where a segment hits or how far they extend. Work on files and documents runs inside
 * Try, which is given the service and either a result or a fallback value, and new documents are
 * made with the service's tarsk. LineTrace and Bounds are static instead, work on the geometries
 * alone and report through their return value. These two share the bounds stored in a geometry:
 * LineTrace uses them to pass geometries over and Bounds can renew them, so whoever changes
 * vertices has to recalculate before tracing.
 */
#include "Source/Kelvor/services/numeric.hpp"

#include "Source/Kelvor/services/geometry_cache_composer.hpp"
#include "engine/object/declare.hpp"
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/serialization/mesh_file.hpp"
#include "numeric/geometry/topology.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"
#include "runtime/model/data/serializer.hpp"

#include <algorithm>
#include <numeric>

using orvan::TagTree;
using orvan::kelvor::AreValidGeometries;
using orvan::kelvor::GeometryView;
using orvan::kelvor::IsValidGeometry;
using orvan::kelvor::MakeDocument;
using orvan::kelvor::Try;
using orvan::kelvor::TrySetup;
using orvan::rt::bits::fs::CoercePath;
namespace geo = orvan::numeric::geometry;

namespace
{

// Shared by the enumeration and the service class below, so that both are declared under the same
// package and header.
const FHeader kHeader = {"/Script/Kelvor", "services/numeric_240419"};

// Adds one because MeshFormat starts one higher: obj, 0, becomes 1 and unknown, 3, becomes 4. The
// cast checks nothing, so both enumerations have to keep the same order.
geo::MeshFormat ToMeshFormat(EKelvorMeshFormat format)
{
    return static_cast<geo::MeshFormat>(static_cast<int>(format) + 1);
}

/// A geometry that a segment may meet, with the distance at which it may begin.
struct Candidate
{
    // Measured from the segment's start to a point on the bounding sphere. It serves for sorting
    // and is never NaN, which SortByDistance sees to.
    float distance;
    const UKelvorNumericGeometry* geometry;
};

// Orders the geometries by their bounding spheres, without looking at a triangle. The order saves
// work and doesn't decide the nearest distance: an early hit close to the start shortens the
// segment, so that later boxes fail the cheap test. The pointers are followed at once and must not
// be null, which LineTrace ensures through AreValidGeometries.
std::vector<Candidate> SortByDistance(const TArray<UKelvorNumericGeometry*>& geometries, const FVector& start,
                                      const FVector& direction)
{
    std::vector<Candidate> candidates;
    for (const UKelvorNumericGeometry* const geometry : geometries)
    {
        const FBoxSphereBounds& bounds = geometry->bounds;
        const FVector nearest =
            FMath::SphereDistToLine(bounds.origin, static_cast<float>(bounds.sphereRadius), start, direction);
        const auto distance = static_cast<float>(Length(nearest - start));
        // NaN is unequal to itself, which is how it is found here. Left in, it would break the
        // strict weak ordering that sort requires.
        candidates.push_back({distance == distance ? distance : 0, geometry}); // what is no number goes first
    }
    std::ranges::sort(candidates, {}, &Candidate::distance);
    return candidates;
}

/// A plane that a line lies in. The line meets no triangle beside the plane, and most triangles are.
class LinePlane
{
public:
    // Takes the cross product with the axis along which the direction is shortest, because an axis
    // nearly parallel to it would give a normal close to zero. For the direction (0, 0, 1) that is
    // the x axis, and the normal becomes (0, 1, 0). A zero direction gives a zero normal and thus
    // zero heights, so IsBeside then rejects nothing.
    LinePlane(const FVector& start, const FVector& direction)
    {
        const auto [x, y, z] = Map([](double element) { return std::abs(element); }, direction);
        const FVector other = x <= y && x <= z ? FVector{1, 0, 0}
                              : y <= z         ? FVector{0, 1, 0}
                                               : FVector{0, 0, 1};
        normal_ = Cross(direction, other);
        offset_ = Dot(normal_, start);
    }

    /// Never for a triangle that touches the plane, nor for one so near that it may be a matter of rounding.
    bool IsBeside(const FVector3f& a, const FVector3f& b, const FVector3f& c) const
    {
        // The margin is relative to the farthest corner, so the size of the mesh doesn't matter.
        // Heights 2, 3 and 5 lie beside the plane, as 2 exceeds 0.000005, and so do -5, -3 and -2
        // by the second comparison. With -1, 2 and 3 both comparisons fail, and the triangle goes
        // on to the exact test.
        constexpr double kMargin = 1e-6;
        const double heightA = MeasureHeight(a), heightB = MeasureHeight(b), heightC = MeasureHeight(c);
        const double least = std::min(std::min(heightA, heightB), heightC);
        const double greatest = std::max(std::max(heightA, heightB), heightC);
        return least > kMargin * greatest || greatest < kMargin * least;
    }

private:
    // The signed height over the plane, scaled by the length of the normal. IsBeside needs just
    // signs and ratios, so the normal is left unnormalised.
    double MeasureHeight(const FVector3f& point) const
    {
        return Dot(normal_, Convert<double>(point)) - offset_;
    }

    FVector normal_;
    // The unshifted height of the segment's start, whose subtraction puts the line itself at
    // height 0.
    double offset_;
};

} // namespace

// The unnamed parameter merely selects the overload. The numbers in the table have to match the
// enumerators, because ToMeshFormat calculates with them.
const UEnum& StaticEnum(EKelvorMeshFormat)
{
    static const UEnum type(
        kHeader, "EKelvorMeshFormat",
        {{"obj", 0, "Wavefront"}, {"ply", 1, "Stanford"}, {"geo", 2, "Horde"}, {"unknown", 3}});
    return type;
}

// Built once, on the first call. The strings name the parameters in the order of the C++
// signatures, with defaults after an equals sign, so a changed signature needs its string changed
// too. Note that format defaults to unknown for Read but to obj for Write.
const UClass& UKelvorNumericService::StaticClass()
{
    using namespace declare;
    using Self = UKelvorNumericService;
    static const UClass type =
        Class<Self, UKelvorTarskBase>(kHeader, "KelvorNumericService", "Kelvor|Numeric")
            .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}})
            .Function("Setup", &Self::Setup, "result, tarsk")
            .Function("Read", &Self::Read, "result, path, format=unknown, profile=None")
            .Function("Write", &Self::Write, "result, source, path, format=obj")
            .Function("Yield", &Self::Yield, "result, geometries, mesh")
            .Function("Construe", &Self::Construe, "result, geometries")
            .Function(
                "LineTrace", &Self::LineTrace,
                "geometryIndex, primitiveIndex, point, normal, distance, geometries, startPoint, endPoint")
            .Function("Bounds", &Self::Bounds, "boxSphere, geometries, recalculate=false")
            .Function("MakeTopologyComplexityFilter", &Self::MakeTopologyComplexityFilter,
                      "verticesConnectivity, verticesTriangulation, orphanVerticesNum, edgesTriangulation, "
                      "nonManifoldEdgesNum, boundaryEdgesNum, componentsNum, nonManifoldVerticesNum, "
                      "degenerateTrianglesNum",
                      Pure)
            .Function("GetTopologyComplexity", &Self::GetTopologyComplexity, "mesh, filter")
            .Function("Snap", &Self::Snap, "result, snapping, position, frames")
            .Function("Resnap", &Self::Resnap, "result, position, rotation, snapping, frames")
            .Function("Compose", &Self::Compose,
                      "shearing=0.000000, scaling=(X=1.000,Y=1.000), rotation=0.000000, "
                      "translation=(X=0.000,Y=0.000)",
                      Pure)
            .Function("ComposeRotation", &Self::ComposeRotation,
                      "rotation=0.000000, origin=(X=0.000,Y=0.000)", Pure)
            .Function("Combine", &Self::Combine, "first, second", Pure)
            .Function("Decompose", &Self::Decompose,
                      "shearing, scaling, rotation, translation, transformations", Pure)
            .Function("Split", &Self::Split, "first, second, translation, transformations", Pure)
            .Function("Stack", &Self::Stack, "first, second, translation", Pure)
            .Function("Homogeneous", &Self::Homogeneous, "matrix, transformations", Pure)
            .Function("FetchVector", &Self::FetchVector,
                      "value, succeeded, target, query=[$], index=0, defaultValue=(X=0.000,Y=0.000,Z=0.000), "
                      "permissive=false",
                      Pure + Meta("DisplayName", "Fetch (vector)") + Advanced("permissive"))
            .Function("ComposeGeometryCache", &Self::ComposeGeometryCache, "assetPath");
    return type;
}

void UKelvorNumericService::Setup(EKelvorResult& result, UKelvorTarsk* tarsk)
{
    TrySetup(result, this, tarsk, [&] { Log("Numeric Service setup."); });
}

// Without a profile the file is loaded with an empty tree of options. The conditional yields a
// value, so options is a tree of its own in either case and doesn't refer into the profile.
UKelvorDocument* UKelvorNumericService::Read(EKelvorResult& result, const FString& path,
                                             EKelvorMeshFormat format,
                                             UKelvorDocumentReference* profile) const
{
    return Try(result, this,
               [&]
               {
                   LogDebug("Reading Mesh file (Path={}).", path);
                   const TagTree options =
                       profile ? UKelvorDocumentReference::Dereference(profile) : TagTree();
                   TagTree mesh = geo::Load(CoercePath(ToConstString(path)), ToMeshFormat(format), options);
                   return MakeDocument(GetTarsk(), std::move(mesh));
               });
}

void UKelvorNumericService::Write(EKelvorResult& result, UKelvorDocumentReference* source,
                                  const FString& path, EKelvorMeshFormat format) const
{
    Try(result, this,
        [&]
        {
            LogDebug("Writing Mesh file (Path={}, Format={}).", path, static_cast<int>(format));
            const TagTree& mesh = UKelvorDocumentReference::Dereference(source);
            const boost::filesystem::path file = CoercePath(ToConstString(path));
            // A format that the caller names wins over the extension. The document serializer gets
            // the file only if the format is unknown, the extension belongs to no mesh format and
            // it does belong to a document format. As Write defaults to obj, callers have to pass
            // unknown to get there.
            const bool isDocument = format == EKelvorMeshFormat::unknown &&
                                    geo::MeshFormatFromExtension(file) == geo::MeshFormat::Unknown &&
                                    orvan::rt::DocFormatFromExtension(file);
            if (isDocument)
                Fetch<orvan::rt::DocSerializer>(GetObjectTree()).Save(file, mesh);
            else
                geo::Save(file, mesh, ToMeshFormat(format));
        });
}

void UKelvorNumericService::Yield(EKelvorResult& result, TArray<UKelvorNumericGeometry*>& geometries,
                                  UKelvorDocumentReference* mesh) const
{
    Try(result, this,
        [&]
        {
            // YieldGeometry refills live geometries that it finds in the array. Emptying it first
            // leaves objects from an earlier call untouched and drops surplus ones. If the
            // conversion fails halfway, the array can hold the geometries made so far.
            geometries.clear();
            UKelvorTarsk& tarsk = GetTarsk();
            orvan::kelvor::YieldGeometries(UKelvorDocumentReference::Dereference(mesh), geometries, &tarsk);
            if (geometries.size() == 1)
                LogDebug("Mesh Geometry created (VerticesNum={}, TrianglesNum={}).",
                         geometries[0]->vertices.size(), geometries[0]->triangles.size() / 3);
            else
                LogDebug("Mesh Geometry created (ComponentsNum={}).", geometries.size());
        });
}

// Builds a document that Yield can read back. A single geometry becomes the mesh itself, while
// several are appended under the components key.
UKelvorDocument* UKelvorNumericService::Construe(EKelvorResult& result,
                                                 const TArray<UKelvorNumericGeometry*>& geometries) const
{
    return Try(result, this,
               [&]
               {
                   TagTree mesh;
                   for (const UKelvorNumericGeometry* const geometry : geometries)
                   {
                       if (!IsValidGeometry(geometry))
                           continue;
                       TagTree component = orvan::kelvor::ConstrueGeometry(*geometry);
                       // The length of the input decides, not the number of valid geometries. Two
                       // geometries of which one is invalid still give a list with one component,
                       // and a single invalid one gives an empty document.
                       if (geometries.size() == 1)
                           mesh = std::move(component);
                       else
                           Merge(mesh, geo::kComponents).Append("", std::move(component));
                   }
                   return MakeDocument(GetTarsk(), std::move(mesh));
               });
}

// Walks the geometries from near to far and tests their triangles against a segment whose end
// moves to the latest hit. On a miss the indices are -1, the point is the end, the normal is the
// segment's direction and the distance is its full length.
bool UKelvorNumericService::LineTrace(std::int32_t& geometryIndex, std::int32_t& primitiveIndex,
                                      FVector& point, FVector& normal, float& distance,
                                      const TArray<UKelvorNumericGeometry*>& geometries,
                                      const FVector& startPoint, const FVector& endPoint)
{
    const FVector start = startPoint; // which the caller may also take the result in
    geometryIndex = primitiveIndex = -1;
    point = endPoint;
    normal = GetSafeNormal(point - start);
    distance = static_cast<float>(Length(point - start));
    if (geometries.empty() || !AreValidGeometries(geometries))
        return false;

    // One plane serves for the whole trace, since a shortened segment still lies on the same line.
    const LinePlane plane(start, normal);
    // Every hit shortens the segment, so that the last one is the nearest.
    const UKelvorNumericGeometry* hitGeometry = nullptr;
    for (const Candidate& candidate : SortByDistance(geometries, start, normal))
    {
        // The box is tested against the segment as shortened so far, so geometries wholly behind
        // the latest hit drop out here. The stored bounds have to enclose the current vertices, or
        // hits are missed.
        const FBoxSphereBounds& bounds = candidate.geometry->bounds;
        if (!FMath::LineBoxIntersection({bounds.origin - bounds.boxExtent, bounds.origin + bounds.boxExtent},
                                        start, point))
            continue;
        const GeometryView view(*candidate.geometry);
        for (std::size_t index = 0; index < view.triangles.size(); ++index)
        {
            const orvan::numeric::Triangle& triangle = view.triangles[index];
            // IsValidGeometry compares the lengths of streams and doesn't look at corner numbers,
            // so this has to come before they are used as indices.
            if (!view.Holds(triangle))
                continue;
            const FVector3f& a = view.vertices[triangle.x];
            const FVector3f& b = view.vertices[triangle.y];
            const FVector3f& c = view.vertices[triangle.z];
            if (plane.IsBeside(a, b, c))
                continue;
            // If a segment from 0 to 10 has been hit at 6, a triangle at 8 is now out of reach,
            // while one at 4 replaces the hit.
            const auto hit = FMath::SegmentTriangleIntersection(start, point, Convert<double>(a),
                                                                Convert<double>(b), Convert<double>(c));
            if (!hit)
                continue;
            hitGeometry = candidate.geometry;
            primitiveIndex = static_cast<std::int32_t>(index);
            point = hit->point;
            normal = hit->normal;
        }
    }
    if (!hitGeometry)
        return false;
    distance = static_cast<float>(Length(point - start));
    // The candidates were sorted, so the position in the caller's array has to be looked up. A
    // geometry that is listed twice is reported at its first place.
    geometryIndex =
        static_cast<std::int32_t>(std::ranges::find(geometries, hitGeometry) - geometries.begin());
    return true;
}

bool UKelvorNumericService::Bounds(FBoxSphereBounds& boxSphere,
                                   const TArray<UKelvorNumericGeometry*>& geometries, bool recalculate)
{
    // This stays as the result on failure: a box around the origin that reaches 1 along the axes,
    // with a radius of 1.
    boxSphere = {{0, 0, 0}, {1, 1, 1}, 1};
    // Stored bounds can be read from any live geometry, but measuring reads the streams, which
    // then have to be valid. One unfit geometry makes the call fail before any bounds are changed.
    const bool isMeasurable = recalculate ? AreValidGeometries(geometries)
                                          : std::ranges::all_of(geometries, [](const UObject* geometry)
                                                                { return IsLive(geometry); });
    // The check for an empty array is needed beside the other, because all_of is true for no
    // elements and the sum below reads the first one.
    if (geometries.empty() || !isMeasurable)
        return false;
    if (recalculate)
    {
        for (UKelvorNumericGeometry* const geometry : geometries)
            geometry->bounds = orvan::kelvor::MeasureBounds(GeometryView(*geometry).vertices);
    }
    // Starts from the first geometry's bounds, not from boxSphere, whose default box would
    // otherwise widen the sum.
    boxSphere = std::accumulate(geometries.begin() + 1, geometries.end(), geometries[0]->bounds,
                                [](const FBoxSphereBounds& sum, const UKelvorNumericGeometry* geometry)
                                { return sum + geometry->bounds; });
    return true;
}

// Collects the names of the wanted measures in a fixed order, to be passed to
// GetTopologyComplexity as its filter. There is no result parameter here, so a failure shows as
// null.
UKelvorDocument* UKelvorNumericService::MakeTopologyComplexityFilter(
    bool verticesConnectivity, bool verticesTriangulation, bool orphanVerticesNum, bool edgesTriangulation,
    bool nonManifoldEdgesNum, bool boundaryEdgesNum, bool componentsNum, bool nonManifoldVerticesNum,
    bool degenerateTrianglesNum) const
{
    return Try(
        this,
        [&]
        {
            TagTree filter;
            for (const auto& [isWanted, measure] :
                 {std::pair(verticesConnectivity, "VerticesConnectivity"),
                  std::pair(verticesTriangulation, "VerticesTriangulation"),
                  std::pair(orphanVerticesNum, "OrphanVerticesNum"),
                  std::pair(edgesTriangulation, "EdgesTriangulation"),
                  std::pair(nonManifoldEdgesNum, "NonManifoldEdgesNum"),
                  std::pair(boundaryEdgesNum, "BoundaryEdgesNum"), std::pair(componentsNum, "ComponentsNum"),
                  std::pair(nonManifoldVerticesNum, "NonManifoldVerticesNum"),
                  std::pair(degenerateTrianglesNum, "DegenerateTrianglesNum")})
            {
                if (isWanted)
                    filter.Append(measure);
            }
            return MakeDocument(GetTarsk(), std::move(filter));
        },
        nullptr);
}

// Passes the mesh and the filter on as trees and wraps the answer in a new document. As with the
// filter, null stands for failure.
UKelvorDocument* UKelvorNumericService::GetTopologyComplexity(UKelvorDocumentReference* mesh,
                                                              UKelvorDocumentReference* filter) const
{
    return Try(
        this,
        [&]
        {
            const TagTree& measures = UKelvorDocumentReference::Dereference(filter);
            return MakeDocument(GetTarsk(), geo::GetTopologyComplexity(
                                                UKelvorDocumentReference::Dereference(mesh), measures));
        },
        nullptr);
}
