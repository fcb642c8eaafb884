#include "samples/studio/editor/photo.hpp"

#include "engine/render/scene_proxy.hpp"
#include "numeric/geometry/schema.hpp"
#include "samples/studio/picture.hpp"

namespace orvan::studio
{

using numeric::geometry::SwapAxes;

namespace
{

/// What a draw call shows, with vertices in the axes of pictures.
struct Part
{
    std::vector<Vector3> positions;
    std::vector<Vector3> normals;
    std::vector<Vector2> uvs;
    std::vector<numeric::Triangle> triangles;
    std::string material;
};

Part ReadPart(const FMeshBatch& batch)
{
    Part part;
    const FVertexStreams streams = batch.GetStreams();
    for (std::uint32_t vertex = 0; vertex <= batch.MaxVertexIndex; ++vertex)
    {
        part.positions.push_back(SwapAxes(streams.PositionComponent.Read<FVector3f>(vertex)));
        const auto normal = streams.TangentBasisComponents[1].Read<FPackedNormal>(vertex);
        part.normals.push_back(SwapAxes(Vector3{float(normal.x), float(normal.y), float(normal.z)} / 127.f));
        if (!streams.TextureCoordinates.empty())
        {
            // The editor has the second coordinate the other way round.
            const auto [u, v] = streams.TextureCoordinates[0].Read<FVector2f>(vertex);
            part.uvs.push_back({u, 1 - v});
        }
    }
    for (std::uint32_t triangle = 0; triangle < batch.NumPrimitives; ++triangle)
    {
        const auto corner = [&](int number)
        { return static_cast<int>(batch.GetVertex(3 * triangle + number)); };
        part.triangles.push_back({corner(0), corner(1), corner(2)});
    }
    if (const UMaterialInterface* const material = batch.MaterialRenderProxy->material.Get())
        part.material = ToConstString(material->GetFName());
    return part;
}

} // namespace

void SavePhoto(const FDrawnFrame& frame, const FVector& target, const Paints& paints, int width,
               const std::string& path)
{
    std::vector<Part> parts;
    for (const FDrawCall& call : frame.drawCalls)
        parts.push_back(ReadPart(call.batch));
    std::vector<Model> models;
    for (const Part& part : parts)
        models.push_back({.positions = part.positions,
                          .triangles = part.triangles,
                          .normals = part.normals,
                          .uvs = part.uvs,
                          .texture = paints.at(part.material)});

    const int height = width * 4 / 3;
    const Vector3 center = {float(target.x), float(target.z), float(target.y)};
    Picture picture(width, height);
    picture.Draw({0, 0, width, height}, {center + Vector3{280, 40, 420}, center, 0.38f}, models);
    picture.Save(path);
}

} // namespace orvan::studio
