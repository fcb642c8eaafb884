/*
 * Records moving meshes into tracks and reads their frames back. A frame given to a track passes
 * from stage to stage, each changing it or keeping it for a while, until the last one calls
 * StoreFrame, where the codec reduces it before it joins frames_. ReadFrame brings back constant
 * streams from earlier frames, but rounding stays. Recording needs BeginCoding first and EndCoding
 * last, since frames may wait in a stage until then.
 */
#include "engine/world/geometry_cache.hpp"

#include "engine/object/declare.hpp"
#include "runtime/bits/container/array/array.hpp"

#include <algorithm>
#include <cmath>

namespace
{

constexpr FHeader kHeader = {"/Script/GeometryCache", "world/geometry_cache"};

/// Rounds to a multiple of the step.
float Round(float number, float step)
{
    // The step must not be 0, since it divides. With a step of 0.25, 0.37 is 1.48 steps, which
    // round to 1 and give 0.25.
    return static_cast<float>(std::round(double{number} / step) * step);
}

} // namespace

const UClass& UGeometryCacheCodecBase::StaticClass()
{
    static const UClass type =
        declare::Class<UGeometryCacheCodecBase, UObject>(kHeader, "GeometryCacheCodecBase")
            .Flags(CLASS_Abstract);
    return type;
}

void UGeometryCacheCodecBase::Encode(FGeometryCacheMeshData& frame) const
{
    if (frame.vertexInfo.areIndicesConstant)
        frame.indices = TArray<std::uint32_t>(); // braces alone would keep the memory
    if (frame.vertexInfo.isUV0Constant)
        frame.textureCoordinates = TArray<FVector2f>();
}

const UClass& UGeometryCacheCodecRaw::StaticClass()
{
    static const UClass type =
        declare::Class<UGeometryCacheCodecRaw, UGeometryCacheCodecBase>(kHeader, "GeometryCacheCodecRaw");
    return type;
}

const UClass& UGeometryCacheCodecV1::StaticClass()
{
    static const UClass type =
        declare::Class<UGeometryCacheCodecV1, UGeometryCacheCodecBase>(kHeader, "GeometryCacheCodecV1");
    return type;
}

void UGeometryCacheCodecV1::InitializeEncoder(float positionPrecision, int textureCoordinateBits)
{
    positionPrecision_ = positionPrecision;
    // 10 bits make a step of 1/1024, so that 0.3 is stored as 307/1024.
    textureCoordinatePrecision_ = std::ldexp(1.f, -textureCoordinateBits);
}

void UGeometryCacheCodecV1::Encode(FGeometryCacheMeshData& frame) const
{
    UGeometryCacheCodecBase::Encode(frame);
    const auto round = [](auto& stream, float step)
    {
        for (auto& vector : stream)
            vector = Map([step](float element) { return Round(element, step); }, vector);
    };
    if (positionPrecision_ > 0)
        round(frame.positions, positionPrecision_);
    round(frame.textureCoordinates, textureCoordinatePrecision_);
}

void FExplicitMotionVectorGeometryCachePreprocessor::AddMeshSample(FGeometryCacheMeshData frame)
{
    // The first frame is compared with itself, so its motion vectors are 0. Later, a vertex that
    // goes from x = 2 to x = 5 gets 3.
    if (lastPositions_.empty())
        lastPositions_ = frame.positions;
    frame.motionVectors.resize(frame.positions.size());
    // Pairs vertices by index, so their order must stay the same from frame to frame.
    std::ranges::transform(frame.positions, lastPositions_, frame.motionVectors.begin(),
                           [](const FVector3f& position, const FVector3f& last) { return position - last; });
    frame.vertexInfo.hasMotionVectors = true;
    lastPositions_ = frame.positions;
    next_->AddMeshSample(std::move(frame));
}

FOptimizeGeometryCachePreprocessor::FOptimizeGeometryCachePreprocessor(
    std::unique_ptr<IGeometryCachePreprocessor> next, std::size_t framesNum)
    : next_(std::move(next)), framesNum_(framesNum)
{
}

void FOptimizeGeometryCachePreprocessor::AddMeshSample(FGeometryCacheMeshData frame)
{
    frames_.push_back(std::move(frame));
    // With groups of 4, ten frames go on as 4 and 4, and the last 2 wait for Flush.
    if (frames_.size() >= framesNum_)
        HandOn();
}

