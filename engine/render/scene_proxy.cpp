/*
 * Reads indices for recorded draw calls and keeps a proxy's own copy of its component's settings
 * and place, so that drawing needn't ask the component.
 */
#include "engine/render/scene_proxy.hpp"

#include <algorithm>

// `corner` counts from the batch's first index: with `FirstIndex` 6, corner 4 is index 10, at
// bytes 40 to 43.
std::uint32_t FMeshBatch::GetVertex(std::size_t corner) const
{
    std::uint32_t vertex;
    const std::size_t position = (FirstIndex + corner) * sizeof vertex;
    assert(position + sizeof vertex <= IndexBuffer->bytes.size());
    std::memcpy(&vertex, IndexBuffer->bytes.data() + position, sizeof vertex);
    return vertex;
}

void FRayTracingMaterialGatheringContext::SetOwner(FRayTracingInstance& instance,
                                                   const FPrimitiveSceneProxy& proxy) const
{
    instance.component = proxy.GetComponentId();
}

// The component must be in a scene. Both transforms start out equal, so the first frame shows no
// movement. `settings_` is declared before `uniforms_`, which reads it.
FPrimitiveSceneProxy::FPrimitiveSceneProxy(const UPrimitiveComponent& component)
    : featureLevel_(component.GetScene()->featureLevel),
      componentId_(component.GetUniqueID()),
      settings_(component.renderSettings),
      uniforms_{.localToWorld = component.GetComponentTransform(),
                .previousLocalToWorld = component.GetComponentTransform(),
                .worldBounds = component.bounds,
                .localBounds = component.CalcBounds({}),
                .receivesDecals = settings_.receivesDecals,
                .hasPrecomputedVolumetricLighting = settings_.hasPrecomputedVolumetricLighting}
{
}

bool FPrimitiveSceneProxy::IsShown(const FSceneView& view) const
{
    return settings_.isVisible &&
           std::ranges::find(view.hiddenComponents, componentId_) == view.hiddenComponents.end();
}

// Leaves the previous transform alone: after two moves between frames it still tells where the
// last frame drew the component, until `EndFrame` catches up.
void FPrimitiveSceneProxy::SetTransform(const FTransform& localToWorld, const FBoxSphereBounds& worldBounds,
                                        const FBoxSphereBounds& localBounds)
{
    uniforms_.localToWorld = localToWorld;
    uniforms_.worldBounds = worldBounds;
    uniforms_.localBounds = localBounds;
}
