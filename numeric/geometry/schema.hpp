#pragma once

#include "numeric/geometry/cuboid.hpp"
#include "numeric/geometry/transform.hpp"
#include "runtime/model/data/document.hpp"

#include <cstdint>
#include <initializer_list>

// Meshes, garments, bodies and solids are documents. These are the places where their parts stand, with the
// types of what is there:
//
//     Fetch(mesh, kPositions)[vertex]         raises an error without positions
//     TryFetch(mesh, kNormals)                null without normals; an empty stream is not null
//     FetchResized(mesh, kNormals, count)     makes room for them
//     Fetch(Resolve(mesh, kUnwelded), kVertexMapping)
//
// Only the sizes of streams are checked: an index in a document may be any number.
//
// The operations on meshes keep no state. Any number of them may run at the same time, as long as none
// changes a document that another one uses. Before they change anything, they raise ttree::NavigationError
// for a stream that they need and don't find, and ttree::PayloadError for one of an odd size.

namespace orvan::numeric::geometry
{

// What the elements of an array mean.
struct BitangentsTag;
struct BonesParentsTag;
struct ConnectionsStiffnessTag;
struct EdgesLengthsTag;
struct EdgesTag;
struct FastenersStatesTag;
struct IndicesTag;
struct InverseBindPoseTag;
struct MatrixPaletteTag;
struct NormalsTag;
struct PaletteIndicesTag;
struct PaletteWeightsTag;
struct PleatsAnglesTag;
struct PoseAdjustmentsTag;
struct PositionsTag;
struct PressuresTag;
struct RelativePoseTag;
struct SnapBarycentricsTag;
struct SnapHeightsTag;
struct SnapIndicesTag;
struct SnapUvsTag;
struct TangentsTag;
struct TensionsTag;
struct TrianglesTag;
struct UvsTag;

namespace detail
{

template <typename Element, typename Meaning = rt::bits::ArrayDefaultTag, std::size_t Count>
constexpr auto ArrayAt(const rt::bits::ttree::PathExpr<Count>& path)
{
    return Typed<Array<Element, Meaning>>(path);
}

/// One value in its binary form.
template <typename Value, std::size_t Count>
constexpr auto ValueAt(const rt::bits::ttree::PathExpr<Count>& path)
{
    return Typed<const Value&>(path);
}

/// One value written as text.
template <typename Value, std::size_t Count>
constexpr auto TextAt(const rt::bits::ttree::PathExpr<Count>& path)
{
    return Typed<Value>(path);
}

} // namespace detail

// What stands at the root of a document.
inline constexpr auto kStreams = Tag("Streams");
inline constexpr auto kTopology = Tag("Topology");
inline constexpr auto kProperties = Tag("Properties");
inline constexpr auto kDetails = Tag("Details");
inline constexpr auto kMaterials = Tag("Materials");
/// Each child is a whole mesh: a part of this one.
inline constexpr auto kComponents = Tag("Components");

// Streams with an element for each vertex.
inline constexpr auto kVertices = kStreams / "Vertices";
inline constexpr auto kPositions = detail::ArrayAt<Vector3, PositionsTag>(kVertices / "Positions");
inline constexpr auto kNormals = detail::ArrayAt<Vector3, NormalsTag>(kVertices / "Normals");
inline constexpr auto kTangents = detail::ArrayAt<Vector3, TangentsTag>(kVertices / "Tangents");
inline constexpr auto kBitangents = detail::ArrayAt<Vector3, BitangentsTag>(kVertices / "Bitangents");
inline constexpr auto kUv0s = detail::ArrayAt<Vector2, UvsTag>(kVertices / "Uv0s");
inline constexpr auto kUv1s = detail::ArrayAt<Vector2, UvsTag>(kVertices / "Uv1s");
inline constexpr auto kUv2s = detail::ArrayAt<Vector2, UvsTag>(kVertices / "Uv2s");
inline constexpr auto kUv3s = detail::ArrayAt<Vector2, UvsTag>(kVertices / "Uv3s");
inline constexpr auto kColors = detail::ArrayAt<Bytes4>(kVertices / "Colors");
/// A garment pattern as it is cut, and as it was before it got its size.
inline constexpr auto kPlanarPositions =
    detail::ArrayAt<Vector2, PositionsTag>(kVertices / "PlanarPositions");
inline constexpr auto kUngradedPlanarPositions =
    detail::ArrayAt<Vector2, PositionsTag>(kVertices / "UngradedPlanarPositions");
/// The vertex of the whole mesh that a component's vertex stands for.
inline constexpr auto kVertexMapping = detail::ArrayAt<int, IndicesTag>(kVertices / "Mapping");
/// The vertex that a vertex is welded to; itself for most.
inline constexpr auto kWeldingMapping = detail::ArrayAt<int, IndicesTag>(kVertices / "WeldingMapping");
/// Four bones and the weight of each.
inline constexpr auto kBoneIndices = detail::ArrayAt<Bytes4, PaletteIndicesTag>(kVertices / "BoneIndices");
inline constexpr auto kBoneWeights = detail::ArrayAt<Vector4, PaletteWeightsTag>(kVertices / "BoneWeights");

// Where a garment's vertices are on the body that it is worn on.
/// The body's triangle; -1 for a vertex that isn't on the body.
inline constexpr auto kSnapIndices = detail::ArrayAt<int, SnapIndicesTag>(kVertices / "SnapIndices");
/// The weights of that triangle's corners.
inline constexpr auto kSnapBarycentrics =
    detail::ArrayAt<Vector3, SnapBarycentricsTag>(kVertices / "SnapBarycentrics");
/// The way from there to the vertex, along the triangle's unit normal.
inline constexpr auto kSnapHeights = detail::ArrayAt<float, SnapHeightsTag>(kVertices / "SnapHeights");
/// The same point in the body's first texture coordinates, which outlive its triangles.
inline constexpr auto kSnapUvs = detail::ArrayAt<Vector2, SnapUvsTag>(kVertices / "SnapUvs");

// What only the simulation has for each vertex.
inline constexpr auto kPressures = detail::ArrayAt<float, PressuresTag>(kVertices / "Pressures");
inline constexpr auto kTensions = detail::ArrayAt<float, TensionsTag>(kVertices / "Tensions");
inline constexpr auto kDensities = detail::ArrayAt<float>(kVertices / "Densities");
inline constexpr auto kThicknesses = detail::ArrayAt<float>(kVertices / "Thicknesses");
inline constexpr auto kBiases = detail::ArrayAt<float>(kVertices / "Biases");
inline constexpr auto kVelocities = kVertices / "Velocities";
inline constexpr auto kSewingMapping = kVertices / "SewingMapping";
/// Whether the vertex is sewn already. Flags are bytes here, since a file may hold more than 0 and 1.
inline constexpr auto kStitches = detail::ArrayAt<unsigned char>(kVertices / "Stitches");

// Streams with an element for each bone.
inline constexpr auto kBones = kStreams / "Bones";
/// The bone's parent, which stands before it; -1 for a root.
inline constexpr auto kBoneParents = detail::ArrayAt<int, BonesParentsTag>(kBones / "Parents");
/// Relative to the parent.
inline constexpr auto kPose = detail::ArrayAt<Srt, RelativePoseTag>(kBones / "Pose");
/// Applied in the bone's own frame after its pose.
inline constexpr auto kPoseAdjustments = detail::ArrayAt<Srt, PoseAdjustmentsTag>(kBones / "PoseAdjustments");
/// From the space in which the mesh was bound into the bone's frame.
inline constexpr auto kInverseBindPose = detail::ArrayAt<Srt, InverseBindPoseTag>(kBones / "InverseBindPose");
inline constexpr auto kBindPose = kBones / "BindPose";
inline constexpr auto kBoneMapping = kBones / "Mapping";
inline constexpr auto kBoneNames = kBones / "Names";

// Streams with an element for each triangle, or for each of its corners.
inline constexpr auto kFaces = kTopology / "Faces";
inline constexpr auto kTriangles = detail::ArrayAt<Triangle, TrianglesTag>(kFaces / "Indices");
inline constexpr auto kIndices = detail::ArrayAt<int, IndicesTag>(kFaces / "Indices");
/// The triangle of the whole mesh that a component's triangle stands for.
inline constexpr auto kFaceMapping = detail::ArrayAt<int, IndicesTag>(kFaces / "Mapping");
/// The triangles with every corner led through the welding mapping.
inline constexpr auto kWeldedTriangles = detail::ArrayAt<Triangle, TrianglesTag>(kFaces / "WeldedIndices");
inline constexpr auto kWeldedIndices = detail::ArrayAt<int, IndicesTag>(kFaces / "WeldedIndices");
/// Three lengths for each triangle: from its first corner to the second, to the third, and back.
inline constexpr auto kEdgesLengths = detail::ArrayAt<float, EdgesLengthsTag>(kFaces / "EdgesLengths");
inline constexpr auto kDrapedEdgesLengths =
    detail::ArrayAt<float, EdgesLengthsTag>(kFaces / "DrapedEdgesLengths");
inline constexpr auto kUndrapedEdgesLengths =
    detail::ArrayAt<float, EdgesLengthsTag>(kFaces / "UndrapedEdgesLengths");

inline constexpr auto kDigest = detail::TextAt<std::uint32_t>(kTopology / "Digest");
/// The vertices of the whole mesh that a component uses, in ascending order.
inline constexpr auto kOrderedIndices = detail::ArrayAt<int, IndicesTag>(kTopology / "OrderedIndices");
inline constexpr auto kTetrahedra = kTopology / "Tetrahedra";

// The free outline of a garment pattern.
inline constexpr auto kOutline = kTopology / "Boundary";
inline constexpr auto kOutlineWeldings = detail::ArrayAt<int>(kOutline / "Weldings");
inline constexpr auto kOutlineUnweldings = detail::ArrayAt<int>(kOutline / "Unweldings");
inline constexpr auto kOutlineBiases = detail::ArrayAt<float>(kOutline / "Biases");
/// A vertex between its two neighbours on the outline.
inline constexpr auto kOutlineWings = detail::ArrayAt<sda::Vector<3, int>>(kOutline / "Wings");
/// Two neighbouring wings.
inline constexpr auto kOutlineEdges = detail::ArrayAt<Edge, EdgesTag>(kOutline / "Edges");

// Named parts of a mesh. The first three stand below a set, the others at the root.
inline constexpr auto kSets = kTopology / "Sets";
inline constexpr auto kSetVertices = detail::ArrayAt<int, IndicesTag>(kSets / "Vertices");
inline constexpr auto kSetComponent = detail::TextAt<int>(kSets / "Component");
inline constexpr auto kSetFaces = kSets / "Faces";
inline constexpr auto kButtonSets = kSets / "Buttons";
inline constexpr auto kZipperSets = kSets / "Zippers";
inline constexpr auto kPleatSets = kSets / "Pleats";
inline constexpr auto kDrapedPleatSets = kSets / "DrapedPleats";
inline constexpr auto kPhysicsDomains = kSets / "PhysicsDomains";
inline constexpr auto kPhysicsRegions = kSets / "PhysicsRegions";
inline constexpr auto kPatternsPolylines = kSets / "PatternsPolylines";
inline constexpr auto kPhysicsConnections = kSets / "PhysicsConnections";
/// Pairs of vertices that the simulation ties together.
inline constexpr auto kConnections = detail::ArrayAt<Edge, EdgesTag>(kPhysicsConnections / "Edges");
inline constexpr auto kConnectionsStiffness =
    detail::ArrayAt<float, ConnectionsStiffnessTag>(kPhysicsConnections / "Stiffness");
/// Whether each fastener of a set is closed, as a byte.
inline constexpr auto kFastenersStates = detail::ArrayAt<unsigned char, FastenersStatesTag>(Tag("States"));
/// The angles that a set of pleats is folded to, in radians.
inline constexpr auto kPleatsAngles = detail::ArrayAt<float, PleatsAnglesTag>(Tag("Angles"));

inline constexpr auto kTitle = detail::TextAt<const_string>(kProperties / "Title");
inline constexpr auto kMaterial = detail::TextAt<const_string>(kProperties / "Material");
inline constexpr auto kMaterialPosition = kMaterial / "Position";
inline constexpr auto kLayer = kProperties / "Layer";
inline constexpr auto kUvProperties = kProperties / "Uvs";
inline constexpr auto kWavefront = kProperties / "Wavefront";
inline constexpr auto kMaterialLibrary = detail::TextAt<const_string>(kWavefront / "MaterialLibrary");
inline constexpr auto kComments = kWavefront / "Comments";
inline constexpr auto kVisual = kProperties / "Visual";
inline constexpr auto kVisualProperties = kVisual / "VisualProperties";
inline constexpr auto kPhysical = kProperties / "Physical";
inline constexpr auto kShape = kPhysical / "Shape";
inline constexpr auto kSimulationPhases = kPhysical / "SimulationPhases";
inline constexpr auto kPhysicalProperties = kPhysical / "PhysicalProperties";
/// The direction of the cloth's threads: a linear map and an offset in the plane.
inline constexpr auto kGrain = detail::ValueAt<Matrix23>(kPhysical / "Grain");
inline constexpr auto kDrapingStages = detail::TextAt<std::uint32_t>(kPhysical / "DrapingStages");
inline constexpr auto kMetrical = kProperties / "Metrical";
inline constexpr auto kBounds = detail::ValueAt<Cuboid3>(kMetrical / "Aabb");
inline constexpr auto kCentroid = detail::ValueAt<Vector3>(kMetrical / "Centroid");

// Where a mesh is placed. One node holds a solid's transform, a pattern's planar one, or a pattern's parts.
inline constexpr auto kTransformations = kProperties / "Transformations";
inline constexpr auto kSolidTransformation = detail::ValueAt<Matrix34>(kTransformations);
inline constexpr auto kPlanarTransformation = detail::ValueAt<Matrix23>(kTransformations);
inline constexpr auto kRotation = detail::ValueAt<Quaternion>(kTransformations / "Rotation");
inline constexpr auto kTranslation = detail::ValueAt<Vector3>(kTransformations / "Translation");
inline constexpr auto kScaling = kTransformations / "Scaling";
inline constexpr auto kReferenceFrame = detail::ValueAt<Matrix34>(kTransformations / "ReferenceFrame");
inline constexpr auto kArrangements = kTransformations / "Arrangement";
inline constexpr auto kArrangement = detail::ValueAt<Matrix34>(kArrangements / "Affine");
inline constexpr auto kBendingAxis = detail::ValueAt<Vector3>(kTransformations / "Bending" / "Axis");
inline constexpr auto kBendingFactor = detail::ValueAt<float>(kTransformations / "Bending" / "Factor");
inline constexpr auto kInverseReferenceFrame =
    detail::ValueAt<Matrix23>(kProperties / "InverseReferenceFrame");

// What a garment is made of.
inline constexpr auto kButtons = kDetails / "Buttons";
inline constexpr auto kZippers = kDetails / "Zippers";
inline constexpr auto kPleats = kDetails / "Pleats";
inline constexpr auto kSeams = kDetails / "Seams";
inline constexpr auto kElastics = kDetails / "Elastics";
inline constexpr auto kGrades = kDetails / "Grades";
inline constexpr auto kLayers = kDetails / "Layers";
inline constexpr auto kUnweldings = kDetails / "Unweldings";
inline constexpr auto kDecals = kDetails / "Decals";
inline constexpr auto kMates = kDetails / "Mates";
inline constexpr auto kTopstitches = kDetails / "Topstitches";
inline constexpr auto kBill = kMaterials / "Bill";
inline constexpr auto kDecalMaterials = kMaterials / "Decals";
inline constexpr auto kOwnMaterialPosition = Tag("Material") / "Position";
inline constexpr auto kFabrics = kMaterials / "Fabrics";

/// A component after it was cut open along its unweldings.
inline constexpr auto kUnwelded = kComponents / "Unwelded";
/// The profile of a component's thick edge.
inline constexpr auto kEdgeProfile = kComponents / "Boundary";

/// What stands below a node that was found already: a texture, a set, a fabric.
namespace tags
{

inline constexpr auto kFaces = Tag("Faces");
inline constexpr auto kHeatmapStreams = Tag("HeatmapStreams");
inline constexpr auto kLayer = Tag("Layer");
inline constexpr auto kMaterial = Tag("Material");
inline constexpr auto kPhysicalProperties = Tag("PhysicalProperties");
inline constexpr auto kSampler = Tag("Sampler");
inline constexpr auto kShapes = Tag("Shapes");
inline constexpr auto kStream = Tag("Stream");
inline constexpr auto kTexture = Tag("Texture");
inline constexpr auto kTitle = Tag("Title");
inline constexpr auto kTransformation = Tag("Transformation");
inline constexpr auto kTransformations = Tag("Transformations");
inline constexpr auto kVisualProperties = Tag("VisualProperties");
inline constexpr auto kWavefrontProperties = Tag("WavefrontProperties");

} // namespace tags

/// A tree of empty nodes, which names the parts of a mesh that an update or a copy is about:
/// MakeMask({kPositions, kNormals}).
TagTree MakeMask(std::initializer_list<rt::bits::ttree::Path> paths);

/// The names of the durations that a simulation reports, as the request for them.
const TagTree& SimulationDurations();

/// Between the axes of documents and those of the editor; its own inverse.
constexpr Vector3 SwapAxes(const Vector3& vector)
{
    return {vector.x, vector.z, vector.y};
}

} // namespace orvan::numeric::geometry
