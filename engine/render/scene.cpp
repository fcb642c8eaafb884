/*
 * Keeps a world's list of proxies and turns it into a record of draw calls. The game thread counts
 * the proxies and queues commands; the list and the last frame belong to a shared state that these
 * commands change on the render thread. Each command holds that state, so it may outlive the
 * scene.
 */
#include "engine/render/scene.hpp"

#include "engine/render/command.hpp"
#include "engine/render/scene_proxy.hpp"

#include <algorithm>

namespace
{

FRenderCommand addPrimitive("AddPrimitive");
FRenderCommand removePrimitive("RemovePrimitive");
FRenderCommand drawScene("DrawScene");

void DrawPrimitive(const FPrimitiveSceneProxy& proxy, const FSceneViewFamily& family, FDrawnFrame& frame)
{
    std::uint32_t visibilityMap = 0;
    std::vector<FPrimitiveViewRelevance> relevances;
    for (const FSceneView& view : family.views)
    {
        relevances.push_back(proxy.GetViewRelevance(view));
        // Bit n stands for view n: if the first and third of three views are relevant, the map is
        // 5.
        if (relevances.back().bDrawRelevance && relevances.back().bDynamicRelevance)
            visibilityMap |= 1u << (relevances.size() - 1);
    }
    // Made after the loop, as the collector keeps a span of `relevances`, which growing would
    // leave dangling.
    FMeshElementCollector collector(frame, proxy.GetComponentId(), relevances);
    if (visibilityMap != 0)
        proxy.GetDynamicMeshElements(family, visibilityMap, collector);
    if (IsRayTracingEnabled() && !family.views.empty() && proxy.IsRayTracingRelevant() &&
        proxy.HasRayTracingRepresentation())
    {
        FRayTracingMaterialGatheringContext context(frame, family.views.front());
        proxy.GetDynamicRayTracingInstances(context, frame.rayTracingInstances);
    }
}

} // namespace

struct FScene::FState
{
    std::vector<FPrimitiveSceneProxy*> primitives;
    std::shared_ptr<const FDrawnFrame> drawnFrame = std::make_shared<FDrawnFrame>();

    void Draw(const FSceneViewFamily& family)
    {
        // A new frame each time, so one that a caller still holds keeps its lists.
        const auto frame = std::make_shared<FDrawnFrame>();
        frame->number = FRenderThread::frameNumber;
        for (FPrimitiveSceneProxy* const proxy : primitives)
        {
            DrawPrimitive(*proxy, family, *frame);
            proxy->EndFrame();
        }
        drawnFrame = frame;
    }
};

FScene::FScene() : state_(std::make_shared<FState>())
{
    viewFamily.wireframeMaterial = UMaterial::GetWireframeMaterial().GetRenderProxy();
}

std::shared_ptr<const FDrawnFrame> FScene::GetDrawnFrame() const
{
    FRenderThread::Flush();
    return state_->drawnFrame;
}

void FScene::AddPrimitive(FPrimitiveSceneProxy& proxy)
{
    ++primitives_;
    // The proxy is held by reference and must live until the command that removes it has run.
    addPrimitive.Enqueue([state = state_, &proxy](FRHICommandList&) { state->primitives.push_back(&proxy); });
}

void FScene::RemovePrimitive(FPrimitiveSceneProxy& proxy)
{
    --primitives_;
    removePrimitive.Enqueue([state = state_, &proxy](FRHICommandList&)
                            { std::erase(state->primitives, &proxy); });
}

// When the last proxy is removed, `isEmptied_` is still false, so one empty frame is drawn and
// replaces the old picture; the next call returns early.
void FScene::Draw()
{
    // Worlds that show nothing cost nothing, once that has been drawn.
    if (primitives_ == 0 && std::exchange(isEmptied_, true))
        return;
    isEmptied_ = primitives_ == 0;
    drawScene.Enqueue([state = state_, family = viewFamily](FRHICommandList&) { state->Draw(family); });
}
