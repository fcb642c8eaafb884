#pragma once

#include "Source/Kelvor/services/numeric_geometry.hpp"
#include "Source/Kelvor/system/mesh.hpp"
#include "engine/core/color.hpp"
#include "engine/render/command.hpp"
#include "engine/render/scene_proxy.hpp"

#include <array>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace orvan::kelvor
{

/// Hands a stream's arrays from the game thread to the render thread without copying them: three spares go
/// round. Whoever calls holds the buffer's lock.
template <typename Element>
class StagingStream
{
public:
    /// Takes the numbers and leaves those of an earlier time. False when three arrays are waiting, and for a
    /// stream of another length than the first one.
    bool Push(TArray<float>& data)
    {
        const std::size_t count = data.size() * sizeof(float) / sizeof(Element);
        if (pool_.empty() || count == 0 || (isFixed_ && count != count_))
            return false;
        count_ = static_cast<std::uint32_t>(count);
        isFixed_ = true;
        data.swap(pool_.back());
        queue_.push_back(std::move(pool_.back()));
        pool_.pop_back();
        if (data.empty())
            data = queue_.back();
        return true;
    }

    /// Takes no more of a stream that hasn't come yet.
    void Fix() { isFixed_ = true; }

    /// The oldest array that is waiting, or nothing. Valid until the next push.
    std::span<const Element> Pop()
    {
        if (queue_.empty())
            return {};
        pool_.push_back(std::move(queue_.front()));
        queue_.pop_front();
        return {reinterpret_cast<const Element*>(pool_.back().data()), count_};
    }

    /// Of elements; 0 for a stream that isn't there.
    std::uint32_t GetCount() const { return count_; }

    std::size_t GetAllocatedSize() const
    {
        std::size_t numbers = 0;
        for (const TArray<float>& array : pool_)
            numbers += array.capacity();
        for (const TArray<float>& array : queue_)
            numbers += array.capacity();
        return numbers * sizeof(float);
    }

private:
    std::vector<TArray<float>> pool_ = std::vector<TArray<float>>(3);
    std::deque<TArray<float>> queue_;
    std::uint32_t count_ = 0;
    bool isFixed_ = false;
};

/// A vertex buffer with one element or more for each vertex.
template <typename Element>
class VertexBuffer : public FVertexBufferWithSRV
{
public:
    /// Makes the buffer, all zeros. Without a format there is no view of it.
    void Create(FRHICommandList& commands, std::size_t numVertices, std::uint32_t numChannels,
                EPixelFormat format)
    {
        NumVertices = static_cast<std::uint32_t>(numVertices);
        NumChannels = numChannels;
        format_ = format;
        InitResource(commands);
    }

    /// Writes the elements, converted, from one place of the buffer on and at a distance from each other.
    template <typename Source, typename Convert = std::identity>
    void Write(FRHICommandList& commands, std::span<const Source> elements, std::size_t first = 0,
               std::size_t distance = 1, const Convert& convert = {})
    {
        if (elements.empty())
            return;
        assert(first + (elements.size() - 1) * distance < std::size_t{NumVertices} * NumChannels);
        auto* target = reinterpret_cast<Element*>(commands.LockBuffer(*VertexBufferRHI)) + first;
        for (const Source& element : elements)
        {
            *target = Element(convert(element));
            target += distance;
        }
        commands.UnlockBuffer(*VertexBufferRHI);
    }

    std::uint8_t GetStride() const { return static_cast<std::uint8_t>(NumChannels * sizeof(Element)); }

    std::uint32_t NumVertices = 0;
    std::uint32_t NumChannels = 0;

protected:
    void InitRHI(FRHICommandList&) override
    {
        VertexBufferRHI = std::make_shared<FRHIBuffer>(
            FRHIBufferInfo{"KelvorMeshVertexBuffer", std::size_t{NumVertices} * NumChannels * sizeof(Element),
                           EBufferUsageFlags::VertexBuffer | EBufferUsageFlags::ShaderResource |
                               EBufferUsageFlags::Dynamic});
        if (GRHI::supportsManualVertexFetch && format_ != PF_Unknown)
            ShaderResourceViewRHI = {VertexBufferRHI, GetPixelFormatInfo(format_).blockBytes, format_};
    }

private:
    EPixelFormat format_ = PF_Unknown;
};

class IndexBuffer : public FIndexBuffer
{
public:
    std::uint32_t NumIndices = 0;

protected:
    void InitRHI(FRHICommandList&) override;
};

/// A section as a proxy draws it.
struct Batch
{
    std::shared_ptr<const FMaterialRenderProxy> Material;
    /// The number of the geometry's object.
    std::uint32_t GeometryIndex;
    /// In the buffer's ray-tracing geometry; -1 for a batch that rays pass through.
    std::int32_t SegmentIndex;
    std::int32_t FirstIndex;
    std::int32_t NumTriangles;
};

/// Which streams of a geometry are meant.
struct StreamSelection
{
    bool positions;
    bool normals;
    bool uvs;
    bool scalars;
};

/// A geometry's data on the graphics card. Functions are for the game thread unless they say otherwise; the
/// buffer itself must be destroyed on the render thread, as its commands refer to it.
class Buffer
{
public:
    Buffer(ERHIFeatureLevel featureLevel, EKelvorVertexFactory vertexFactoryType);

    /// Makes room for what the geometry has, and fills it. Comes once, and first.
    void Create(UKelvorNumericGeometry& geometry);

    /// Replaces streams, in frames to come as well. What has no room is dropped.
    bool Update(UKelvorNumericGeometry& geometry, const StreamSelection& selection);

    /// Lets rays hit a batch, if it begins where the geometry does.
    void AddBatch(Batch& batch);

    /// Builds what rays are traced against, after all batches were added.
    void Rebuild();

    // For the render thread.

    /// Fills in the buffer's part.
    void SetupBatch(FMeshBatch& batch) const;

    /// Whether it has all that a batch draws.
    bool Holds(const Batch& batch) const;

    EKelvorVertexFactory GetVertexFactoryType() const { return vertexFactoryType_; }

    std::uint32_t GetNumVertices() const { return positionBuffers_[0].NumVertices; }

    std::uint32_t GetNumIndices() const { return indexBuffer_.NumIndices; }

    /// Null until there is something to hit.
    const std::shared_ptr<FRHIRayTracingGeometry>& GetRayTracingGeometry() const
    {
        return rayTracingGeometry_.RayTracingGeometryRHI;
    }

    /// Of what it holds outside the graphics card, in bytes.
    std::size_t GetAllocatedSize() const;

private:
    void PushAll(UKelvorNumericGeometry& geometry, const StreamSelection& selection);
    void CreateResources(FRHICommandList& commands);
    void CreateGeometryCacheResources(FRHICommandList& commands);
    void CreateLocalResources(FRHICommandList& commands);
    void UpdateResources(FRHICommandList& commands, const StreamSelection& selection);
    void WritePositions(FRHICommandList& commands);
    void WriteNormals(FRHICommandList& commands);
    void WriteUvs(FRHICommandList& commands);
    void WriteScalars(FRHICommandList& commands);
    void InitRayTracingGeometry();
    void FollowPositions(FRHICommandList& commands);

    bool IsGeometryCache() const { return vertexFactoryType_ == EKelvorVertexFactory::geoCache; }

    const VertexBuffer<FVector3f>& GetCurrentPositions() const
    {
        return positionBuffers_[positionParity_ & 1];
    }

    /// The sets of texture coordinates that there are.
    std::uint32_t CountUvs() const;

    /// Guards the streams. The render thread keeps it until it has read what it took from them.
    mutable std::mutex mutex_;
    StagingStream<FVector3f> positions_;
    StagingStream<FVector3f> normals_;
    StagingStream<numeric::Vector4> tangents_;
    std::array<StagingStream<FVector2f>, 4> uvs_;
    StagingStream<numeric::Vector4> scalars_;
    /// Until they are uploaded.
    TArray<std::int32_t> indices_;

    IndexBuffer indexBuffer_;
    /// Geometry caches alternate between both, so that the other one has the positions before.
    std::array<VertexBuffer<FVector3f>, 2> positionBuffers_;
    /// Of geometry caches.
    VertexBuffer<FPackedNormal> normalBuffer_;
    /// Each with its normal behind it, but for geometry caches.
    VertexBuffer<FPackedNormal> tangentBuffer_;
    /// Set by set for geometry caches, else vertex by vertex.
    VertexBuffer<FVector2f> uvBuffer_;
    VertexBuffer<FColor> colorBuffer_;

    EKelvorVertexFactory vertexFactoryType_;
    /// Shared with what was drawn last.
    std::shared_ptr<FVertexFactory> vertexFactory_;
    FRayTracingGeometry rayTracingGeometry_;
    /// The frame after the last new positions: from then on nothing moves.
    std::uint32_t updateFrame_ = 0;
    /// Its lowest bit is the number of the current positions' buffer.
    std::uint32_t positionParity_ = 0;
    std::int32_t segmentCount_ = 0;
};

} // namespace orvan::kelvor
