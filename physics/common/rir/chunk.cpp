/*
 * Turns a body's arrays into one flat run of bytes and back, and makes such arrays from a mesh
 * that was never simulated. MakeShape goes the whole way: it reads the kind from the payload, lets
 * MakeMaterial fill a Material and stores what SaveMaterial makes of it. LoadMaterial goes back,
 * and compares length and checksum before it parses. Both directions share ForEachArray, so their
 * tags can't drift apart. Salt and GetSignedSize work on finished chunks, and Salt has to come
 * before signing, because it changes bytes that are signed.
 */
#include "physics/common/rir/chunk.hpp"

#include "numeric/geometry/schema.hpp"
#include "physics/common/garment_cloth.hpp"
#include "runtime/bits/error/error.hpp"
#include "runtime/bits/os/random.hpp"
#include "runtime/model/data/serializer.hpp"

namespace orvan::physics::rir
{

namespace geometry = numeric::geometry;

namespace
{

constexpr char kMagic[] = {'R', 'I', 'R', 'M'};
constexpr std::uint32_t kVersion = 1;

struct Header
{
    char magic[4];
    std::uint32_t version;
    char salt[8][4];
    std::uint64_t size;
    std::uint64_t checksum;
};

// The header is copied byte for byte, so its layout is part of the format. 4 + 4 + 32 + 8 + 8 = 56
// leaves no room for padding, whose bytes would be undefined.
static_assert(sizeof(Header) == 56);

/// Calls visit(tag, array) for each array of a material.
template <typename AnyMaterial, typename Visit>
void ForEachArray(AnyMaterial& material, const Visit& visit)
{
    // The tags are part of the saved format. If one is renamed, LoadMaterial doesn't find that
    // array in chunks saved before and leaves it empty.
    visit("Triangles", material.triangles);
    visit("Positions", material.positions);
    visit("FirstPositions", material.firstPositions);
    visit("Velocities", material.velocities);
    visit("Weldings", material.weldings);
    visit("Materials", material.materials);
    visit("Snaps", material.snaps);
    visit("BraceDistances", material.braceDistances);
    visit("BraceCoefficients", material.braceCoefficients);
    visit("BoneIndices", material.boneIndices);
    visit("BoneWeights", material.boneWeights);
    visit("SourcePositions", material.sourcePositions);
    visit("Lengths", material.lengths);
    visit("Fasteners", material.fasteners);
    visit("Pleats", material.pleats);
}

[[noreturn]] void RaiseInvalid(const const_string& phrase)
{
    ORVAN_RAISE(rt::diag::SerializationError, phrase);
}

// SaveMaterial leaves out empty arrays and LoadMaterial skips tags it can't find, so a missing
// array shows up here as a wrong size. The positions set the number of vertices that the others
// must match.
void CheckSizes(const Material& material)
{
    const std::size_t verticesNum = material.positions.size();
    const auto check = [](const auto& array, std::size_t size)
    {
        if (array.size() != size)
            RaiseInvalid("material data is incomplete");
    };
    check(material.velocities, verticesNum);
    check(material.materials, verticesNum);
    check(material.snaps, verticesNum);
    check(material.braceDistances, verticesNum);
    check(material.braceCoefficients, verticesNum);
    // What only one kind has must be empty for the other. Cloth of 100 vertices and 180 triangles
    // needs 100 weldings, 540 lengths and no first positions.
    check(material.firstPositions, material.IsCloth() ? 0 : verticesNum);
    check(material.weldings, material.IsCloth() ? verticesNum : 0);
    check(material.lengths, material.IsCloth() ? 3 * material.triangles.size() : 0);
}

// Leaves the target as it was if the mesh lacks the path.
template <typename T, typename Path>
void Copy(Array<T>& target, const TagTree& mesh, const Path& path)
{
    if (const auto* const source = TryFetch(mesh, path))
        target = Array<T>(source->begin(), source->end());
}

/// Each edge is as long as it is where the garment was made, or else as it lies there.
void MeasureEdges(Material& material, const TagTree& garment)
{
    // Given lengths are kept only if there are exactly three for each triangle.
    Copy(material.lengths, garment, geometry::kEdgesLengths);
    if (material.lengths.size() == 3 * material.triangles.size())
        return;
    material.lengths = Array<float>(3 * material.triangles.size(), 0);
    // Triangle t fills elements 3t to 3t + 2 with its edges ab, bc and ca, so those of the second
    // triangle begin at 3.
    for (float* length = material.lengths.data(); const auto& [a, b, c] : material.triangles)
    {
        for (const auto& [start, end] : {numeric::Edge{a, b}, {b, c}, {c, a}})
        {
            // An edge to a vertex that doesn't exist gets the length 0. The pointer moves on all
            // the same, or the lengths of later triangles would shift.
            const bool isThere = geometry::IsInside(start, material.positions.size()) &&
                                 geometry::IsInside(end, material.positions.size());
            *length++ = isThere ? Length(material.positions[end] - material.positions[start]) : 0;
        }
    }
}

void Sew(Material& material, const TagTree& garment)
{
    const SewnVertices vertices(garment);
    material.weldings.Resize(material.positions.size());
    vertices.Scatter(vertices.GetSources(), std::span<int>(material.weldings));
    MeasureEdges(material, garment);

    GarmentMaterials properties(vertices);
    PassClothProperties(properties, garment, {}, true);
    std::vector<SnapRecord> snaps(properties.materials.size());
    for (const solver::Snap& place : properties.places)
    {
        snaps[place.vertex] = {static_cast<unsigned>(place.triangle), place.weights.y, place.weights.z,
                               place.height};
        // A vertex whose place is out of range keeps its record, but with the default distance and
        // a coefficient of 0. This must be done before the materials are scattered to the mesh's
        // vertices below.
        if (!properties.IsInRange(place))
        {
            MaterialProperties& own = properties.materials[place.vertex];
            own.snappingDistance = MaterialProperties().snappingDistance;
            own.snappingCoefficient = 0;
        }
    }
    vertices.Scatter<MaterialProperties>(properties.materials, material.materials);
    vertices.Scatter<SnapRecord>(snaps, material.snaps);

    const std::vector<Fastener> fasteners = FindFasteners(garment);
    material.fasteners = Array<Fastener>(fasteners.begin(), fasteners.end());
    const std::vector<solver::Pleat> pleats = ReadPleats(garment);
    material.pleats = Array<solver::Pleat>(pleats.begin(), pleats.end());
}

} // namespace

Array<char> SaveMaterial(const Material& material)
{
    TagTree document;
    MergeAssign(document, "Properties", Array<MaterialProperties>{material.properties});
    ForEachArray(material,
                 [&](const char* tag, const auto& array)
                 {
                     if (!array.empty())
                         MergeAssign(document, tag, array);
                 });
    const std::string bytes = std::move(rt::CreateDocSerializer()->Save(document, rt::DocFormat::Binary));

    // Size and checksum are those of the document without the header, so the spare words can be
    // filled later and the chunk still loads. A document of 1000 bytes makes a chunk of 1056.
    Header header = {
        .magic = {}, .version = kVersion, .salt = {}, .size = bytes.size(), .checksum = HashText(bytes)};
    std::ranges::copy(kMagic, header.magic);
    Array<char> chunk(sizeof(Header) + bytes.size());
    std::memcpy(chunk.data(), &header, sizeof(Header));
    std::ranges::copy(bytes, chunk.begin() + sizeof(Header));
    return chunk;
}

Material LoadMaterial(std::span<const char> chunk)
{
    Header header;
    // Must come first, as the copy below reads a whole header.
    if (chunk.size() < sizeof(Header))
        RaiseInvalid("material data is too short");
    std::memcpy(&header, chunk.data(), sizeof(Header));
    if (!std::ranges::equal(header.magic, kMagic) || header.version != kVersion)
        RaiseInvalid("material data has another format");
    const std::string_view bytes(chunk.data() + sizeof(Header), chunk.size() - sizeof(Header));
    // The size has to match exactly, so bytes after the document are refused as well as missing
    // ones.
    if (bytes.size() != header.size || HashText(bytes) != header.checksum)
        RaiseInvalid("material data is damaged");

    TagTree document = rt::CreateDocSerializer()->Load(bytes, rt::DocFormat::Binary);
    Material material;
    material.properties = Fetch<const MaterialProperties&>(document, "Properties");
    ForEachArray(material,
                 [&](const char* tag, auto& array)
                 {
                     using Elements = std::remove_reference_t<decltype(array)>;
                     if (TagTree* const node = Find(document, tag))
                         array = std::move(Fetch<Elements>(*node));
                 });
    CheckSizes(material);
    return material;
}

Material MakeMaterial(unsigned bodyType, const TagTree& mesh)
{
    Material material;
    // Set before anything else, because IsCloth and IsGuided read it and each vertex gets a copy
    // of these properties below.
    material.properties.bodyType = bodyType;
    Copy(material.triangles, mesh, geometry::kTriangles);
    const auto& positions = Fetch(mesh, geometry::kPositions);
    material.positions = Array<Vector3>(positions.begin(), positions.end());
    material.velocities = Array<Vector3>(positions.size(), Vector3{});
    material.materials = Array<MaterialProperties>(positions.size(), material.properties);
    material.snaps = Array<SnapRecord>(positions.size(), SnapRecord());
    material.braceDistances = Array<unsigned>(positions.size(), 0);
    material.braceCoefficients = Array<float>(positions.size(), 0);
    if (material.IsCloth())
    {
        // Sew relies on the arrays made above: it measures edges from the positions and scatters
        // into materials and snaps. Cloth returns without first positions, as CheckSizes demands.
        Sew(material, mesh);
        return material;
    }
    if (material.IsGuided())
    {
        Copy(material.boneIndices, mesh, geometry::kBoneIndices);
        Copy(material.boneWeights, mesh, geometry::kBoneWeights);
        // Taken before the transformation below, so these stay in the mesh's own space while the
        // positions move.
        material.sourcePositions = material.positions;
    }
    if (const Matrix34* const transformation = TryFetch(mesh, geometry::kSolidTransformation))
    {
        for (Vector3& position : material.positions)
            position = TransformPoint(*transformation, position);
    }
    // Taken after the transformation, so that they equal the positions the body starts with.
    material.firstPositions = material.positions;
    return material;
}

TagTree MakeShape(const TagTree& mesh)
{
    // Two names share kWorld, so a "Polyhedral" mesh gives a shape that is named "World".
    static constexpr NamedValue<unsigned> kKinds[] = {
        {"Cloth", Material::kCloth}, {"Guided", Material::kGuided},    {"Rigid", Material::kRigid},
        {"World", Material::kWorld}, {"Polyhedral", Material::kWorld},
    };
    const unsigned bodyType = CoerceName(Text(mesh), kKinds, "shape type coercion failed");
    TagTree shape;
    Assign(shape, CoerceShapeType(bodyType));
    if (const auto* const parents = TryFetch(mesh, geometry::kBoneParents);
        parents && bodyType == Material::kGuided)
        MergeAssign(shape, "BonesNum", Array<std::uint32_t>{static_cast<std::uint32_t>(parents->size())});
    MergeAssign(shape, "Chunk", SaveMaterial(MakeMaterial(bodyType, mesh)));
    return shape;
}

const_string CoerceShapeType(unsigned bodyType)
{
    // One bit is enough for cloth or guided bodies, but a rigid one needs both of its bits, since
    // it shares bit 1 with the world. Thus 5 is "Rigid" and 1 is "World", which is why the rigid
    // test comes first. 0 or 4 alone raises the error.
    if (bodyType & Material::kCloth)
        return "Cloth";
    if (bodyType & Material::kGuided)
        return "Guided";
    if ((bodyType & Material::kRigid) == Material::kRigid)
        return "Rigid";
    if (bodyType & Material::kWorld)
        return "World";
    ORVAN_RAISE(rt::diag::CastError, "shape type coercion failed", rt::diag::ValueInfo<unsigned>(bodyType));
}

void Salt(std::span<char> chunk)
{
    // A chunk without a whole header has no spare words and stays as it is.
    if (chunk.size() < sizeof(Header))
        return;
    auto* const header = reinterpret_cast<Header*>(chunk.data());
    for (auto& word : header->salt)
    {
        word[3] = word[0];
        rt::bits::os::FillRandom(&word[0], 1);
    }
}

std::size_t GetSignedSize(std::size_t chunkSize)
{
    constexpr std::size_t kLeast = 4096;
    constexpr std::size_t kMost = 65536;
    // A quarter of the chunk, within the limits, but not more than there is: 1000 bytes give 1000,
    // 10000 give 4096, 100000 give 25000 and 1000000 give 65536. A whole header is thus always
    // part of it.
    return std::min(std::clamp(chunkSize / 4, kLeast, kMost), chunkSize);
}

} // namespace orvan::physics::rir
