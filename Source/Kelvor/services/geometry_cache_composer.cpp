/*
 * Turns sampled triangle geometry into a geometry cache asset. `ComposeGeometryCache` makes the
 * composer and its asset, `AddTrack` sets up an encoder and a chain of preprocessing stages, and
 * `AddSample` merges geometries into one mesh and feeds it to a track. `Commit` closes the
 * encoders, hands out materials and attaches the tracks, after which recording is refused.
 * Material numbers run on from track to track, so a track can take its first sample only when the
 * earlier ones have theirs.
 */
#include "Source/Kelvor/services/geometry_cache_composer.hpp"

#include "Source/Kelvor/services/numeric.hpp"
#include "Source/Kelvor/system/asset.hpp"
#include "engine/core/module.hpp"
#include "engine/object/declare.hpp"

#include <algorithm>
#include <limits>
#include <numeric>
#include <optional>

using orvan::kelvor::GeometryView;

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "services/numeric_240419"};

// Used as a time after all samples, so that `FindSampleIndexFromTime` gives the index of the last
// one.
constexpr float kInfinity = std::numeric_limits<float>::infinity();

/// Puts vertices in the order in which the triangles use them, so that neighbours lie side by side.
class FReorderGeometryCachePreprocessor : public FOptimizeGeometryCachePreprocessor
{
public:
    using FOptimizeGeometryCachePreprocessor::FOptimizeGeometryCachePreprocessor;

private:
    // One order, found from the first frame, is applied to the whole batch, so that a vertex
    // number means the same point in each of its frames. The batch must not be empty, and its
    // frames need equal vertex counts; `AddSample` sees to the latter.
    void Optimize(std::span<FGeometryCacheMeshData> frames) const override
    {
        const TArray<std::uint32_t> order = FindOrder(frames.front());
        TArray<std::uint32_t> places(order.size());
        // Inverts the order: `order` leads from new places to old ones, `places` from old to new.
        // With the order 2, 0, 1, the old vertex 2 gets place 0, vertex 0 gets 1 and vertex 1 gets
        // 2.
        for (std::uint32_t place = 0; place < order.size(); ++place)
            places[order[place]] = place;
        for (FGeometryCacheMeshData& frame : frames)
        {
            // The indices have to follow the moved vertices, or the triangles would connect the
            // wrong points.
            for (std::uint32_t& index : frame.indices)
                index = places[index];
            Reorder(frame.positions, order);
            Reorder(frame.tangentsX, order);
            Reorder(frame.tangentsZ, order);
            Reorder(frame.textureCoordinates, order);
            Reorder(frame.motionVectors, order);
            // Moves along with the vertices, so each still carries its number from before the
            // reordering.
            Reorder(frame.importedVertexNumbers, order);
        }
    }

    /// The vertices in their new order; those that no triangle uses come last.
    static TArray<std::uint32_t> FindOrder(const FGeometryCacheMeshData& frame)
    {
        TArray<std::uint32_t> order;
        order.reserve(frame.positions.size());
        TArray<char> isPlaced(frame.positions.size());
        const auto place = [&](std::uint32_t vertex)
        {
            // `std::exchange` returns the earlier mark, so a vertex is added at its first use
            // only. The indices 4, 1, 4, 0 of five vertices give 4, 1, 0, and the loop over all
            // vertices then adds 2 and 3.
            if (!std::exchange(isPlaced[vertex], true))
                order.push_back(vertex);
        };
        std::ranges::for_each(frame.indices, place);
        // Completes the permutation. Without the unused vertices, `order` would be shorter than
        // the streams that it rearranges.
        for (std::uint32_t vertex = 0; vertex < frame.positions.size(); ++vertex)
            place(vertex);
        return order;
    }

    template <typename Element>
    static void Reorder(TArray<Element>& stream, const TArray<std::uint32_t>& order)
    {
        // Optional streams may be missing. Without this, the transform would write past the end of
        // an empty array.
        if (stream.empty())
            return;
        // A second array is needed, since writing in place would overwrite elements that are still
        // to be read.
        TArray<Element> ordered(stream.size());
        std::ranges::transform(order, ordered.begin(), [&](std::uint32_t vertex) { return stream[vertex]; });
        stream.swap(ordered);
    }
};

