/*
 * Follows a mesh from the numeric arrays of a geometry to the draw calls of a frame and checks
 * what arrives there. The fixture owns a world with one actor and one registered component; tests
 * give it sections, stream changed arrays into them, run a frame and read heights, materials,
 * buffers and bounds back from it. Adjoints are further components that draw the sections of the
 * one they are adjoined to, their guide. Render features and the pause of the render thread are
 * global state, which has to be put back after a test.
 */
#include "Source/Kelvor/system/mesh.hpp"

#include "engine/object/class.hpp"
#include "engine/render/command.hpp"
#include "engine/render/scene_proxy.hpp"
#include "engine/world/frame.hpp"
#include "engine/world/world.hpp"

#include <gtest/gtest.h>

namespace
{

using Geometry = UKelvorNumericGeometry;

/// A square of four vertices and two triangles at a height, with normals, tangents and one set of texture
/// coordinates.
Geometry* MakeSquare(float height = 0)
{
    // The root keeps the square through garbage collections while a test holds it by a bare
    // pointer. ~Mesh releases every geometry, so callers need not.
    auto* const square = NewObject<Geometry>();
    square->AddToRoot();
    square->vertices = {0, 0, height, 1, 0, height, 0, 1, height, 1, 1, height};
    square->triangles = {0, 1, 2, 2, 1, 3};
    square->normals = {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1};
    square->tangents = {1, 0, 0, -1, 1, 0, 0, 1, 1, 0, 0, 1, 1, 0, 0, 1};
    square->uv0s = {0, 0, 1, 0, 0, 1, 1, 1};
    square->bounds = {{0.5, 0.5, height}, {0.5, 0.5, 0}, 1};
    return square;
}

float ReadHeight(const FDrawCall& call, std::size_t corner = 0)
{
    // A corner counts within the triangles of this call; GetVertex turns it into a vertex number,
    // which picks the position. By default a test sees just the first corner, so that is the one
    // it has to change.
    return call.batch.GetStreams().PositionComponent.Read<FVector3f>(call.batch.GetVertex(corner)).z;
}

/// A component in a world, driven by calls by name as scripts make them.
class Mesh : public testing::Test
{
protected:
    Mesh() { component->RegisterComponent(); }

    ~Mesh() override
    {
        // A test may end with the render thread paused or ray tracing on, by a failed ASSERT or
        // because it never turns them back. Both are put back here for the next test.
        FRenderThread::Resume();
        GRHI::supportsRayTracing = false;
        world.DestroyWorld();
        ForEachObject(
            [](UObject& object)
            {
                if (Cast<Geometry>(&object))
                    object.RemoveFromRoot();
            });
        CollectGarbage();
    }

    bool Create(std::int32_t section, Geometry* geometry)
    {
        return CallFunction<bool>(component, "CreateMeshSection", section, geometry);
    }

    // The answer tells whether the component took the update, not whether it will be drawn:
    // updates that find no room are dropped although true came back.
    bool Stream(Geometry* geometry)
    {
        return CallFunction<bool>(component, "StreamMeshGeometry", geometry, true, true, true, true, true);
    }

    // Runs one frame and holds on to its record. The returned reference, and whatever is read
    // through frame, is good until the next Draw puts another record in its place.
    const std::vector<FDrawCall>& Draw()
    {
        RunFrame(0.01);
        frame = world.scene->GetDrawnFrame();
        return frame->drawCalls;
    }

    UKelvorAdjointMeshComponent* AddAdjoint()
    {
        auto* const adjoint = NewObject<UKelvorAdjointMeshComponent>(actor);
        adjoint->RegisterComponent();
        return adjoint;
    }

