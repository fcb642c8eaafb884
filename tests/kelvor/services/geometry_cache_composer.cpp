/*
 * Exercises the composer of geometry caches through calls by function name, then reads the
 * finished asset's frames back. The calls have an order: a composer is made for an asset path,
 * tracks are added, samples go into the tracks, and Commit hands out the cache, after which tracks
 * and samples are refused. The fixture makes the same asset path for each test, so its destructor
 * has to get rid of the asset before the next one starts. Expected indices, batches and materials
 * follow from the small cloth that MakeCloth builds.
 */
#include "Source/Kelvor/services/geometry_cache_composer.hpp"

#include "Source/Kelvor/services/numeric.hpp"
#include "engine/object/class.hpp"
#include "engine/object/package.hpp"

#include <gtest/gtest.h>

namespace
{

using Geometries = TArray<UKelvorNumericGeometry*>;
using Indices = TArray<std::uint32_t>;

class GeometryCacheTest : public ::testing::Test
{
protected:
    // The root reference keeps the composer alive through the CollectGarbage call in the middle of
    // a test, as this plain C++ fixture is no object that the collector follows.
    GeometryCacheTest() { composer->AddToRoot(); }

    ~GeometryCacheTest() override
    {
        composer->RemoveFromRoot();
        // RF_Standalone would keep the asset alive without any reference. With the flag and the
        // root reference gone, the collection below can remove both, and the next test finds the
        // path free.
        if (UObject* const cache = FindObject("/Game/Caches/Cloth.Cloth"))
            cache->ClearFlags(RF_Standalone);
        CollectGarbage();
    }

    static UGeometryCacheComposer* Compose(const FString& path)
    {
        return CallFunction<UGeometryCacheComposer*>(UKelvorNumericService::StaticClass(),
                                                     "ComposeGeometryCache", path);
    }

    std::int32_t AddTrack() { return CallFunction<std::int32_t>(composer, "AddTrack", "Shirt", "raw"); }

    bool AddSample(std::int32_t track, const Geometries& geometries, float time = 0,
                   bool cullBackface = false, bool omitConstantStreams = false)
    {
        return CallFunction<bool>(composer, "AddSample", track, geometries, time, cullBackface,
                                  omitConstantStreams);
    }

    UGeometryCache& Commit(const TArray<UMaterialInterface*>& materials = {})
    {
        return *CallFunction<UGeometryCache*>(composer, "Commit", materials);
    }

