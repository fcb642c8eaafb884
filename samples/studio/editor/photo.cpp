#include "samples/studio/editor/photo.hpp"

#include "engine/render/scene_proxy.hpp"
#include "numeric/geometry/schema.hpp"
#include "samples/studio/picture.hpp"

#include <cmath>
#include <map>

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
            part.uvs.push_back(streams.TextureCoordinates[0].Read<FVector2f>(vertex));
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

/// The colour of a material at a point of the cloth, in centimetres.
Vector3 PaintMaterial(const std::string& material, const Vector2& point)
{
    if (material == "Skin")
        return {0.80f, 0.62f, 0.52f};
    if (material == "Blouse")
    {
        const float stripe = point.y / 3.2f - std::floor(point.y / 3.2f);
        return stripe < 0.35f ? Vector3{0.13f, 0.18f, 0.32f} : Vector3{0.93f, 0.92f, 0.88f};
    }
    if (material == "Skirt")
        return {0.62f, 0.16f, 0.17f};
    return {0.7f, 0.7f, 0.7f};
}

} // namespace

void SavePhoto(const FDrawnFrame& frame, const FVector& target, const std::filesystem::path& path)
{
    std::vector<Part> parts;
    for (const FDrawCall& call : frame.drawCalls)
        parts.push_back(ReadPart(call.batch));
    std::vector<Model> models;
    for (const Part& part : parts)
        models.push_back(
            {.positions = part.positions,
             .triangles = part.triangles,
             .normals = part.normals,
             .uvs = part.uvs,
             .texture = [&part](const Vector2& uv) { return PaintMaterial(part.material, uv); }});

    constexpr int kWidth = 900;
    constexpr int kHeight = 1200;
    const Vector3 center = {float(target.x), float(target.z), float(target.y)};
    Picture picture(kWidth, kHeight);
    picture.Draw({0, 0, kWidth, kHeight}, {center + Vector3{280, 40, 420}, center, 0.38f}, models);
    picture.Save(path);
}

} // namespace orvan::studio
