/*
 * Turns the sections of a mesh component into batches and hands these to the views of a frame and
 * to ray tracing. SceneProxy makes one buffer for each geometry, shared by the sections that use
 * it, and keeps them in a map that it leaves unchanged after construction. AdjointSceneProxy makes
 * batches of its own, perhaps with other materials, but draws with the guide's map, which it
 * shares. A batch looks up its buffer by the geometry's number whenever it is drawn, so the map
 * can be exchanged while the batches stay.
 */
#include "Source/Kelvor/system/mesh_proxy.hpp"

#include <algorithm>

namespace orvan::kelvor
{

namespace
{

FRenderCommand setGuide("SetKelvorMeshGuide");

constexpr FLinearColor kWireframeColor = {0, 0.5f, 1, 1};

/// The first component's material, or else the next one's.
std::shared_ptr<const FMaterialRenderProxy>
FindMaterial(std::initializer_list<const UMeshComponent*> components, std::int32_t index)
{
    // The order decides: with an adjoint component ahead of its guide, its own material wins and
    // the guide's fills the gaps.
    for (const UMeshComponent* const component : components)
    {
        if (const UMaterialInterface* const material = component->GetMaterial(index))
            return material->GetRenderProxy();
    }
    return UMaterial::GetDefaultMaterial().GetRenderProxy();
}

/// What all batches of a wireframe are drawn with, or null where there is none.
std::shared_ptr<const FMaterialRenderProxy> MakeWireframeMaterial(const FSceneViewFamily& family)
{
    if (!family.allowsDebugViewModes || !family.isWireframe || !family.wireframeMaterial)
        return nullptr;
    // The colour goes into a copy, so that the family's own material stays as it is.
    auto material = std::make_shared<FMaterialRenderProxy>(*family.wireframeMaterial);
    material->color = kWireframeColor;
    return material;
}

// An odd number of negative axes turns triangles inside out: scales of (-1, 1, 1) multiply to -1
// and count as mirrored, (-1, -1, 1) to 1 and don't.
bool IsMirrored(const FTransform& transform)
{
    return transform.scale.x * transform.scale.y * transform.scale.z < 0;
}

} // namespace

SceneProxyBase::SceneProxyBase(const UMeshComponent& component)
    : FPrimitiveSceneProxy(component), materialRelevance_(component.GetMaterialRelevance())
{
    // Buffers take new positions while the component itself stands still, so its transform alone
    // can't tell whether something moves.
    SetAlwaysHasVelocity();
}

std::size_t SceneProxyBase::GetTypeHash() const
{
    // Only the address matters: no other object has it, and both derived proxies return the same
    // one.
    static const char kind = 0;
    return reinterpret_cast<std::size_t>(&kind);
}

FMeshBatch SceneProxyBase::MakeMeshBatch(const Batch& batch, const Buffer& buffer) const
{
    FMeshBatch mesh;
    mesh.ReverseCulling = IsMirrored(GetUniforms().localToWorld);
    mesh.FirstIndex = static_cast<std::uint32_t>(batch.FirstIndex);
    mesh.NumPrimitives = static_cast<std::uint32_t>(batch.NumTriangles);
    mesh.PrimitiveUniforms = GetUniforms();
    buffer.SetupBatch(mesh);
    return mesh;
}

void SceneProxyBase::GetDynamicMeshElements(const FSceneViewFamily& family, std::uint32_t visibilityMap,
                                            FMeshElementCollector& collector) const
{
    // An adjoint proxy has none as long as its guide has no proxy.
    if (!buffers_)
        return;
    const std::shared_ptr<const FMaterialRenderProxy> wireframe = MakeWireframeMaterial(family);
    for (const Batch& batch : batches_)
    {
        // A guide may have got other geometries meanwhile, or other triangles.
        const auto buffer = buffers_->find(batch.GeometryIndex);
        if (buffer == buffers_->end() || !buffer->second->Holds(batch))
            continue;
        FMeshBatch mesh = MakeMeshBatch(batch, *buffer->second);
        mesh.MaterialRenderProxy = wireframe ? wireframe : batch.Material;
        mesh.bWireframe = wireframe != nullptr;
        for (std::uint32_t view = 0; view < family.views.size(); ++view)
        {
            // Bit n stands for view n: a map of 5, binary 101, adds the mesh to views 0 and 2.
            if (visibilityMap & 1u << view)
                collector.AddMesh(view, mesh);
        }
    }
}

FPrimitiveViewRelevance SceneProxyBase::GetViewRelevance(const FSceneView& view) const
{
    const FRenderSettings& settings = GetSettings();
    return {.bDrawRelevance = IsShown(view),
            .bShadowRelevance = IsShadowCast(view),
            .bDynamicRelevance = true,
            .bRenderInMainPass = settings.rendersInMainPass,
            .bRenderCustomDepth = settings.rendersCustomDepth,
            .bUsesLightingChannels = settings.lightingChannels != FRenderSettings::kDefaultLightingChannels,
            .bTranslucentSelfShadow = settings.castsVolumetricTranslucentShadow,
            .bOpaque = materialRelevance_.isOpaque,
            .bVelocityRelevance =
                settings.drawsVelocity && materialRelevance_.isOpaque && settings.rendersInMainPass};
}

SceneProxy::SceneProxy(const UKelvorMeshComponent& component) : SceneProxyBase(component)
{
    const auto buffers = std::make_shared<BufferMap>();
    batches_.reserve(component.GetMeshSections().size());
    for (const auto& [index, section] : component.GetMeshSections())
    {
        const std::uint32_t id = section.Geometry->GetUniqueID();
        // The first section of a geometry finds a null pointer here and fills the buffer; later
        // ones share it. Three sections over two geometries give three batches and two buffers.
        std::unique_ptr<Buffer>& buffer = (*buffers)[id];
        if (!buffer)
        {
            buffer = std::make_unique<Buffer>(GetFeatureLevel(), component.GetVertexFactoryType());
            buffer->Create(*section.Geometry);
        }
        Batch batch = {FindMaterial({&component}, index), id, -1, section.FirstPrimitiveIndex,
                       section.NumTriangles};
        // Comes before the batch is stored, as it takes a reference and may change the batch,
        // whose segment is still -1.
        buffer->AddBatch(batch);
        batches_.push_back(std::move(batch));
    }
    for (const auto& [id, buffer] : *buffers)
        buffer->Rebuild();
    buffers_ = buffers;
}

std::size_t SceneProxy::GetMemoryFootprint() const
{
    std::size_t size = sizeof *this + batches_.capacity() * sizeof(Batch);
    // The map holds only pointers, so the buffers' own size is added, and then what they have
    // allocated.
    for (const BufferMap::value_type& element : *buffers_)
        size += sizeof element + sizeof(Buffer) + element.second->GetAllocatedSize();
    return size;
}

// Makes one instance for each buffer that rays can hit, with a mesh for each batch that has a
// segment in it. The meshes come in the order in which the constructor passed the batches to
// AddBatch.
void SceneProxy::GetDynamicRayTracingInstances(FRayTracingMaterialGatheringContext& context,
                                               std::vector<FRayTracingInstance>& instances) const
{
    for (const auto& [id, buffer] : *buffers_)
    {
        if (!buffer->GetRayTracingGeometry())
            continue;
        FRayTracingInstance instance{.Geometry = buffer->GetRayTracingGeometry(),
                                     .InstanceTransforms = {GetUniforms().localToWorld},
                                     .Materials = {}};
        for (const Batch& batch : batches_)
        {
            if (batch.GeometryIndex != id || batch.SegmentIndex == -1)
                continue;
            FMeshBatch mesh = MakeMeshBatch(batch, *buffer);
            mesh.MaterialRenderProxy = batch.Material;
            mesh.SegmentIndex = batch.SegmentIndex;
            mesh.CastRayTracedShadow = IsShadowCast(context.GetReferenceView());
            instance.Materials.push_back(std::move(mesh));
        }
        if (buffer->GetVertexFactoryType() == EKelvorVertexFactory::local)
        {
            // Covers the whole buffer and not just the batches above: 300 indices make 100
            // triangles. It has to come before the instance is moved away, as it reads the
            // instance's materials.
            context.AddDynamicGeometryUpdate(
                {.MeshBatches = instance.Materials,
                 .NumVertices = buffer->GetNumVertices(),
                 .VertexBufferSize = static_cast<std::uint32_t>(buffer->GetNumVertices() * sizeof(FVector3f)),
                 .NumTriangles = buffer->GetNumIndices() / 3,
                 .Geometry = buffer->GetRayTracingGeometry()});
        }
        context.SetOwner(instance, *this);
        instances.push_back(std::move(instance));
    }
}

AdjointSceneProxy::AdjointSceneProxy(const UKelvorAdjointMeshComponent& component,
                                     const UKelvorMeshComponent& guide)
    : SceneProxyBase(component)
{
    // The cast relies on the guide's proxy being a SceneProxy. Without a proxy the buffers stay
    // null, and nothing is drawn until SetGuide brings some.
    if (const auto* const proxy = static_cast<const SceneProxy*>(guide.GetSceneProxy()))
        buffers_ = proxy->GetBuffers();
    batches_.reserve(guide.GetMeshSections().size());
    for (const auto& [index, section] : guide.GetMeshSections())
    {
        if (!IsLive(section.Geometry))
            continue;
        // The segment stays -1, as this proxy gives no ray-tracing instances.
        batches_.push_back({FindMaterial({&component, &guide}, index), section.Geometry->GetUniqueID(), -1,
                            section.FirstPrimitiveIndex, section.NumTriangles});
    }
}

// Leaves out the buffers, which the guide's proxy counts already.
std::size_t AdjointSceneProxy::GetMemoryFootprint() const
{
    return sizeof *this + batches_.capacity() * sizeof(Batch);
}

// The command keeps its own reference to the map, so the buffers last until it runs even if the
// guide's proxy is gone by then. It also holds a bare pointer to this proxy, which must therefore
// outlive it. The old map is let go inside the command, on the render thread, where buffers have
// to be destroyed.
void AdjointSceneProxy::SetGuide(const SceneProxy* guide)
{
    setGuide.Enqueue([this, buffers = guide ? guide->GetBuffers() : nullptr](FRHICommandList&)
                     { buffers_ = buffers; });
}

} // namespace orvan::kelvor
