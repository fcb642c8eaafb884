#pragma once

#include "engine/core/color.hpp"
#include "engine/world/mesh_component.hpp"

#include <memory>
#include <span>

// Assets that hold moving meshes frame by frame, a track for each mesh. While a track is recorded, its frames
// pass a chain of stages, of which the last one stores them.

/// A run of triangles with one material.
struct FGeometryCacheMeshBatchInfo
{
    std::uint32_t startIndex = 0;
    std::uint32_t numTriangles = 0;
    std::uint32_t materialIndex = 0;

    friend bool operator==(const FGeometryCacheMeshBatchInfo&, const FGeometryCacheMeshBatchInfo&) = default;
};

/// Which streams a frame has. One that is constant is the same as in the frame before, and not stored again.
struct FGeometryCacheVertexInfo
{
    bool hasTangentX = false;
    bool hasTangentZ = false;
    bool hasUV0 = false;
    bool hasColor0 = false;
    bool hasMotionVectors = false;
    bool hasImportedVertexNumbers = false;
    bool isUV0Constant = false;
    bool isColor0Constant = false;
    bool areIndicesConstant = false;
};

/// A mesh in one frame. Its streams have an element for each vertex, or none.
struct FGeometryCacheMeshData
{
    TArray<FVector3f> positions;
    TArray<FPackedNormal> tangentsX;
    TArray<FPackedNormal> tangentsZ; // the normals
    TArray<FVector2f> textureCoordinates;
    /// The way that each vertex has come since the frame before.
    TArray<FVector3f> motionVectors;
    /// Which vertex it was before any stage has changed the order.
    TArray<std::uint32_t> importedVertexNumbers;

    TArray<std::uint32_t> indices;
    TArray<FGeometryCacheMeshBatchInfo> batchesInfo;
    FBox boundingBox;
    FGeometryCacheVertexInfo vertexInfo;
};

/// Decides what is stored of a frame.
class UGeometryCacheCodecBase : public UObject
{
public:
    static const UClass& StaticClass();

    /// Reduces a frame to what is stored: the base leaves out what is constant.
    virtual void Encode(FGeometryCacheMeshData& frame) const;
};

/// Keeps all numbers as they are.
class UGeometryCacheCodecRaw : public UGeometryCacheCodecBase
{
public:
    static const UClass& StaticClass();
};

/// Keeps positions and texture coordinates only as exactly as it was told.
class UGeometryCacheCodecV1 : public UGeometryCacheCodecBase
{
public:
    static const UClass& StaticClass();

    /// Positions become multiples of a length, unless it is 0; texture coordinates have some bits between 0
    /// and 1.
    void InitializeEncoder(float positionPrecision, int textureCoordinateBits);

    void Encode(FGeometryCacheMeshData& frame) const override;

private:
    float positionPrecision_ = 0;
    float textureCoordinatePrecision_ = 0;
};

/// A stage on the way of frames into their track. It hands each one on, sooner or later and in order.
class IGeometryCachePreprocessor
{
public:
    virtual ~IGeometryCachePreprocessor() = default;

    virtual void AddMeshSample(FGeometryCacheMeshData frame) = 0;

    /// Hands on all that it has kept back.
    virtual void Flush() = 0;
};

/// Adds motion vectors.
class FExplicitMotionVectorGeometryCachePreprocessor : public IGeometryCachePreprocessor
{
public:
    explicit FExplicitMotionVectorGeometryCachePreprocessor(std::unique_ptr<IGeometryCachePreprocessor> next)
        : next_(std::move(next))
    {
    }

    void AddMeshSample(FGeometryCacheMeshData frame) override;

    void Flush() override { next_->Flush(); }

private:
    std::unique_ptr<IGeometryCachePreprocessor> next_;
    TArray<FVector3f> lastPositions_;
};

