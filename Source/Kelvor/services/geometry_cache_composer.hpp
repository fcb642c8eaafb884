#pragma once

#include "Source/Kelvor/services/numeric_geometry.hpp"
#include "engine/world/geometry_cache.hpp"

class UEnum;

/// How a track's frames are stored.
enum class EKelvorGeometryCacheCodec : std::uint8_t
{
    raw,
    v1
};

const UEnum& StaticEnum(EKelvorGeometryCacheCodec);

/// Records moving geometry as an asset: tracks are added first, then a sample for each track and frame, in
/// the order of the tracks. Once it is committed, nothing can be added.
class UGeometryCacheComposer : public UObject
{
public:
    static const UClass& StaticClass();

    /// Adds a mesh that moves on its own. Returns its index, or -1.
    std::int32_t AddTrack(FName name, EKelvorGeometryCacheCodec codec, float compressedPositionPrecision,
                          bool calculateMotionVectors);

    /// Adds a track's next frame. False, and nothing is added, when the geometries don't fit together, or
    /// have other numbers of vertices or triangles than those of the track's first frame.
    ///
    /// Constant streams are what changes in no frame: only the first two have triangles and textures then.
    bool AddSample(std::int32_t track, const TArray<UKelvorNumericGeometry*>& geometries, float time,
                   bool cullBackface, bool omitConstantStreams);

    /// Finishes the asset. Materials are for the geometries of the first track, then for those of the second
    /// one, and so on; after the last one, or none, comes the editor's default.
    UGeometryCache* Commit(const TArray<UMaterialInterface*>& materials);

    // For the module's own code.

    /// Makes the asset; false without one.
    bool Begin(const FString& assetPath);

private:
    /// What all frames of a track have in common.
    struct FTopology
    {
        std::size_t verticesNum = 0;
        TArray<FGeometryCacheMeshBatchInfo> batches;

        friend bool operator==(const FTopology&, const FTopology&) = default;
    };

    bool CanRecord() const { return IsLive(cache_) && !isCommitted_; }

    UGeometryCache* cache_ = nullptr;
    TArray<UGeometryCacheTrackStreamable*> tracks_;
    TArray<FTopology> topologies_; // of the tracks; empty before the first frame
    bool isCommitted_ = false;
};
