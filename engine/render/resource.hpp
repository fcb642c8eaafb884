#pragma once

#include "engine/core/text.hpp"
#include "engine/texture/pixel_format.hpp"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// What the render thread works with. The graphics card's memory is plain memory here, which stays as it is
// until the next command changes it.

/// What the graphics card can do.
struct GRHI
{
    /// Whether shaders can read vertex buffers through views.
    static inline std::atomic<bool> supportsManualVertexFetch = true;
    static inline std::atomic<bool> supportsRayTracing = false;
};

inline bool IsRayTracingEnabled()
{
    return GRHI::supportsRayTracing;
}

enum class ERHIFeatureLevel
{
    ES3_1,
    SM5,
    SM6,
};

enum class EBufferUsageFlags : std::uint32_t
{
    None = 0,
    VertexBuffer = 1 << 0,
    IndexBuffer = 1 << 1,
    ShaderResource = 1 << 2,
    Dynamic = 1 << 3,
};

constexpr EBufferUsageFlags operator|(EBufferUsageFlags left, EBufferUsageFlags right)
{
    return static_cast<EBufferUsageFlags>(static_cast<std::uint32_t>(left) |
                                          static_cast<std::uint32_t>(right));
}

struct FRHIBufferInfo
{
    const char* debugName = "";
    std::size_t size = 0;
    EBufferUsageFlags usage = EBufferUsageFlags::None;
    /// Of an index; 0 where the reader knows it.
    std::uint32_t stride = 0;
};

/// Memory of the graphics card, all zeros at first.
struct FRHIBuffer
{
    explicit FRHIBuffer(const FRHIBufferInfo& bufferInfo) : info(bufferInfo), bytes(bufferInfo.size) {}

    FRHIBufferInfo info;
    std::vector<std::byte> bytes;
    /// How many times it was written.
    std::uint32_t uploads = 0;
};

using FBufferRHIRef = std::shared_ptr<FRHIBuffer>;

/// A buffer as shaders read it.
struct FShaderResourceView
{
    FBufferRHIRef buffer;
    std::uint32_t stride = 0;
    EPixelFormat format = PF_Unknown;
};

enum class EVertexElementType : std::uint8_t
{
    VET_Float2,
    VET_Float3,
    VET_Float4,
    VET_PackedNormal,
    VET_Color,
};

struct FRayTracingGeometrySegment
{
    FBufferRHIRef VertexBuffer;
    EVertexElementType VertexBufferElementType = EVertexElementType::VET_Float3;
    std::uint32_t VertexBufferOffset = 0;
    std::uint32_t VertexBufferStride = 12;
    std::uint32_t MaxVertices = 0;
    std::uint32_t FirstPrimitive = 0;
    std::uint32_t NumPrimitives = 0;
    bool bForceOpaque = false;
    bool bAllowDuplicateAnyHitShaderInvocation = true;
    bool bEnabled = true;
};

/// What a ray-tracing geometry, always one of triangles, is built from.
struct FRayTracingGeometryInitializer
{
    FName DebugName;
    FBufferRHIRef IndexBuffer;
    std::uint32_t IndexBufferOffset = 0;
    std::uint32_t TotalPrimitiveCount = 0;
    std::vector<FRayTracingGeometrySegment> Segments;
    bool bFastBuild = false;
    bool bAllowUpdate = false;
    bool bAllowCompaction = true;
};

/// The structure that rays are traced against.
struct FRHIRayTracingGeometry
{
    /// What it was built from last.
    FRayTracingGeometryInitializer initializer;
    std::uint32_t builds = 0;
};

/// What the render thread tells the graphics card.
class FRHICommandList
{
public:
    /// The one whose commands are carried out at once.
    static FRHICommandList& GetImmediate();

    /// The whole buffer, to be written until it is unlocked.
    std::byte* LockBuffer(FRHIBuffer& buffer) { return buffer.bytes.data(); }

    void UnlockBuffer(FRHIBuffer& buffer) { ++buffer.uploads; }

    /// Builds it anew, whatever it was before.
    void BuildAccelerationStructures(FRHIRayTracingGeometry& geometry,
                                     std::span<const FRayTracingGeometrySegment> segments);
};

/// Something that the graphics card must be given before it is used. Used on the render thread; what it holds
/// there goes with it, or with the last frame that has drawn it.
class FRenderResource
{
public:
    FRenderResource() = default;
    FRenderResource(const FRenderResource&) = delete;
    FRenderResource& operator=(const FRenderResource&) = delete;
    virtual ~FRenderResource() = default;

    /// Does nothing for what is initialised already.
    void InitResource(FRHICommandList& commands);

protected:
    virtual void InitRHI(FRHICommandList&) {}

private:
    bool isInitialized_ = false;
};

/// Shaders may read it by themselves, through a view.
class FVertexBufferWithSRV : public FRenderResource
{
public:
    FBufferRHIRef VertexBufferRHI;
    /// Without a buffer where there is no view.
    FShaderResourceView ShaderResourceViewRHI;
};

class FIndexBuffer : public FRenderResource
{
public:
    FBufferRHIRef IndexBufferRHI;
};

/// Is built when it is initialised, if its initialiser has an index buffer and triangles.
class FRayTracingGeometry : public FRenderResource
{
public:
    FRayTracingGeometryInitializer Initializer;
    std::shared_ptr<FRHIRayTracingGeometry> RayTracingGeometryRHI;

protected:
    void InitRHI(FRHICommandList& commands) override;
};
