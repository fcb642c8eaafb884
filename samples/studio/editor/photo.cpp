#include "samples/studio/editor/photo.hpp"

#include "codec/writer.hpp"
#include "engine/render/scene_proxy.hpp"
#include "numeric/geometry/schema.hpp"
#include "runtime/bits/storage/filesystem/file_writer.hpp"
#include "samples/studio/editor/picture.hpp"

namespace orvan::studio
{

using numeric::geometry::SwapAxes;

namespace
{

/// What a draw call shows, in the axes of pictures.
Model ReadModel(const FMeshBatch& batch, const Paints& paints)
{
    Model model;
    const FVertexStreams streams = batch.GetStreams();
    for (std::uint32_t vertex = 0; vertex <= batch.MaxVertexIndex; ++vertex)
    {
        model.positions.push_back(SwapAxes(streams.PositionComponent.Read<FVector3f>(vertex)));
        const auto normal = streams.TangentBasisComponents[1].Read<FPackedNormal>(vertex);
        model.normals.push_back(SwapAxes(Vector3{float(normal.x), float(normal.y), float(normal.z)} / 127.f));
        if (!streams.TextureCoordinates.empty())
        {
            // The editor has the second coordinate the other way round.
            const auto [u, v] = streams.TextureCoordinates[0].Read<FVector2f>(vertex);
            model.uvs.push_back({u, 1 - v});
        }
    }
    for (std::uint32_t triangle = 0; triangle < batch.NumPrimitives; ++triangle)
    {
        const auto corner = [&](int number)
        { return static_cast<int>(batch.GetVertex(3 * triangle + number)); };
        model.triangles.push_back({corner(0), corner(1), corner(2)});
    }
    model.texture = paints.at(std::string(ToConstString(batch.MaterialRenderProxy->material->GetFName())));
    return model;
}

} // namespace

void SavePhoto(const FDrawnFrame& frame, const FVector& target, const Paints& paints, int width,
               const std::string& path)
{
    std::vector<Model> models;
    for (const FDrawCall& call : frame.drawCalls)
        models.push_back(ReadModel(call.batch, paints));

    const int height = width * 4 / 3;
    const Vector3 center = {float(target.x), float(target.z), float(target.y)};
    const codec::Image picture =
        DrawPicture(width, height, {center + Vector3{280, 40, 420}, center, 0.38f}, models);
    rt::bits::fs::FileWriter file(path);
    file.Write(codec::WriteFrames(codec::Container::Png, {picture}));
    file.Commit();
}

} // namespace orvan::studio
