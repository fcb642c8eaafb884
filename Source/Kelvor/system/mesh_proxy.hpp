#pragma once

#include "Source/Kelvor/system/mesh_buffer.hpp"
#include "engine/core/containers.hpp"

namespace orvan::kelvor
{

/// By the numbers of their geometries' objects. Each buffer stays at its address, as commands refer to it.
using BufferMap = TMap<std::uint32_t, std::unique_ptr<Buffer>>;

/// Draws sections with their buffers.
class SceneProxyBase : public FPrimitiveSceneProxy
{
public:
    std::size_t GetTypeHash() const override;
    void GetDynamicMeshElements(const FSceneViewFamily& family, std::uint32_t visibilityMap,
                                FMeshElementCollector& collector) const override;
    FPrimitiveViewRelevance GetViewRelevance(const FSceneView& view) const override;

    bool CanBeOccluded() const override { return !materialRelevance_.disablesDepthTest; }

protected:
    explicit SceneProxyBase(const UMeshComponent& component);

    /// All of a batch but for its material.
    FMeshBatch MakeMeshBatch(const Batch& batch, const Buffer& buffer) const;

    std::vector<Batch> batches_;
    /// None while there is nothing to draw with.
    std::shared_ptr<const BufferMap> buffers_;

private:
    FMaterialRelevance materialRelevance_;
};

/// Draws a mesh component. It fills a buffer for each of its geometries.
class SceneProxy : public SceneProxyBase
{
public:
    /// The sections must be valid.
    explicit SceneProxy(const UKelvorMeshComponent& component);

    std::size_t GetMemoryFootprint() const override;

    bool IsRayTracingRelevant() const override { return true; }

    bool HasRayTracingRepresentation() const override { return true; }

    void GetDynamicRayTracingInstances(FRayTracingMaterialGatheringContext& context,
                                       std::vector<FRayTracingInstance>& instances) const override;

    /// Never changed, and so for any thread.
    const std::shared_ptr<const BufferMap>& GetBuffers() const { return buffers_; }
};

/// Draws a mesh component's sections for another component, with the buffers of the former.
class AdjointSceneProxy : public SceneProxyBase
{
public:
    AdjointSceneProxy(const UKelvorAdjointMeshComponent& component, const UKelvorMeshComponent& guide);

    std::size_t GetMemoryFootprint() const override;

    /// Draws with those of the guide's new proxy, or with none, after all that was queued before. For the
    /// game thread.
    void SetGuide(const SceneProxy* guide);
};

} // namespace orvan::kelvor
