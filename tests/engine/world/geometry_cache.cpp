/*
 * Tests how samples pass through a chain of preprocessors into a track, where one stage keeps
 * frames back until it has four of them. That stage overwrites the indices of each frame with the
 * size of its group, so reading the frames back shows how they were grouped.
 */
#include "engine/world/geometry_cache.hpp"

#include "runtime/bits/error/error.hpp"

#include <gtest/gtest.h>

namespace
{

/// Marks the frames that it is given together.
class FMarkingPreprocessor : public FOptimizeGeometryCachePreprocessor
{
public:
    using FOptimizeGeometryCachePreprocessor::FOptimizeGeometryCachePreprocessor;

private:
    void Optimize(std::span<FGeometryCacheMeshData> frames) const override
    {
        for (FGeometryCacheMeshData& frame : frames)
            frame.indices = {static_cast<std::uint32_t>(frames.size())};
    }
};

TEST(GeometryCacheTrack, CountsFramesThatAStageKeepsBack)
{
    auto* const track = NewObject<UGeometryCacheTrackStreamable>();
    auto* const codec = NewObject<UGeometryCacheCodecRaw>();
    track->BeginCoding(*codec, std::make_unique<FMarkingPreprocessor>(
                                   std::make_unique<FCodecGeometryCachePreprocessor>(*track), 4));
    EXPECT_EQ(track->NumMaterials(), 0);
    EXPECT_EQ(track->FindSampleIndexFromTime(1), 0);
    for (int frame = 0; frame < 6; ++frame)
    {
        FGeometryCacheMeshData data;
        data.positions = {{0, 0, static_cast<float>(frame)}};
        data.batchesInfo.resize(2);
        track->AddMeshSample(std::move(data), 0.5f * static_cast<float>(frame));
    }
    EXPECT_EQ(track->NumMaterials(), 2);
    EXPECT_EQ(track->FindSampleIndexFromTime(-1), 0);
    // Samples are 0.5 seconds apart, so 1.4 lies after sample 2 at 1.0 and before sample 3 at 1.5.
    // Times outside the range give the first or the last sample.
    EXPECT_EQ(track->FindSampleIndexFromTime(1.4f), 2);
    EXPECT_EQ(track->FindSampleIndexFromTime(100), 5);
    // Frames 4 and 5 are counted but still held back. EndCoding passes them on as a group of two.
    EXPECT_THROW(track->ReadFrame(4), orvan::rt::diag::LookupError);

    track->EndCoding();
    EXPECT_EQ(track->ReadFrame(3).indices, (TArray<std::uint32_t>{4}));
    EXPECT_EQ(track->ReadFrame(5).indices, (TArray<std::uint32_t>{2}));
    EXPECT_EQ(track->ReadFrame(5).positions[0].z, 5);
}

} // namespace