/// Makes an object of an asset, under a name of its own.
template <typename T>
T* MakePart(UGeometryCache& cache, const FName& name)
{
    // The cache is the outer object, so the part belongs to the asset. The unique name keeps
    // tracks apart that were given the same one.
    return NewObject<T>(&cache, MakeUniqueObjectName(&cache, T::StaticClass(), name), RF_Public);
}

/// Adds triangles of a geometry whose vertices come next. False if one has a vertex that isn't there.
bool AppendTriangles(FGeometryCacheMeshData& frame, const GeometryView& view,
                     std::span<const orvan::numeric::Triangle> triangles, std::size_t material)
{
    // Recorded before the indices are added, so the current index count is where this batch
    // starts: after a first batch of 10 triangles, the second starts at 30. On failure the frame
    // is left half filled, and the caller must drop it.
    frame.batchesInfo.push_back({static_cast<std::uint32_t>(frame.indices.size()),
                                 static_cast<std::uint32_t>(triangles.size()),
                                 static_cast<std::uint32_t>(material)});
    // Triangles number the vertices of their own geometry. If the frame has 100 vertices already,
    // the triangle 0, 1, 2 becomes 100, 101, 102.
    const auto firstVertex = static_cast<std::uint32_t>(frame.positions.size());
    for (const orvan::numeric::Triangle& triangle : triangles)
    {
        if (!view.Holds(triangle))
            return false;
        for (const int vertex : {triangle.x, triangle.y, triangle.z})
            frame.indices.push_back(firstVertex + static_cast<std::uint32_t>(vertex));
    }
    return true;
}

/// Makes one mesh of all geometries that have triangles, each with a material of its own. Nothing when their
/// streams or triangles don't fit, or there is no vertex.
std::optional<FGeometryCacheMeshData> MakeFrame(const TArray<UKelvorNumericGeometry*>& geometries,
                                                std::int32_t firstMaterial, bool cullBackface)
{
    std::vector<GeometryView> views;
    std::size_t verticesNum = 0;
    std::size_t trianglesNum = 0;
    for (const UKelvorNumericGeometry* const geometry : geometries)
    {
        // A skipped geometry takes no material: of A, an empty one and B, B gets the second. If a
        // geometry loses its triangles after the track's first frame, the batches differ and
        // `AddSample` refuses the frame.
        if (!IsLive(geometry) || geometry->triangles.empty())
            continue;
        if (!orvan::kelvor::IsValidGeometry(geometry))
            return std::nullopt;
        // The reference holds only until the next `emplace_back`, which may move the views.
        const GeometryView& view = views.emplace_back(*geometry);
        verticesNum += view.vertices.size();
        trianglesNum += view.triangles.size();
    }

    FGeometryCacheMeshData frame;
    FGeometryCacheVertexInfo& info = frame.vertexInfo;
    // A stream is kept as soon as one geometry has it; the loop below fills the gaps of the
    // others.
    const auto hasAny = [&](const auto& streamOf)
    { return std::ranges::any_of(views, [&](const GeometryView& view) { return !streamOf(view).empty(); }); };
    info.hasTangentX = hasAny([](const GeometryView& view) { return view.tangents; });
    info.hasTangentZ = hasAny([](const GeometryView& view) { return view.normals; });
    info.hasUV0 = hasAny([](const GeometryView& view) { return view.uvs[0]; });

    // Three indices for each triangle, of which half are left out when culling: 200 triangles need
    // 600 or 300.
    frame.indices.reserve(3 * trianglesNum / (cullBackface ? 2 : 1));
    for (const GeometryView& view : views)
    {
        // The outer faces of cloth come first, then as many inner ones.
        const auto triangles = view.triangles.first(view.triangles.size() / (cullBackface ? 2 : 1));
        // Must come before the vertices are appended, because `AppendTriangles` takes the present
        // vertex count as its offset. The number of batches so far gives each geometry the next
        // material.
        if (!AppendTriangles(frame, view, triangles, firstMaterial + frame.batchesInfo.size()))
            return std::nullopt;

        // A stream that only others have is filled up.
        const auto append = [&](auto& target, const auto& stream, bool isWanted, const auto& substitute)
        {
            if (!isWanted)
                return;
            target.reserve(verticesNum);
            // One substitute for each vertex keeps all streams as long as the positions; otherwise
            // later geometries would read the wrong elements. The loop after it then has nothing
            // to add.
            if (stream.empty())
                target.resize(target.size() + view.vertices.size(), substitute);
            for (const auto& element : stream)
                target.emplace_back(element);
        };
        append(frame.positions, view.vertices, true, FVector3f{});
        append(frame.tangentsX, view.tangents, info.hasTangentX, FPackedNormal(FVector3f{1, 0, 0}));
        append(frame.tangentsZ, view.normals, info.hasTangentZ, FPackedNormal(FVector3f{0, 0, 1}));
        append(frame.textureCoordinates, view.uvs[0], info.hasUV0, FVector2f{0, 0});
    }
    // Also reached when all geometries were skipped.
    if (frame.positions.empty())
        return std::nullopt;
    frame.boundingBox = FBox::Around(frame.positions);
    return frame;
}

} // namespace