/// Collects frames, so that a subclass can change many of them in the same way.
class FOptimizeGeometryCachePreprocessor : public IGeometryCachePreprocessor
{
public:
    FOptimizeGeometryCachePreprocessor(std::unique_ptr<IGeometryCachePreprocessor> next,
                                       std::size_t framesNum);

    void AddMeshSample(FGeometryCacheMeshData frame) override;
    void Flush() override;

protected:
    /// Is given frames of the same topology, at least one.
    virtual void Optimize(std::span<FGeometryCacheMeshData> frames) const = 0;

private:
    void HandOn();

    std::unique_ptr<IGeometryCachePreprocessor> next_;
    std::size_t framesNum_;
    TArray<FGeometryCacheMeshData> frames_;
};

/// One mesh that moves. All its frames have as many vertices and triangles as the first one.
class UGeometryCacheTrackStreamable : public UObject
{
public:
    static const UClass& StaticClass();

    /// Begins to record through a chain of stages, whose last one is a FCodecGeometryCachePreprocessor.
    void BeginCoding(UGeometryCacheCodecBase& codec, std::unique_ptr<IGeometryCachePreprocessor> firstStage);

    /// Takes the next frame. From now on it counts, even while a stage keeps it back.
    void AddMeshSample(FGeometryCacheMeshData frame, float time);

    /// How the whole mesh moves.
    void AddMatrixSamples(TArray<FMatrix> matrices, TArray<float> times);

    /// Stores what the stages have kept back.
    void EndCoding();

    /// As many as the batches of a frame; 0 without any frame.
    std::int32_t NumMaterials() const { return numMaterials_; }

    /// The last frame that isn't later than a time, or the first one.
    std::int32_t FindSampleIndexFromTime(float time) const;

    const TArray<float>& GetSampleTimes() const { return sampleTimes_; }

    const TArray<FMatrix>& GetMatrices() const { return matrices_; }

    const TArray<float>& GetMatrixTimes() const { return matrixTimes_; }

    /// A stored frame with all its streams. Raises LookupError for one that isn't stored.
    FGeometryCacheMeshData ReadFrame(std::size_t index) const;

    /// What the last stage does with a frame.
    void StoreFrame(FGeometryCacheMeshData frame);

private:
    UGeometryCacheCodecBase* codec_ = nullptr;
    std::unique_ptr<IGeometryCachePreprocessor> firstStage_;
    std::int32_t numMaterials_ = 0;
    TArray<float> sampleTimes_;
    TArray<FGeometryCacheMeshData> frames_;
    TArray<FMatrix> matrices_;
    TArray<float> matrixTimes_;
};

/// The last stage, which hands frames to the codec of their track.
class FCodecGeometryCachePreprocessor : public IGeometryCachePreprocessor
{
public:
    explicit FCodecGeometryCachePreprocessor(UGeometryCacheTrackStreamable& track) : track_(track) {}

    void AddMeshSample(FGeometryCacheMeshData frame) override { track_.StoreFrame(std::move(frame)); }

    void Flush() override {}

private:
    UGeometryCacheTrackStreamable& track_;
};

class UGeometryCache : public UObject
{
public:
    static const UClass& StaticClass();

    void AddTrack(UGeometryCacheTrackStreamable* track) { tracks_.push_back(track); }

    const TArray<UGeometryCacheTrackStreamable*>& GetTracks() const { return tracks_; }

    void SetFrameStartEnd(std::int32_t startFrame, std::int32_t endFrame)
    {
        startFrame_ = startFrame;
        endFrame_ = endFrame;
    }

    std::int32_t GetStartFrame() const { return startFrame_; }

    std::int32_t GetEndFrame() const { return endFrame_; }

    /// Those of the first track's batches, then those of the second one's, and so on.
    TArray<UMaterialInterface*> materials;

private:
    TArray<UGeometryCacheTrackStreamable*> tracks_;
    std::int32_t startFrame_ = 0;
    std::int32_t endFrame_ = 0;
};
