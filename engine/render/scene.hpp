#pragma once

#include "engine/core/math.hpp"
#include "engine/render/resource.hpp"

#include <cstdint>
#include <memory>
#include <vector>

class FPrimitiveSceneProxy;
struct FDrawnFrame;
struct FMaterialRenderProxy;

struct FWind
{
    FVector direction = {0, 0, 0};
    float speed = 0;
    float minGust = 0;
    float maxGust = 0;
};

/// One look at a scene.
struct FSceneView
{
    /// The numbers of components that aren't shown in it.
    std::vector<std::uint32_t> hiddenComponents;
};

/// All looks that are drawn together, and how.
struct FSceneViewFamily
{
    /// Up to 32.
    std::vector<FSceneView> views = {FSceneView()};
    bool isWireframe = false;
    /// Without them it is drawn as usual, wireframe or not.
    bool allowsDebugViewModes = true;
    /// May be missing.
    std::shared_ptr<const FMaterialRenderProxy> wireframeMaterial;
};

/// What is drawn of a world. Nobody sees it: each frame is kept as a record of its draw calls.
///
///     RunFrame(0.01);
///     for (const FDrawCall& call : world.scene->GetDrawnFrame()->drawCalls) // engine/render/scene_proxy.hpp
///         Paint(call.batch.GetStreams().PositionComponent.Read<FVector3f>(call.batch.GetVertex(0)));
///
/// Each batch also has its material, where its component stands, and the range of its triangles.
class FScene
{
public:
    FScene();

    /// What the last frame drew, once the render thread has finished it. Its buffers aren't copies: read them
    /// before the next frame, and before new data is streamed into a mesh.
    std::shared_ptr<const FDrawnFrame> GetDrawnFrame() const;

    // The engine calls these.

    void AddPrimitive(FPrimitiveSceneProxy& proxy);
    void RemovePrimitive(FPrimitiveSceneProxy& proxy);
    void Draw();

    FWind wind; // the same everywhere
    ERHIFeatureLevel featureLevel = ERHIFeatureLevel::SM5;
    FSceneViewFamily viewFamily;

private:
    struct FState;

    /// The render thread's.
    std::shared_ptr<FState> state_;
    std::size_t primitives_ = 0;
    bool isEmptied_ = true;
};