const UEnum& StaticEnum(EKelvorGeometryCacheCodec)
{
    // The numbers must match the values of the enumerators in the header.
    static const UEnum type(kHeader, "EKelvorGeometryCacheCodec", {{"raw", 0}, {"v1", 1}});
    return type;
}

const UClass& UGeometryCacheComposer::StaticClass()
{
    using namespace declare;
    using Self = UGeometryCacheComposer;
    // Objects are registered as properties so that the garbage collector sees the references to
    // them. The other members hold no objects. `Begin` isn't registered, so scripts can't call it.
    static const UClass type =
        Class<Self, UObject>(kHeader, "GeometryCacheComposer", "Kelvor|Numeric")
            .Metadata({{"BlueprintType", "true"}})
            .Property("cache_", &Self::cache_, CPF_Private)
            .Property("tracks_", &Self::tracks_, CPF_Private)
            .Function("AddTrack", &Self::AddTrack,
                      "name, codec, compressedPositionPrecision=0.010000, calculateMotionVectors=false")
            .Function("AddSample", &Self::AddSample,
                      "track, geometries, time, cullBackface, omitConstantStreams")
            .Function("Commit", &Self::Commit, "materials");
    return type;
}

// If this fails, `cache_` stays null and `CanRecord` turns down all later additions.
bool UGeometryCacheComposer::Begin(const FString& assetPath)
{
    cache_ = orvan::kelvor::MakeAsset<UGeometryCache>(assetPath);
    return cache_ != nullptr;
}

std::int32_t UGeometryCacheComposer::AddTrack(FName name, EKelvorGeometryCacheCodec codec,
                                              float compressedPositionPrecision, bool calculateMotionVectors)
{
    if (!CanRecord())
        return -1;
    auto* const track = MakePart<UGeometryCacheTrackStreamable>(*cache_, name);
    if (!track)
        return -1;
    const FName codecName(name.ToString() + "_Codec");
    UGeometryCacheCodecBase* encoder = nullptr;
    if (codec == EKelvorGeometryCacheCodec::raw)
        encoder = MakePart<UGeometryCacheCodecRaw>(*cache_, codecName);
    else if (codec == EKelvorGeometryCacheCodec::v1)
    {
        constexpr int kTextureCoordinateBits = 16;
        auto* const compressing = MakePart<UGeometryCacheCodecV1>(*cache_, codecName);
        if (compressing)
            compressing->InitializeEncoder(compressedPositionPrecision, kTextureCoordinateBits);
        encoder = compressing;
    }
    // Reached when a codec couldn't be made, or when the value is none of the enumerators.
    if (!encoder)
        return -1;

    // The chain is built from its end: each new stage owns the one before and passes frames on to
    // it. Motion vectors are thus computed first, then reordered with their vertices, and encoding
    // comes last.
    std::unique_ptr<IGeometryCachePreprocessor> stages =
        std::make_unique<FCodecGeometryCachePreprocessor>(*track);
    if (codec == EKelvorGeometryCacheCodec::v1)
    {
        constexpr std::size_t kFramesNum = 64;
        // The editor's own stages use it.
        FModuleManager::LoadModuleChecked<IModuleInterface>("MeshUtilities");
        stages = std::make_unique<FReorderGeometryCachePreprocessor>(std::move(stages), kFramesNum);
    }
    if (calculateMotionVectors)
        stages = std::make_unique<FExplicitMotionVectorGeometryCachePreprocessor>(std::move(stages));
    track->BeginCoding(*encoder, std::move(stages));
    // `tracks_` and `topologies_` share their indices, so both grow together, and only once
    // nothing can fail any more.
    tracks_.push_back(track);
    topologies_.emplace_back();
    return static_cast<std::int32_t>(tracks_.size()) - 1;
}

