/*
 * Builds the saved form of a body from its mesh or garment document and wraps it in a shape
 * document. MakeShape reads the kind from the mesh's payload, MakeBody fills the arrays, and
 * SaveBody packs them into the shape's chunk. Cloth branches off to Sew, which adds weldings, edge
 * lengths, materials, fasteners and pleats; other bodies get their transformation and first
 * positions instead.
 */
#include "physics/cloth_library/shape.hpp"

#include "numeric/geometry/schema.hpp"
#include "physics/tailor/fasteners.hpp"
#include "runtime/bits/error/error.hpp"

namespace orvan::physics::rir
{

namespace geometry = numeric::geometry;
using numeric::Matrix34;

namespace
{

// Where the mesh lacks the path, the target stays as it was, which for a new body means empty.
template <typename T, typename Path>
void Copy(Array<T>& target, const TagTree& mesh, const Path& path)
{
    if (!Find(mesh, path))
        return;
    const auto& source = Fetch(mesh, path);
    target = Array<T>(source.begin(), source.end());
}

template <typename T, typename Source, typename Get>
void Collect(Array<T>& target, const std::vector<Source>& source, const Get& get)
{
    target.Resize(source.size());
    std::ranges::transform(source, target.begin(), get);
}

/// Each edge is as long as it is where the garment was made, or else as it lies there.
void MeasureEdges(SavedBody& body, const TagTree& garment)
{
    Copy(body.lengths, garment, geometry::kEdgesLengths);
    if (Find(garment, geometry::kEdgesLengths))
        return;
    body.lengths = Array<float>(3 * body.triangles.size(), 0);
    for (float* length = body.lengths.data(); const auto& [a, b, c] : body.triangles)
    {
        for (const auto& [start, end] : {Edge{a, b}, {b, c}, {c, a}})
        {
            // A triangle may name a vertex that isn't there. Its edge gets 0 but still takes up
            // its element, so that edge k of triangle t stays at 3 * t + k: the last edge of
            // triangle 2 is at 8.
            const bool isThere = geometry::IsInside(start, body.positions.size()) &&
                                 geometry::IsInside(end, body.positions.size());
            *length++ = isThere ? Length(body.positions[end] - body.positions[start]) : 0;
        }
    }
}

// Needs the body's triangles and positions, which MakeBody fills before the call.
void Sew(SavedBody& body, const TagTree& garment)
{
    const SewnVertices vertices(garment);
    body.weldings.Resize(body.positions.size());
    vertices.Scatter(vertices.GetSources(), std::span<int>(body.weldings));
    MeasureEdges(body, garment);

    GarmentMaterials materials(vertices);
    PassClothProperties(materials, garment, {}, true);
    // These replace the defaults that MakeBody gave each vertex.
    vertices.Scatter<MaterialProperties>(materials.GetInRange(), body.materials);
    vertices.Scatter<SnapRecord>(materials.places, body.snaps);

    const std::vector<Fastener> fasteners = FindFasteners(garment);
    // Both arrays come from the same list, so an index means the same fastener in each. The pleats
    // below work likewise.
    Collect(body.fasteners, fasteners, &Fastener::vertices);
    Collect(body.fastenersStates, fasteners, &Fastener::isClosed);
    const std::vector<solver::Pleat> pleats = ReadPleats(garment);
    Collect(body.pleatsAngles, pleats, &solver::Pleat::angle);
    Collect(body.pleats, pleats,
            [](const solver::Pleat& pleat) {
                return Corners{pleat.start, pleat.end, pleat.firstApex, pleat.secondApex};
            });
}

} // namespace

SavedBody MakeBody(unsigned bodyType, const TagTree& mesh)
{
    SavedBody body;
    // Has to come first: the branches below ask for the type, and each vertex's material starts as
    // a copy of these properties.
    body.properties.bodyType = bodyType;
    Copy(body.triangles, mesh, geometry::kTriangles);
    const auto& positions = Fetch(mesh, geometry::kPositions);
    body.positions = Array<Vector3>(positions.begin(), positions.end());
    body.velocities = Array<Vector3>(positions.size(), Vector3{});
    body.materials = Array<MaterialProperties>(positions.size(), body.properties);
    body.snaps = Array<SnapRecord>(positions.size(), SnapRecord());
    body.braceDistances = Array<unsigned>(positions.size(), 0);
    body.braceCoefficients = Array<float>(positions.size(), 0);
    if (body.IsCloth())
    {
        Sew(body, mesh);
        return body;
    }
    if (body.IsGuided())
    {
        Copy(body.boneIndices, mesh, geometry::kBoneIndices);
        Copy(body.boneWeights, mesh, geometry::kBoneWeights);
        // Taken before the transformation below, since bones act on the untransformed vertices.
        body.sourcePositions = body.positions;
    }
    if (const Matrix34* const transformation = TryFetch(mesh, geometry::kSolidTransformation))
    {
        for (Vector3& position : body.positions)
            position = TransformPoint(*transformation, position);
    }
    // Taken last, so that it includes the transformation. Cloth has returned by now and has none,
    // as CheckSizes demands.
    body.firstPositions = body.positions;
    return body;
}

TagTree MakeShape(const TagTree& mesh)
{
    // Two names lead to kWorld, so a "Polyhedral" mesh becomes a shape with the payload "World".
    static constexpr NamedValue<unsigned> kKinds[] = {
        {"Cloth", BodyType::kCloth}, {"Guided", BodyType::kGuided},    {"Rigid", BodyType::kRigid},
        {"World", BodyType::kWorld}, {"Polyhedral", BodyType::kWorld},
    };
    const unsigned bodyType = CoerceName(Text(mesh), kKinds, "shape type coercion failed");
    TagTree shape;
    Assign(shape, CoerceShapeType(bodyType));
    if (const auto* const parents = TryFetch(mesh, geometry::kBoneParents);
        parents && bodyType == BodyType::kGuided)
        MergeAssign(shape, "BonesNum", Array<std::uint32_t>{static_cast<std::uint32_t>(parents->size())});
    MergeAssign(shape, "Chunk", SaveBody(MakeBody(bodyType, mesh)));
    return shape;
}

// The tests run in order, and the first match names a type that has the bits of several.
const_string CoerceShapeType(unsigned bodyType)
{
    if (bodyType & BodyType::kCloth)
        return "Cloth";
    if (bodyType & BodyType::kGuided)
        return "Guided";
    // Compares the whole mask: a type with just a part of these bits goes on to the next test.
    if ((bodyType & BodyType::kRigid) == BodyType::kRigid)
        return "Rigid";
    if (bodyType & BodyType::kWorld)
        return "World";
    ORVAN_RAISE(rt::diag::CastError, "shape type coercion failed", rt::diag::ValueInfo<unsigned>(bodyType));
}

} // namespace orvan::physics::rir