    UGeometryCacheComposer* const composer = Compose("/Game/Caches/Cloth.Cloth");
};

/// Two triangles back to back at a height.
UKelvorNumericGeometry* MakeCloth(float height)
{
    auto* const cloth = NewObject<UKelvorNumericGeometry>();
    // Three vertices as flat x, y, z triples. Vertex 1 is the one with x = 1, which the checks on
    // reordered vertices rely on.
    cloth->vertices = {0, 0, height, 1, 0, height, 0, 1, height};
    // The second triangle has the same corners in the opposite winding, so culling back faces
    // leaves one of the two.
    cloth->triangles = {2, 0, 1, 0, 2, 1};
    return cloth;
}

TEST_F(GeometryCacheTest, MakesAnAsset)
{
    EXPECT_EQ(Compose(""), nullptr);
    // A leading dot leaves the package name empty, so no composer is made.
    EXPECT_EQ(Compose(".Cloth"), nullptr) << "no package";

    TArray<UObject*> assets;
    int dirtyPackages = 0;
    const FDelegateHandle added =
        IAssetRegistry::OnAssetAdded.Add([&](UObject& asset) { assets.push_back(&asset); });
    // Adds 1 only if the package is already dirty when the event arrives, so the count of 1 checks
    // the state as well as the event.
    const FDelegateHandle marked = UPackage::PackageMarkedDirtyEvent.Add(
        [&](UPackage& package, bool) { dirtyPackages += package.IsDirty(); });
    Compose("/Game/Caches/Cloth.Cloth");
    IAssetRegistry::OnAssetAdded.Remove(added);
    UPackage::PackageMarkedDirtyEvent.Remove(marked);
    EXPECT_EQ(assets, (TArray<UObject*>{FindObject("/Game/Caches/Cloth.Cloth")}));
    EXPECT_EQ(dirtyPackages, 1);
    EXPECT_TRUE(assets[0]->HasAnyFlags(RF_Standalone));
}

TEST_F(GeometryCacheTest, RecordsWhatItIsGiven)
{
    EXPECT_EQ(AddTrack(), 0);
    EXPECT_EQ(AddTrack(), 1);
    UKelvorNumericGeometry* const textured = MakeCloth(1);
    textured->normals = {0, 0, -1, 0, 0, -1, 0, 0, -1};
    textured->tangents = {0, 1, 0, -1, 0, 1, 0, -1, 0, 1, 0, -1};
    textured->uv0s = {0, 0, 1, 0, 0, 1};
    // Track 0 has no sample yet. Material slots are numbered through the tracks in order, so track
    // 1 can't know its first slot before track 0 has its geometries.
    EXPECT_FALSE(AddSample(1, {textured})) << "the materials of the first track come first";
    // The null geometry is passed over and takes no batch: the frame below has two, for the plain
    // cloth and the textured one.
    EXPECT_TRUE(AddSample(0, {MakeCloth(0), nullptr, textured}, 0.5f, true));
    EXPECT_TRUE(AddSample(1, {MakeCloth(2)}, 0.5f));
    CollectGarbage();

    auto* const material = NewObject<UMaterial>();
    UGeometryCache& cache = Commit({material, nullptr, material});
    UMaterial* const standard = &UMaterial::GetDefaultMaterial();
    // Three slots: two for the geometries of track 0 and one for track 1. The null in the middle
    // is replaced by the default material.
    EXPECT_EQ(cache.materials, (TArray<UMaterialInterface*>{material, standard, standard}));
    EXPECT_EQ(cache.GetTracks().size(), 2u);
    EXPECT_EQ(cache.GetTracks()[1]->GetMatrices().size(), 2u);
    // The samples were added at 0.5, yet the track also has a matrix at time 0.
    EXPECT_EQ(cache.GetTracks()[1]->GetMatrixTimes(), (TArray<float>{0, 0.5f}));

    const FGeometryCacheMeshData frame = cache.GetTracks()[0]->ReadFrame(0);
    EXPECT_EQ(frame.positions.size(), 6u);
    // Of {2, 0, 1, 0, 2, 1} culling leaves 2, 0, 1. The second geometry follows with its indices
    // raised by the three vertices before it: 5, 3, 4.
    EXPECT_EQ(frame.indices, (Indices{2, 0, 1, 5, 3, 4})) << "no back faces";
    // A batch holds its first index, its number of triangles and its material slot. The second one
    // starts at index 3 and uses slot 1.
    EXPECT_EQ(frame.batchesInfo, (TArray<FGeometryCacheMeshBatchInfo>{{0, 1, 0}, {3, 1, 1}}));
    EXPECT_EQ(frame.importedVertexNumbers, (Indices{0, 1, 2, 3, 4, 5}));
    EXPECT_EQ(frame.boundingBox.max, (FVector{1, 1, 1}));
    // Where only some geometries have a stream, the others get a plain one.
    EXPECT_EQ(frame.tangentsX[0], FPackedNormal(FVector3f{1, 0, 0}));
    // Vertex 3 of the frame is vertex 0 of the textured cloth, whose tangent has -1 as its fourth
    // element.
    EXPECT_EQ(frame.tangentsX[3], FPackedNormal(orvan::numeric::Vector4{0, 1, 0, -1}));
    EXPECT_EQ(frame.tangentsZ[0], FPackedNormal(FVector3f{0, 0, 1}));
    EXPECT_EQ(frame.tangentsZ[5], FPackedNormal(FVector3f{0, 0, -1}));
    EXPECT_EQ(frame.textureCoordinates[4], (FVector2f{1, 0}));
    const FGeometryCacheMeshData other = cache.GetTracks()[1]->ReadFrame(0);
    // Both triangles stay, as this sample was added without culling. Slots 0 and 1 belong to track
    // 0, so this batch uses slot 2.
    EXPECT_EQ(other.batchesInfo, (TArray<FGeometryCacheMeshBatchInfo>{{0, 2, 2}}));
    EXPECT_FALSE(other.vertexInfo.hasUV0);

    EXPECT_EQ(AddTrack(), -1) << "it is finished";
    EXPECT_FALSE(AddSample(0, {textured}));
    // A second Commit returns the same asset, and the call without materials adds no tracks to it.
    EXPECT_EQ(&Commit(), &cache);
    EXPECT_EQ(cache.GetTracks().size(), 2u);
}

TEST_F(GeometryCacheTest, RefusesWhatDoesNotFit)
{
    const auto unknown = static_cast<EKelvorGeometryCacheCodec>(2);
    EXPECT_EQ(CallFunction<std::int32_t>(composer, "AddTrack", "Shirt", unknown), -1);
    // The failed track must not use up an index: the next successful call still returns 0.
    FailNextObject();
    EXPECT_EQ(AddTrack(), -1);
    EXPECT_EQ(AddTrack(), 0);
    EXPECT_FALSE(AddSample(-1, {MakeCloth(0)}));
    EXPECT_FALSE(AddSample(1, {MakeCloth(0)}));
    // A null and an empty geometry together leave nothing to record.
    EXPECT_FALSE(AddSample(0, {nullptr, NewObject<UKelvorNumericGeometry>()}));
    UKelvorNumericGeometry* const wrong = MakeCloth(0);
    // The cloth has vertices 0 to 2, so 3 is the first index out of range.
    wrong->triangles[1] = 3;
    EXPECT_FALSE(AddSample(0, {wrong}));
    wrong->triangles[1] = 0;
    // One texture coordinate for three vertices. The index is repaired above, so this is the
    // remaining reason to refuse.
    wrong->uv0s = {0, 0};
    EXPECT_FALSE(AddSample(0, {wrong}));

    EXPECT_TRUE(AddSample(0, {MakeCloth(0)}));
    EXPECT_FALSE(AddSample(0, {MakeCloth(0), MakeCloth(0)})) << "another topology";
    // Culling would leave one triangle where the first sample has two, so the topology differs
    // although the geometry is alike.
    EXPECT_FALSE(AddSample(0, {MakeCloth(0)}, 0, true));
    EXPECT_EQ(Commit().GetEndFrame(), 0);
}

/// Many more frames than the stages keep back.
TEST_F(GeometryCacheTest, StoresConstantStreamsOnce)
{
    constexpr int kFramesNum = 150;
    AddTrack();
    CallFunction<std::int32_t>(composer, "AddTrack", "Shirt", "v1", 0.25f, true);
    for (int frame = 0; frame < kFramesNum; ++frame)
    {
        for (const int track : {0, 1})
            ASSERT_TRUE(AddSample(track, {MakeCloth(0.6f * frame)}, frame, false, true));
    }
    UGeometryCache& cache = Commit();
    EXPECT_EQ(cache.GetEndFrame(), kFramesNum - 1);
    const UGeometryCacheTrackStreamable& raw = *cache.GetTracks()[0];
    const UGeometryCacheTrackStreamable& v1 = *cache.GetTracks()[1];
    EXPECT_EQ(raw.FindSampleIndexFromTime(2.5f), 2);
    for (const std::size_t index : {0, 1, 2, 63, 64, 149})
    {
        const FGeometryCacheMeshData frame = raw.ReadFrame(index);
        EXPECT_EQ(frame.indices, (Indices{2, 0, 1, 0, 2, 1}));
        // Frames 0 and 1 still carry the streams, and from frame 2 on they count as constant. The
        // indices themselves must read the same at any frame, as checked above.
        EXPECT_EQ(frame.vertexInfo.areIndicesConstant, index > 1);
        EXPECT_EQ(frame.importedVertexNumbers.empty(), index > 1);
        EXPECT_EQ(frame.positions[1], (FVector3f{1, 0, 0.6f * index}));

        const FGeometryCacheMeshData ordered = v1.ReadFrame(index);
        // The vertices are renumbered by first use: 2, 0, 1 become 0, 1, 2, which turns the second
        // triangle 0, 2, 1 into 1, 0, 2. New vertex 2 is therefore the old vertex 1, with x = 1.
        EXPECT_EQ(ordered.indices, (Indices{0, 1, 2, 1, 0, 2})) << "in the order of their use";
        EXPECT_EQ(ordered.positions[2].x, 1);
        // Positions are rounded to steps of 0.25, so they are off by at most half a step. For
        // frame 1, 0.6 becomes 0.5.
        EXPECT_NEAR(ordered.positions[2].z, 0.6f * index, 0.125f);
        EXPECT_EQ(std::fmod(ordered.positions[2].z, 0.25f), 0);
        // The motion is the unrounded 0.6 between neighbouring frames, which are one time unit
        // apart. Rounded positions would give a multiple of 0.25. The first frame has nothing
        // before it, hence 0.
        EXPECT_NEAR(ordered.motionVectors[2].z, index > 0 ? 0.6f : 0, 1e-4f);
    }
    EXPECT_EQ(v1.ReadFrame(0).importedVertexNumbers, (Indices{2, 0, 1}));
}

} // namespace