void FOptimizeGeometryCachePreprocessor::Flush()
{
    if (!frames_.empty())
        HandOn();
    // Comes after this stage's own frames went on, or a later stage could keep them back.
    next_->Flush();
}

void FOptimizeGeometryCachePreprocessor::HandOn()
{
    // Has to see the whole group before the loop moves the first frame away.
    Optimize(frames_);
    for (FGeometryCacheMeshData& frame : frames_)
        next_->AddMeshSample(std::move(frame));
    frames_.clear();
}

const UClass& UGeometryCacheTrackStreamable::StaticClass()
{
    static const UClass type =
        declare::Class<UGeometryCacheTrackStreamable, UObject>(kHeader, "GeometryCacheTrackStreamable")
            .Property("Codec", &UGeometryCacheTrackStreamable::codec_, CPF_Private);
    return type;
}

void UGeometryCacheTrackStreamable::BeginCoding(UGeometryCacheCodecBase& codec,
                                                std::unique_ptr<IGeometryCachePreprocessor> firstStage)
{
    codec_ = &codec;
    firstStage_ = std::move(firstStage);
}

void UGeometryCacheTrackStreamable::AddMeshSample(FGeometryCacheMeshData frame, float time)
{
    numMaterials_ = std::max(numMaterials_, static_cast<std::int32_t>(frame.batchesInfo.size()));
    // Times must come in ascending order for the search in FindSampleIndexFromTime. This list can
    // be longer than frames_ until EndCoding, as stages may still hold frames.
    sampleTimes_.push_back(time);
    firstStage_->AddMeshSample(std::move(frame));
}

void UGeometryCacheTrackStreamable::AddMatrixSamples(TArray<FMatrix> matrices, TArray<float> times)
{
    matrices_ = std::move(matrices);
    matrixTimes_ = std::move(times);
}

void UGeometryCacheTrackStreamable::EndCoding()
{
    firstStage_->Flush();
    // Without a chain, AddMeshSample needs another BeginCoding first.
    firstStage_ = nullptr;
}

std::int32_t UGeometryCacheTrackStreamable::FindSampleIndexFromTime(float time) const
{
    // Finds the first sample after the time, then steps back by one. With samples at 0, 0.5 and 1,
    // a time of 0.7 finds index 2 and gives 1. A time of -1 gives -1, which becomes 0, as it does
    // without samples.
    const auto later = std::ranges::upper_bound(sampleTimes_, time);
    return std::max(static_cast<std::int32_t>(later - sampleTimes_.begin()) - 1, 0);
}

FGeometryCacheMeshData UGeometryCacheTrackStreamable::ReadFrame(std::size_t index) const
{
    orvan::rt::bits::CheckIndex(index, frames_.size());
    FGeometryCacheMeshData frame = frames_[index];
    const auto restore = [&](auto FGeometryCacheMeshData::*stream, bool FGeometryCacheVertexInfo::*isConstant)
    {
        std::size_t source = index;
        // Goes back to the frame that holds the stream, since Encode emptied the constant ones. If
        // frames 1 and 2 are flagged and 0 isn't, index 2 ends at 0. The walk ends at frame 0
        // whatever its flag, so that frame must hold its streams.
        while (source > 0 && frames_[source].vertexInfo.*isConstant)
            --source;
        frame.*stream = frames_[source].*stream;
    };
    restore(&FGeometryCacheMeshData::indices, &FGeometryCacheVertexInfo::areIndicesConstant);
    restore(&FGeometryCacheMeshData::textureCoordinates, &FGeometryCacheVertexInfo::isUV0Constant);
    return frame;
}

void UGeometryCacheTrackStreamable::StoreFrame(FGeometryCacheMeshData frame)
{
    codec_->Encode(frame);
    frames_.push_back(std::move(frame));
}

const UClass& UGeometryCache::StaticClass()
{
    static const UClass type = declare::Class<UGeometryCache, UObject>(kHeader, "GeometryCache")
                                   .Property("Materials", &UGeometryCache::materials, CPF_Edit)
                                   .Property("Tracks", &UGeometryCache::tracks_, CPF_Edit | CPF_Private);
    return type;
}
