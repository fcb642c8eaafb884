#pragma once

#include "engine/core/color.hpp"
#include "engine/render/scene.hpp"
#include "engine/render/vertex_factory.hpp"
#include "engine/world/mesh_component.hpp"

#include <optional>

// How components are drawn: each has a proxy on the render thread, which is asked for its draw calls in each
// frame, and the frame keeps them.

/// A material as draw calls refer to it.
struct FMaterialRenderProxy
{
    /// To be followed on the game thread only.
    TWeakObjectPtr<UMaterialInterface> material;
    /// A colour to use in place of the material's own.
    std::optional<FLinearColor> color;
};

/// Where a component stands and how it is lit.
struct FPrimitiveUniforms
{
    FTransform localToWorld;
    /// Of the last frame.
    FTransform previousLocalToWorld;
    FBoxSphereBounds worldBounds;
    FBoxSphereBounds localBounds;
    bool receivesDecals = false;
    bool hasPrecomputedVolumetricLighting = false;
    bool outputsVelocity = false;
};

/// Triangles to be drawn together, with all that they need.
struct FMeshBatch
{
    std::shared_ptr<const FVertexFactory> VertexFactory;
    std::shared_ptr<const FMaterialRenderProxy> MaterialRenderProxy;
    bool bWireframe = false;
    bool ReverseCulling = false;

    FBufferRHIRef IndexBuffer; // 32-bit
    std::uint32_t FirstIndex = 0;
    std::uint32_t NumPrimitives = 0;
    std::uint32_t MinVertexIndex = 0;
    std::uint32_t MaxVertexIndex = 0;
    FPrimitiveUniforms PrimitiveUniforms;
    /// Of geometry caches.
    std::shared_ptr<FGeometryCacheVertexFactoryUserData> VertexFactoryUserData;

    // Of ray tracing.
    std::int32_t SegmentIndex = 0;
    bool CastRayTracedShadow = false;

    /// The vertex at a corner; there are three for each triangle.
    std::uint32_t GetVertex(std::size_t corner) const;

    FVertexStreams GetStreams() const { return VertexFactory->GetStreams(VertexFactoryUserData.get()); }
};

/// In which parts of drawing a view a component takes part.
struct FPrimitiveViewRelevance
{
    bool bDrawRelevance = false;
    bool bShadowRelevance = false;
    bool bDynamicRelevance = false;
    bool bRenderInMainPass = false;
    bool bRenderCustomDepth = false;
    bool bUsesLightingChannels = false;
    bool bTranslucentSelfShadow = false;
    bool bOpaque = false;
    bool bVelocityRelevance = false;

    friend bool operator==(const FPrimitiveViewRelevance&, const FPrimitiveViewRelevance&) = default;
};

struct FDrawCall
{
    /// Its object's number.
    std::uint32_t component;
    std::uint32_t view;
    FPrimitiveViewRelevance relevance;
    FMeshBatch batch;
};

/// A component's geometry as rays meet it.
struct FRayTracingInstance
{
    std::uint32_t component = 0;
    std::shared_ptr<const FRHIRayTracingGeometry> Geometry;
    std::vector<FTransform> InstanceTransforms;
    /// One for each segment of the geometry that is to be hit.
    std::vector<FMeshBatch> Materials;
};

/// Asks for a ray-tracing geometry to follow what a vertex factory makes of its vertices.
struct FRayTracingDynamicGeometryUpdateParams
{
    std::vector<FMeshBatch> MeshBatches;
    std::uint32_t NumVertices = 0;
    std::uint32_t VertexBufferSize = 0;
    std::uint32_t NumTriangles = 0;
    std::shared_ptr<const FRHIRayTracingGeometry> Geometry;
    bool bApplyWorldPositionOffset = true;
};

struct FDrawnFrame
{
    std::uint32_t number = 0;
    std::vector<FDrawCall> drawCalls;
    std::vector<FRayTracingInstance> rayTracingInstances;
    std::vector<FRayTracingDynamicGeometryUpdateParams> rayTracingUpdates;
};