    UWorld& world = UWorld::CreateWorld(EWorldType::Game);
    AActor* const actor = world.SpawnActor<AActor>();
    UKelvorMeshComponent* component = NewObject<UKelvorMeshComponent>(actor);
    std::shared_ptr<const FDrawnFrame> frame;
};

class MeshOfType : public Mesh, public testing::WithParamInterface<const char*>
{
protected:
    MeshOfType() { CallFunction(component, "SetVertexFactoryType", GetParam()); }
};

INSTANTIATE_TEST_SUITE_P(, MeshOfType, testing::Values("geoCache", "local"));

TEST_F(Mesh, TakesOnlySectionsThatExist)
{
    struct Case
    {
        std::int32_t first, count;
        bool isValid;
    };

    Geometry* const square = MakeSquare();
    // The first number counts entries of triangles, of which there are 6; the second counts
    // triangles. From entry 1 a triangle takes 1 to 3, which is allowed; from 4 it would need
    // entry 6, one past the end. An empty section still has to begin below 6. -1 is accepted from
    // 0 but not from 3, and 0x7fffffff times three does not fit 32 bits. The last case is valid,
    // so section 7 exists afterwards.
    for (const Case& test :
         {Case{3, -1, false}, Case{3, 1, true}, Case{1, 1, true}, Case{4, 1, false}, Case{5, 0, true},
          Case{6, 0, false}, Case{-1, 1, false}, Case{0, 0x7fffffff, false}, Case{0, -1, true}})
    {
        EXPECT_EQ(CallFunction<bool>(component, "CreateMeshSection", 7, square, test.first, test.count),
                  test.isValid)
            << test.first << " " << test.count;
    }
    // The vertices are 0 to 3, so 4 points past them. New sections are refused, while section 7,
    // accepted before the change, still counts and is found out when it is drawn.
    square->triangles[5] = 4;
    EXPECT_FALSE(Create(1, square));
    EXPECT_FALSE(Create(1, nullptr));
    EXPECT_EQ(CallFunction<std::int32_t>(component, "GetNumSections"), 1);
    EXPECT_EQ(Draw().size(), 0u) << "a section that has become invalid hides them all";
    EXPECT_TRUE(CallFunction<bool>(component, "ClearMeshSection", 7));
    EXPECT_FALSE(CallFunction<bool>(component, "ClearMeshSection", 7));
}

TEST_P(MeshOfType, DrawsWhatIsStreamed)
{
    Geometry* const moving = MakeSquare();
    Geometry* const standing = MakeSquare(-1);
    auto* const material = NewObject<UMaterial>(actor);
    // Materials go by section number, not by order of creation: section 2 is created first and
    // gets the third entry, while section 0 finds null and falls back to the default material.
    component->overrideMaterials = {nullptr, nullptr, material};
    ASSERT_TRUE(Create(2, moving));
    ASSERT_TRUE(CallFunction<bool>(component, "CreateMeshSection", 0, moving, 3, 1));
    ASSERT_TRUE(Create(1, standing));
    UKelvorAdjointMeshComponent* const adjoint = AddAdjoint();
    adjoint->SetWorldTransform({.translation = {10, 0, 0}});
    ASSERT_TRUE(CallFunction<bool>(component, "Adjoin", adjoint));
    EXPECT_FALSE(Stream(moving)) << "it will be drawn anew anyway";
    Draw();
    const FPrimitiveSceneProxy* const proxy = component->GetSceneProxy();

    // Six calls are three sections for the component, then the same three for the adjoint. They
    // come in the order of creation, 2, 0, 1, so calls 2 and 5 are the standing square, which has
    // to stay at -1.
    for (int step = 1; step <= 100; ++step)
    {
        for (std::size_t vertex = 0; vertex < 4; ++vertex)
            moving->vertices[vertex * 3 + 2] = static_cast<float>(step);
        moving->bounds.origin.z = step;
        ASSERT_TRUE(Stream(moving));
        ASSERT_EQ(Draw().size(), 6u);
        for (const FDrawCall& call : frame->drawCalls)
        {
            const bool isStanding = &call == &frame->drawCalls[2] || &call == &frame->drawCalls[5];
            ASSERT_EQ(ReadHeight(call), isStanding ? -1 : step);
        }
    }
    EXPECT_EQ(component->GetSceneProxy(), proxy);

    const FMeshBatch& first = frame->drawCalls[0].batch;
    EXPECT_EQ(first.MaterialRenderProxy->material.Get(), material);
    EXPECT_EQ(first.NumPrimitives, 2u);
    EXPECT_EQ(first.MaxVertexIndex, 3u);
    // After the last step the moving square lies at 100 and the standing one at -1, so the middle
    // of their common bounds is 99 / 2 = 49.5.
    EXPECT_EQ(first.PrimitiveUniforms.worldBounds.origin, (FVector{0.5, 0.5, 49.5}));
    const FMeshBatch& second = frame->drawCalls[1].batch;
    EXPECT_EQ(second.MaterialRenderProxy, UMaterial::GetDefaultMaterial().GetRenderProxy());
    // Section 0 begins at entry 3, where the triangle is 2, 1, 3, so its corner 2 is vertex 3. It
    // shares the index buffer with section 2 because both use one geometry.
    EXPECT_EQ(second.GetVertex(2), 3u);
    EXPECT_EQ(second.IndexBuffer, first.IndexBuffer);
    const FDrawCall& beside = frame->drawCalls[3];
    EXPECT_EQ(beside.component, adjoint->GetUniqueID());
    EXPECT_EQ(beside.batch.MaterialRenderProxy, first.MaterialRenderProxy);
    EXPECT_EQ(beside.batch.PrimitiveUniforms.localToWorld.translation, (FVector{10, 0, 0}));
    EXPECT_EQ(beside.batch.PrimitiveUniforms.worldBounds.origin, (FVector{10.5, 0.5, 49.5}));
    EXPECT_EQ(beside.batch.GetStreams().PositionComponent.buffer,
              first.GetStreams().PositionComponent.buffer);
}

TEST_P(MeshOfType, CatchesUpWhenItIsDrainedLate)
{
    Geometry* const square = MakeSquare();
    Create(0, square);
    CallFunction<bool>(component, "Adjoin", AddAdjoint());
    Draw();
    FRenderThread::Pause();
    // Heights 1 to 3 are kept waiting and 4 to 50 are dropped, so the oldest win, yet Stream
    // answers true each time.
    for (float height = 1; height <= 50; ++height)
    {
        square->vertices = MakeSquare(height)->vertices;
        EXPECT_TRUE(Stream(square));
        RunFrame(0.01);
    }
    EXPECT_EQ(ReadHeight(Draw()[0]), 3) << "three can wait, and the others were dropped";
    square->vertices = MakeSquare(51)->vertices;
    Stream(square);
    EXPECT_EQ(ReadHeight(Draw()[0]), 51);
    EXPECT_EQ(ReadHeight(frame->drawCalls.at(1)), 51);

    // The update to 52 may still be waiting when its component is destroyed and collected, as the
    // render thread has been paused since before the loop. The adjoint outlives its guide.
    square->vertices = MakeSquare(52)->vertices;
    Stream(square);
    RunFrame(0.01);
    component->DestroyComponent();
    CollectGarbage();
    EXPECT_EQ(Draw().size(), 0u) << "the other one has nothing to draw with";
}

TEST_F(Mesh, StreamsWhileTheRenderThreadWorks)
{
    Geometry* const square = MakeSquare();
    Create(0, square);
    CallFunction<bool>(component, "Adjoin", AddAdjoint());
    RunFrame(0.01);
    // A frame follows just every third update, so several pile up, and the array is written again
    // as soon as Stream returns. Steps 499, 999, 1499 and 1999 replace the component while work
    // for the old one may still be waiting.
    for (int step = 0; step < 2000; ++step)
    {
        square->vertices[2] = static_cast<float>(step);
        Stream(square);
        if (step % 3 == 0)
            RunFrame(0.01);
        if (step % 500 == 499)
        {
            component->DestroyComponent();
            component = NewObject<UKelvorMeshComponent>(actor);
            component->RegisterComponent();
            Create(0, square);
            RunFrame(0.01);
        }
    }
    Draw();
    // Entry 2 is the z of vertex 0, which ReadHeight looks at. 5000 lies outside the loop's 0 to
    // 1999, so an old value cannot pass for it.
    square->vertices[2] = 5000;
    Stream(square);
    EXPECT_EQ(ReadHeight(Draw().at(0)), 5000);
}

TEST_P(MeshOfType, PacksAllThatAGeometryHas)
{
    Geometry* const square = MakeSquare();
    // Each vertex has four scalars, which become red, green, blue and alpha. The expected bytes
    // fit 127 * s + 127 cut to a whole number: -1 gives 0, 0 gives 127, 1 gives 254, and 0.5 gives
    // 190.5, thus 190.
    square->scalars = {-1, 0, 1, 0.5f, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    TArray<float>* const uvs[] = {&square->uv0s, &square->uv1s, &square->uv2s, &square->uv3s};
    for (std::size_t sets = 0; sets <= 4; ++sets)
    {
        for (std::size_t set = 0; set < 4; ++set)
        {
            const auto value = static_cast<float>(set);
            *uvs[set] = set < sets ? TArray<float>{0, 0, 0, 0, value, 0.5f, 0, 0} : TArray<float>();
        }
        Create(0, square);
        const FVertexStreams streams = Draw().at(0).batch.GetStreams();
        EXPECT_EQ(streams.ColorComponent.Read<FColor>(0), (FColor{.B = 254, .G = 127, .R = 0, .A = 190}));
        EXPECT_EQ(streams.TangentBasisComponents[0].Read<FPackedNormal>(0),
                  FPackedNormal(orvan::numeric::Vector4{1, 0, 0, -1}));
        EXPECT_EQ(streams.TangentBasisComponents[1].Read<FPackedNormal>(3),
                  FPackedNormal(FVector3f{0, 0, 1}));
        std::vector<FVector2f> read;
        for (const FVertexStreamComponent& component : streams.TextureCoordinates)
        {
            // One component may carry two sets, the first in x and y, the second in z and w.
            // Reading both in turn brings the sets into one list, however they were packed.
            read.push_back(component.Read<FVector2f>(2));
            if (component.type == EVertexElementType::VET_Float4)
            {
                const auto both = component.Read<orvan::numeric::Vector4>(2);
                read.push_back({both.z, both.w});
            }
        }
        ASSERT_EQ(read.size(), sets);
        for (std::size_t set = 0; set < sets; ++set)
            EXPECT_EQ(read[set], (FVector2f{static_cast<float>(set), 0.5f}));
    }
}

TEST_F(Mesh, LetsShadersReadItsBuffers)
{
    CallFunction(component, "SetVertexFactoryType", "local");
    // The cast needs the local factory, hence the type set above. The result points into the
    // factory of the frame just drawn, so read it before calling again.
    const auto readData = [&]() -> const FLocalVertexFactory::FDataType&
    {
        Create(0, MakeSquare());
        const auto& factory = dynamic_cast<const FLocalVertexFactory&>(*Draw().at(0).batch.VertexFactory);
        EXPECT_STREQ(factory.GetDebugName(), "KelvorMeshBuffer");
        return factory.GetData();
    };
    const FLocalVertexFactory::FDataType& data = readData();
    EXPECT_EQ(data.NumTexCoords, 1);
    EXPECT_EQ(data.PositionComponentSRV.format, PF_R32_FLOAT);
    EXPECT_EQ(data.TextureCoordinatesSRV.stride, 8u);
    EXPECT_EQ(data.TangentsSRV.buffer, data.TangentBasisComponents[0].buffer);
    // The flag is global and ~Mesh does not touch it, so the test turns it on again itself.
    GRHI::supportsManualVertexFetch = false;
    EXPECT_EQ(readData().TangentsSRV.buffer, nullptr);
    GRHI::supportsManualVertexFetch = true;
}

TEST_P(MeshOfType, DropsWhatHasNoRoom)
{
    Geometry* const square = MakeSquare();
    const TArray<float> uvs = square->uv0s;
    square->normals.clear();
    square->tangents.clear();
    square->uv2s = uvs; // behind a missing set
    Create(0, square);
    Draw();
    const auto countUploads = [&]
    {
        const FVertexStreams streams = Draw().at(0).batch.GetStreams();
        return streams.ColorComponent.buffer->uploads + streams.TangentBasisComponents[0].buffer->uploads;
    };
    EXPECT_EQ(countUploads(), 0u);
    // uv1s is empty, so counting stops after uv0s, and uv2s is left out although it is filled.
    EXPECT_EQ(frame->drawCalls[0].batch.GetStreams().TextureCoordinates.size(), 1u);

    const Geometry& full = *MakeSquare();
    square->normals = full.normals;
    square->tangents = full.tangents;
    square->uv1s = uvs;
    square->scalars.resize(16);
    // Fifteen floats make five vertices, where the section was created with four. Stream still
    // answers true, but the upload counts have to stay at 0.
    square->vertices.resize(15, 9.f);
    EXPECT_TRUE(Stream(square));
    EXPECT_EQ(countUploads(), 0u);
    EXPECT_EQ(ReadHeight(frame->drawCalls[0]), 0);
}

TEST_F(Mesh, KnowsTheMotionOfVertices)
{
    Geometry* const square = MakeSquare();
    Create(0, square);
    Draw();
    // Gives the motion of vertex 0 in z: the height drawn now less the one in the motion buffer,
    // times the extension's x. Byte 8 is that z, behind two floats of 4 bytes. A factor of 0 means
    // rest, whatever the buffer holds.
    const auto readMotion = [&]
    {
        const FGeometryCacheVertexFactoryUserData& data = *Draw().at(0).batch.VertexFactoryUserData;
        float before;
        std::memcpy(&before, data.MotionBlurDataBuffer->bytes.data() + 8, sizeof before);
        const auto& parameters = data.UniformBuffer;
        EXPECT_EQ(parameters.MotionBlurPositionScale, 1 - parameters.MotionBlurDataExtension.x);
        return parameters.MotionBlurDataExtension.x * (ReadHeight(frame->drawCalls[0]) - before);
    };
    for (const float height : {1.f, 3.f})
    {
        square->vertices = MakeSquare(height)->vertices;
        // Streaming from a ticker puts the update inside the frame that readMotion runs. Returning
        // false removes the ticker after one call, so the later frames get no update.
        const auto stream = [&](float)
        {
            Stream(square);
            return false;
        };
        FTSTicker::GetCoreTicker().AddTicker(TWeakObjectPtr<UObject>(square), stream);
        EXPECT_EQ(readMotion(), height == 1 ? 1 : 2);
    }
    EXPECT_EQ(readMotion(), 2) << "the frame after the last update";
    // One frame without an update still shows the last motion, 3 - 1 = 2; the one after it has
    // come to rest.
    EXPECT_EQ(readMotion(), 0);

    square->vertices.resize(15);
    Stream(square); // is dropped
    EXPECT_EQ(readMotion(), 0);
    EXPECT_EQ(ReadHeight(frame->drawCalls[0]), 3);
}

TEST_F(Mesh, AdjointsFollowOneGuide)
{
    auto* const second = NewObject<UKelvorMeshComponent>(actor);
    second->RegisterComponent();
    Create(0, MakeSquare(1));
    Geometry* const other = MakeSquare(2);
    CallFunction<bool>(second, "CreateMeshSection", 0, other);
    UKelvorAdjointMeshComponent* const adjoint = AddAdjoint();
    // The squares lie at 1 and 2, so the height tells which guide is followed, and 0 means that
    // the adjoint was not drawn.
    const auto readAdjoint = [&]() -> float
    {
        for (const FDrawCall& call : Draw())
        {
            if (call.component == adjoint->GetUniqueID())
                return ReadHeight(call);
        }
        return 0;
    };
    EXPECT_EQ(readAdjoint(), 0);
    EXPECT_FALSE(CallFunction<bool>(component, "Disjoin", adjoint));
    EXPECT_TRUE(CallFunction<bool>(component, "Adjoin", adjoint));
    EXPECT_TRUE(CallFunction<bool>(component, "Adjoin", adjoint));
    EXPECT_EQ(adjoint->bounds, component->bounds);
    EXPECT_EQ(readAdjoint(), 1);
    EXPECT_TRUE(CallFunction<bool>(second, "Adjoin", adjoint));
    EXPECT_EQ(readAdjoint(), 2);

    // The first guide has no say any more.
    CallFunction(component, "ClearAllMeshSections");
    EXPECT_EQ(readAdjoint(), 2);
    EXPECT_FALSE(CallFunction<bool>(component, "Disjoin", adjoint));
    EXPECT_EQ(adjoint->bounds, second->bounds);
    component->DestroyComponent();
    EXPECT_EQ(readAdjoint(), 2);

    // The bond outlasts the guide's registration: the adjoint vanishes with it and returns without
    // being adjoined again.
    second->UnregisterComponent();
    EXPECT_EQ(readAdjoint(), 0);
    second->RegisterComponent();
    EXPECT_EQ(readAdjoint(), 2);
    // The square has no vertex 9. Marking the render state dirty has the sections looked at again,
    // and the adjoint disappears with its guide's.
    other->triangles[0] = 9;
    second->MarkRenderStateDirty();
    EXPECT_EQ(readAdjoint(), 0);
    other->triangles = {0, 1, 2}; // fewer than the adjoint knows of
    CallFunction<bool>(second, "CreateMeshSection", 0, other);
    EXPECT_EQ(readAdjoint(), 2);
    EXPECT_TRUE(CallFunction<bool>(second, "Disjoin", adjoint));
    EXPECT_FALSE(CallFunction<bool>(second, "Disjoin", adjoint));
    EXPECT_EQ(readAdjoint(), 0);
    EXPECT_EQ(adjoint->bounds, FBoxSphereBounds());
}

TEST_F(Mesh, DrawsWireframesAndMirrorImages)
{
    Create(0, MakeSquare());
    // The scales multiply to -1: one mirrored axis turns the winding of the triangles round, so
    // culling has to be reversed.
    component->SetWorldTransform({.scale = {-1, 1, 1}});
    component->renderSettings.lightingChannels = 2;
    world.scene->viewFamily.isWireframe = true;
    const FDrawCall call = Draw().at(0);
    EXPECT_TRUE(call.batch.ReverseCulling);
    EXPECT_TRUE(call.batch.bWireframe);
    EXPECT_EQ(call.batch.MaterialRenderProxy->color, (FLinearColor{0, 0.5f, 1, 1}));
    EXPECT_EQ(call.relevance, (FPrimitiveViewRelevance{.bDrawRelevance = true,
                                                       .bShadowRelevance = true,
                                                       .bDynamicRelevance = true,
                                                       .bRenderInMainPass = true,
                                                       .bUsesLightingChannels = true,
                                                       .bOpaque = true,
                                                       .bVelocityRelevance = true}));
    // The view still asks for wireframes, but without a material for them the mesh is drawn as
    // usual.
    world.scene->viewFamily.wireframeMaterial = nullptr;
    EXPECT_FALSE(Draw().at(0).batch.bWireframe);
    EXPECT_GT(component->GetSceneProxy()->GetMemoryFootprint(), 3 * 4 * 3 * sizeof(float));
}

TEST_F(Mesh, HasBoundsAndIsHitByLines)
{
    const FBoxSphereBounds none = {{0, 0, 0}, {1, 1, 1}, 1};
    EXPECT_EQ(component->bounds, none);
    component->SetWorldTransform({.translation = {10, 0, 0}, .scale = {2, 2, 2}});
    EXPECT_EQ(component->bounds, none);
    component->boundsScale = 3;
    Create(0, MakeSquare(1));
    Create(1, MakeSquare(2));
    // Together the squares span 0 to 1 in x and y and 1 to 2 in z, so their middle is 0.5, 0.5,
    // 1.5. Scaled by 2 and moved by 10 in x, that is 11, 1, 3. The extent is 0.5 * 2 * 3 = 3, as
    // boundsScale widens the box without moving it.
    EXPECT_EQ(component->bounds.origin, (FVector{11, 1, 3}));
    EXPECT_EQ(component->bounds.boxExtent, (FVector{3, 3, 3}));

    FHitResult hit;
    UKelvorAdjointMeshComponent* const adjoint = AddAdjoint();
    EXPECT_FALSE(adjoint->LineTraceComponent(hit, {0.5, 0.5, 9}, {0.5, 0.5, 0}));
    CallFunction<bool>(component, "Adjoin", adjoint);
    EXPECT_TRUE(adjoint->LineTraceComponent(hit, {0.5, 0.5, 9}, {0.5, 0.5, 0}));
    EXPECT_EQ(hit.component.Get(), component);
    EXPECT_EQ(hit.hitObject.Get(), actor);
    // Coming from above, the line meets section 1 at height 2 before section 0 at height 1. The
    // point 0.25, 0.25 lies in the first triangle, 0, 1, 2.
    EXPECT_EQ(hit.item, 1);
    EXPECT_EQ(hit.faceIndex, 0);
    EXPECT_EQ(hit.impactPoint, (FVector{0.25, 0.25, 2})); // the component's own frame
    // Measured in the geometry's units: the scale halves the start height 9 to 4.5, which is 2.5
    // above the square at 2.
    EXPECT_EQ(hit.distance, 2.5f);
    EXPECT_EQ(hit.traceStart, (FVector{0.5, 0.5, 9}));
    EXPECT_FALSE(component->LineTraceComponent(hit, {5, 5, 9}, {5, 5, 0}));
    EXPECT_EQ(hit.item, -1);
    CallFunction(component, "ClearAllMeshSections");
    EXPECT_EQ(component->bounds, none);
}

TEST_P(MeshOfType, IsHitByRays)
{
    GRHI::supportsRayTracing = true;
    Geometry* const square = MakeSquare();
    // Sections 0 and 2 begin at entry 0 and can be hit. Section 1 begins at 3 and cannot, nor can
    // section 3, the only one of its geometry, which thus gets no instance. The adjoint adds none
    // either. One instance remains, with segments of 2 and 1 triangles.
    Create(0, square);
    CallFunction<bool>(component, "CreateMeshSection", 1, square, 3, 1);
    CallFunction<bool>(component, "CreateMeshSection", 2, square, 0, 1);
    CallFunction<bool>(component, "CreateMeshSection", 3, MakeSquare(), 3, 1);
    CallFunction<bool>(component, "Adjoin", AddAdjoint());
    const bool isLocal = component->GetVertexFactoryType() == EKelvorVertexFactory::local;
    for (std::uint32_t builds = 1; builds <= 3; ++builds)
    {
        Draw();
        ASSERT_EQ(frame->rayTracingInstances.size(), 1u) << "of geometries with something to hit";
        const FRayTracingInstance& instance = frame->rayTracingInstances[0];
        EXPECT_EQ(instance.component, component->GetUniqueID());
        ASSERT_EQ(instance.Materials.size(), 2u) << "of sections that begin where their geometry does";
        EXPECT_EQ(instance.Materials[1].SegmentIndex, 1);
        EXPECT_TRUE(instance.Materials[1].CastRayTracedShadow);
        const FRayTracingGeometryInitializer& initializer = instance.Geometry->initializer;
        EXPECT_EQ(FName(initializer.DebugName, 0), FName("KelvorMeshBuffer"));
        EXPECT_EQ(initializer.TotalPrimitiveCount, 3u);
        const auto& segments = initializer.Segments;
        ASSERT_EQ(segments.size(), 2u);
        EXPECT_EQ(segments[0].NumPrimitives, 2u);
        EXPECT_EQ(segments[1].NumPrimitives, 1u);
        EXPECT_EQ(segments[1].VertexBuffer, frame->drawCalls[0].batch.GetStreams().PositionComponent.buffer);
        // With the local factory the geometry is built once and then updated in each frame; with
        // the other it is built anew each time, 1, 2, 3, and no update is asked for.
        EXPECT_EQ(instance.Geometry->builds, isLocal ? 1 : builds);
        EXPECT_EQ(frame->rayTracingUpdates.size(), isLocal ? 1u : 0u);
        Stream(square);
    }
    GRHI::supportsRayTracing = false;
    // Four sections for two components make eight calls: without ray tracing the instances go, but
    // the drawing stays.
    EXPECT_EQ(Draw().size(), 8u);
    EXPECT_TRUE(frame->rayTracingInstances.empty());
}

} // namespace
