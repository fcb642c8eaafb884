/*
 * Tests how primitive components reach the drawn frame through their scene proxies. The test
 * component creates a proxy that submits one empty batch for each view that shows it, so the
 * number of draw calls tells which components are drawn. The tests change components, run a frame
 * and look into the FDrawnFrame that the scene hands out. A global counter follows the proxies,
 * and the fixture expects it to be zero once the world is destroyed and garbage is collected.
 */
#include "engine/object/declare.hpp"
#include "engine/render/command.hpp"
#include "engine/render/scene_proxy.hpp"
#include "engine/world/frame.hpp"
#include "engine/world/world.hpp"

#include <gtest/gtest.h>

#include <atomic>

namespace
{

std::atomic<int> livingProxies = 0;

/// Draws one batch without triangles in each view.
class FTestProxy : public FPrimitiveSceneProxy
{
public:
    explicit FTestProxy(const UPrimitiveComponent& component) : FPrimitiveSceneProxy(component)
    {
        ++livingProxies;
    }

    ~FTestProxy() override { --livingProxies; }

    std::size_t GetTypeHash() const override { return 1; }

    void GetDynamicMeshElements(const FSceneViewFamily& family, std::uint32_t visibilityMap,
                                FMeshElementCollector& collector) const override
    {
        FMeshBatch batch;
        batch.PrimitiveUniforms = GetUniforms();
        for (std::uint32_t view = 0; view < family.views.size(); ++view)
        {
            // Bit n of the map stands for view n: a map of binary 10 adds the batch to view 1
            // alone.
            if (visibilityMap & 1u << view)
                collector.AddMesh(view, batch);
        }
    }

    FPrimitiveViewRelevance GetViewRelevance(const FSceneView& view) const override
    {
        return {.bDrawRelevance = IsShown(view), .bDynamicRelevance = true};
    }

    std::size_t GetMemoryFootprint() const override { return sizeof *this; }
};

class UTestPrimitive : public UPrimitiveComponent
{
public:
    static const UClass& StaticClass()
    {
        static const UClass type =
            declare::Class<UTestPrimitive, UPrimitiveComponent>({"/Script/Test", "scene"}, "TestPrimitive");
        return type;
    }

    std::unique_ptr<FPrimitiveSceneProxy> CreateSceneProxy() override
    {
        return std::make_unique<FTestProxy>(*this);
    }
};

class Scene : public testing::Test
{
protected:
    ~Scene() override
    {
        // LosesComponentsThatGo ends while the render thread is still paused, and that state is
        // global.
        FRenderThread::Resume();
        if (IsLive(&world))
            world.DestroyWorld();
        CollectGarbage();
        EXPECT_EQ(livingProxies, 0);
    }

    UTestPrimitive* Add()
    {
        auto* const component = NewObject<UTestPrimitive>(world.SpawnActor<AActor>());
        component->RegisterComponent();
        return component;
    }

    const FDrawnFrame& Run()
    {
        RunFrame(0.01);
        frame = world.scene->GetDrawnFrame();
        return *frame;
    }

    UWorld& world = UWorld::CreateWorld(EWorldType::Game);
    // Shares ownership of the last drawn frame, so the reference that Run returns stays valid
    // until the next Run.
    std::shared_ptr<const FDrawnFrame> frame;
};

TEST_F(Scene, DrawsComponentsWhereTheyStand)
{
    UTestPrimitive& component = *Add();
    EXPECT_TRUE(component.IsRenderStateDirty());
    EXPECT_EQ(Run().drawCalls.size(), 1u);
    const FPrimitiveSceneProxy* const proxy = component.GetSceneProxy();

    component.SetWorldTransform({.translation = {1, 2, 3}});
    EXPECT_TRUE(component.IsRenderTransformDirty());
    FPrimitiveUniforms uniforms = Run().drawCalls.at(0).batch.PrimitiveUniforms;
    EXPECT_EQ(uniforms.localToWorld.translation, (FVector{1, 2, 3}));
    // The first frame drew the component at the origin, so that is its previous place now. In the
    // next frame nothing moves, and both transforms are equal.
    EXPECT_EQ(uniforms.previousLocalToWorld, FTransform());
    EXPECT_EQ(uniforms.worldBounds.origin, (FVector{1, 2, 3}));
    EXPECT_EQ(component.GetSceneProxy(), proxy);
    uniforms = Run().drawCalls.at(0).batch.PrimitiveUniforms;
    EXPECT_EQ(uniforms.previousLocalToWorld, uniforms.localToWorld);
    EXPECT_EQ(frame->number, GFrameNumber);
}

TEST_F(Scene, HidesComponentsFromViews)
{
    const std::uint32_t first = Add()->GetUniqueID();
    const std::uint32_t second = Add()->GetUniqueID();
    world.scene->viewFamily.views = {{}, {.hiddenComponents = {first}}};
    Run();
    // View 0 shows both components and view 1 only the second, which makes 2 + 1 = 3 calls. The
    // one at index 2 belongs to view 1.
    ASSERT_EQ(frame->drawCalls.size(), 3u);
    EXPECT_EQ(frame->drawCalls[2].component, second);
    EXPECT_EQ(frame->drawCalls[2].view, 1u);
}

TEST_F(Scene, LosesComponentsThatGo)
{
    UTestPrimitive* const components[] = {Add(), Add(), Add(), Add()};
    Run();
    FRenderThread::Pause();
    RunFrame(0.01);
    components[0]->DestroyComponent();
    components[1]->UnregisterComponent();
    components[2]->MarkRenderStateDirty();
    components[3]->MarkAsGarbage();
    EXPECT_EQ(components[1]->GetSceneProxy(), nullptr);
    CollectGarbage();
    // Component 0 is destroyed, 1 unregistered and 3 garbage. Only 2 is left, with a new proxy.
    // Registering 1 again makes it two.
    EXPECT_EQ(Run().drawCalls.size(), 1u);
    components[1]->RegisterComponent();
    EXPECT_EQ(Run().drawCalls.size(), 2u);
    world.scene = nullptr; // drawn no more
    // This component is still registered, but its scene is gone. Destroying it and running a frame
    // must work all the same.
    components[1]->DestroyComponent();
    RunFrame(0.01);
}

} // namespace