/// Takes a component's draw calls.
class FMeshElementCollector
{
public:
    FMeshElementCollector(FDrawnFrame& frame, std::uint32_t component,
                          std::span<const FPrimitiveViewRelevance> relevances)
        : frame_(frame), component_(component), relevances_(relevances)
    {
    }

    void AddMesh(std::uint32_t view, FMeshBatch batch)
    {
        frame_.drawCalls.push_back({component_, view, relevances_[view], std::move(batch)});
    }

private:
    FDrawnFrame& frame_;
    std::uint32_t component_;
    std::span<const FPrimitiveViewRelevance> relevances_;
};

/// What a component needs to know when it is asked for its ray-tracing instances.
class FRayTracingMaterialGatheringContext
{
public:
    FRayTracingMaterialGatheringContext(FDrawnFrame& frame, const FSceneView& referenceView)
        : frame_(frame), referenceView_(referenceView)
    {
    }

    const FSceneView& GetReferenceView() const { return referenceView_; }

    /// Notes whose instance it is.
    void SetOwner(FRayTracingInstance& instance, const FPrimitiveSceneProxy& proxy) const;

    void AddDynamicGeometryUpdate(FRayTracingDynamicGeometryUpdateParams update)
    {
        frame_.rayTracingUpdates.push_back(std::move(update));
    }

private:
    FDrawnFrame& frame_;
    const FSceneView& referenceView_;
};

/// Draws a registered component. Made on the game thread, and from then on the render thread's.
class FPrimitiveSceneProxy
{
public:
    explicit FPrimitiveSceneProxy(const UPrimitiveComponent& component);
    FPrimitiveSceneProxy(const FPrimitiveSceneProxy&) = delete;
    FPrimitiveSceneProxy& operator=(const FPrimitiveSceneProxy&) = delete;
    virtual ~FPrimitiveSceneProxy() = default;

    /// The same for all proxies of a kind, and no other.
    virtual std::size_t GetTypeHash() const = 0;

    /// Gives the collector the draw calls for each view whose bit is set.
    virtual void GetDynamicMeshElements(const FSceneViewFamily& family, std::uint32_t visibilityMap,
                                        FMeshElementCollector& collector) const = 0;

    virtual FPrimitiveViewRelevance GetViewRelevance(const FSceneView& view) const = 0;

    virtual bool CanBeOccluded() const { return true; }

    /// In bytes, with all that it has allocated.
    virtual std::size_t GetMemoryFootprint() const = 0;

    virtual bool IsRayTracingRelevant() const { return false; }

    virtual bool HasRayTracingRepresentation() const { return false; }

    virtual void GetDynamicRayTracingInstances(FRayTracingMaterialGatheringContext&,
                                               std::vector<FRayTracingInstance>&) const
    {
    }

    ERHIFeatureLevel GetFeatureLevel() const { return featureLevel_; }

    std::uint32_t GetComponentId() const { return componentId_; }

    const FPrimitiveUniforms& GetUniforms() const { return uniforms_; }

    const FRenderSettings& GetSettings() const { return settings_; }

    bool IsShown(const FSceneView& view) const;

    bool IsShadowCast(const FSceneView& view) const { return settings_.castsShadow && IsShown(view); }

    /// Takes the component's new place. The engine calls it.
    void SetTransform(const FTransform& localToWorld, const FBoxSphereBounds& worldBounds,
                      const FBoxSphereBounds& localBounds);

    /// Lets the next frame know where this one was. The engine calls it.
    void EndFrame() { uniforms_.previousLocalToWorld = uniforms_.localToWorld; }

protected:
    /// Its vertices may move while the component stands still.
    void SetAlwaysHasVelocity() { uniforms_.outputsVelocity = true; }

private:
    ERHIFeatureLevel featureLevel_;
    std::uint32_t componentId_;
    FRenderSettings settings_;
    FPrimitiveUniforms uniforms_;
};