bool UGeometryCacheComposer::AddSample(std::int32_t track, const TArray<UKelvorNumericGeometry*>& geometries,
                                       float time, bool cullBackface, bool omitConstantStreams)
{
    // The cast turns a negative index, such as the -1 of a failed `AddTrack`, into a huge number,
    // so one comparison covers both ends.
    if (!CanRecord() || static_cast<std::size_t>(track) >= tracks_.size())
        return false;
    // Materials are numbered across the whole asset: after tracks with 2 and 3 materials, the
    // third track starts at 5.
    std::int32_t firstMaterial = 0;
    for (std::int32_t earlier = 0; earlier < track; ++earlier)
    {
        if (tracks_[earlier]->NumMaterials() == 0)
            return false; // its materials come first, and aren't known
        firstMaterial += tracks_[earlier]->NumMaterials();
    }

    auto frame = MakeFrame(geometries, firstMaterial, cullBackface);
    if (!frame)
        return false;
    UGeometryCacheTrackStreamable& target = *tracks_[track];
    const FTopology topology = {frame->positions.size(), frame->batchesInfo};
    // Without materials the track has no sample yet, so this frame sets the pattern. Later ones
    // must match it in vertex count and in the start, size and material of each batch.
    if (target.NumMaterials() == 0)
        topologies_[track] = topology;
    else if (topology != topologies_[track])
        return false;

    FGeometryCacheVertexInfo& info = frame->vertexInfo;
    // The last index is still 0 when the track has one sample, and 1 when it has two. So the first
    // two are stored in full, and streams can be constant from the third on.
    const bool isConstant = omitConstantStreams && target.FindSampleIndexFromTime(kInfinity) != 0;
    // Only marks the streams. The arrays stay filled, as the reordering stage reads the indices of
    // a batch's first frame.
    info.areIndicesConstant = info.isUV0Constant = info.isColor0Constant = isConstant;
    info.hasImportedVertexNumbers = !isConstant;
    if (!isConstant)
    {
        frame->importedVertexNumbers.resize(frame->positions.size());
        // Numbers the vertices 0, 1, 2 and so on before any stage rearranges them.
        std::iota(frame->importedVertexNumbers.begin(), frame->importedVertexNumbers.end(), 0);
    }
    // The frame is moved from here, so neither it nor `info` may be used afterwards.
    target.AddMeshSample(std::move(*frame), time);
    return true;
}

UGeometryCache* UGeometryCacheComposer::Commit(const TArray<UMaterialInterface*>& materials)
{
    // A second call changes nothing and returns the same asset.
    if (!CanRecord())
        return cache_;
    isCommitted_ = true;
    auto material = materials.begin();
    std::int32_t lastFrame = 0;
    for (UGeometryCacheTrackStreamable* const track : tracks_)
    {
        constexpr FMatrix kIdentity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
        const TArray<float>& times = track->GetSampleTimes();
        // The track itself stands still from 0 to its last sample, as all movement is in the
        // vertices. Without samples both matrices are at 0.
        track->AddMatrixSamples({kIdentity, kIdentity}, {0, times.empty() ? 0 : times.back()});
        track->EndCoding();
        lastFrame = std::max(lastFrame, track->FindSampleIndexFromTime(kInfinity));
        for (std::int32_t slot = 0; slot < track->NumMaterials(); ++slot)
        {
            // The iterator runs on across tracks, but stops for good at an entry that isn't live:
            // of M0, null and M2, three slots get M0, the default and the default.
            const bool isGiven = material != materials.end() && IsLive(*material);
            cache_->materials.push_back(isGiven ? *material++ : &UMaterial::GetDefaultMaterial());
        }
        cache_->AddTrack(track);
    }
    // The asset lasts as long as its longest track, so shorter ones may end earlier.
    cache_->SetFrameStartEnd(0, lastFrame);
    cache_->PostEditChange();
    return cache_;
}

UGeometryCacheComposer* UKelvorNumericService::ComposeGeometryCache(const FString& assetPath)
{
    if (assetPath.IsEmpty())
        return nullptr;
    auto* const composer = NewObject<UGeometryCacheComposer>();
    // A composer whose asset couldn't be made is never handed out.
    return composer && composer->Begin(assetPath) ? composer : nullptr;
}
