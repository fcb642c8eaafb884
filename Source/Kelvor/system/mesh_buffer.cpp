/*
 * Holds a geometry's vertices and indices for drawing and brings new streams into them while they
 * are in use. Arrays are pushed into staging streams by the caller, and a render command then pops
 * them and writes them to the buffers, with mutex_ guarding the streams between the two. The
 * vertex factory type, fixed at construction, decides the layout: the geometry cache has two
 * position buffers that take turns, for motion, while the local factory has one, with tangents and
 * UVs interleaved. Create comes first, then AddBatch for the ray tracing segments and Rebuild to
 * build them. The commands capture the object itself, so it must outlive them.
 */
#include "Source/Kelvor/system/mesh_buffer.hpp"

#include "engine/world/frame.hpp"

#include <algorithm>

namespace orvan::kelvor
{

namespace
{

FRenderCommand createBuffer("CreateKelvorMeshBuffer");
FRenderCommand updateBuffer("UpdateKelvorMeshBuffer");
FRenderCommand initRayTracing("InitKelvorMeshRayTracingGeometry");
FRenderCommand addRayTracingBatch("AddKelvorMeshRayTracingGeometryBatch");
FRenderCommand rebuildRayTracing("RebuildKelvorMeshRayTracingGeometry");

const char* const kDebugName = "KelvorMeshBuffer";
const FName kRayTracingName = kDebugName;

/// A scalar from -1 to 1 as 0 to 254.
std::uint8_t PackScalar(float scalar)
{
    // Zero falls exactly on 127, the middle of the range; -1 gives 0 and 1 gives 254.
    return LowByte((scalar + 1) * 127);
}

FColor PackColor(const numeric::Vector4& scalars)
{
    // In the order of the bytes in PF_B8G8R8A8, the format of the colour buffer, so x ends up as
    // red and z as blue.
    return {.B = PackScalar(scalars.z),
            .G = PackScalar(scalars.y),
            .R = PackScalar(scalars.x),
            .A = PackScalar(scalars.w)};
}

/// One of a vertex's inputs, which begins at the given byte of each vertex.
template <typename Element>
FVertexStreamComponent Bind(const VertexBuffer<Element>& buffer, EVertexElementType type,
                            EVertexStreamUsage usage, std::uint32_t offset = 0)
{
    // The offset is narrowed to 8 bits, so it has to stay below 256. The largest one used here is
    // that of the third UV set, 2 * 8 = 16 bytes.
    return {.buffer = buffer.VertexBufferRHI,
            .offset = static_cast<std::uint8_t>(offset),
            .stride = buffer.GetStride(),
            .type = type,
            .usage = usage};
}

} // namespace

void IndexBuffer::InitRHI(FRHICommandList&)
{
    // Sized by NumIndices, which must be set before InitResource leads here.
    IndexBufferRHI = std::make_shared<FRHIBuffer>(FRHIBufferInfo{
        "KelvorMeshIndexBuffer", std::size_t{NumIndices} * sizeof(std::int32_t),
        EBufferUsageFlags::IndexBuffer | EBufferUsageFlags::ShaderResource | EBufferUsageFlags::Dynamic,
        sizeof(std::int32_t)});
}

// The type stays the same from here on: the casts in CreateGeometryCacheResources and
// CreateLocalResources rely on the same test having chosen the factory.
Buffer::Buffer(ERHIFeatureLevel featureLevel, EKelvorVertexFactory vertexFactoryType)
    : vertexFactoryType_(vertexFactoryType)
{
    if (IsGeometryCache())
        vertexFactory_ = std::make_shared<FGeometryCacheVertexVertexFactory>(featureLevel);
    else
        vertexFactory_ = std::make_shared<FLocalVertexFactory>(featureLevel, kDebugName);
}

void Buffer::Create(UKelvorNumericGeometry& geometry)
{
    // Copied, unlike the streams, which are exchanged: the geometry needs its triangles afterwards
    // for checking sections.
    indices_ = geometry.triangles;
    PushAll(geometry, {true, true, true, true});
    // What isn't there now never gets any room.
    positions_.Fix();
    normals_.Fix();
    tangents_.Fix();
    std::ranges::for_each(uvs_, &StagingStream<FVector2f>::Fix);
    scalars_.Fix();
    // Until an update comes, both position buffers of the geometry cache hold the same positions,
    // so the motion that this allows in SetupBatch is none.
    updateFrame_ = GFrameNumber + 1;
    createBuffer.Enqueue([this](FRHICommandList& commands) { CreateResources(commands); });
    if (IsRayTracingEnabled())
        initRayTracing.Enqueue([this](FRHICommandList&) { InitRayTracingGeometry(); });
}

bool Buffer::Update(UKelvorNumericGeometry& geometry, const StreamSelection& selection)
{
    {
        // Held for the exchange only and released before the command is enqueued, so that the
        // render thread seldom waits for it.
        const std::lock_guard lock(mutex_);
        PushAll(geometry, selection);
    }
    // The selection is captured by value: the command has to pop just those streams that were
    // pushed above.
    updateBuffer.Enqueue([this, selection](FRHICommandList& commands)
                         { UpdateResources(commands, selection); });
    return true;
}

void Buffer::PushAll(UKelvorNumericGeometry& geometry, const StreamSelection& selection)
{
    if (selection.positions)
        positions_.Push(geometry.vertices);
    if (selection.normals)
    {
        // Normals and tangents go together, as WriteNormals pops both.
        normals_.Push(geometry.normals);
        tangents_.Push(geometry.tangents);
    }
    if (selection.uvs)
    {
        TArray<float>* const uvs[] = {&geometry.uv0s, &geometry.uv1s, &geometry.uv2s, &geometry.uv3s};
        for (std::size_t set = 0; set < uvs_.size(); ++set)
        {
            // The sets in use thus form an unbroken run from the first. If set 1 is empty while 0
            // and 2 are filled, the loop ends at 1, set 2 is never pushed, and CountUvs gives 1.
            uvs_[set].Push(*uvs[set]);
            if (uvs_[set].GetCount() == 0)
                break; // those behind a missing set have no room
        }
    }
    if (selection.scalars)
        scalars_.Push(geometry.scalars);
}

void Buffer::CreateResources(FRHICommandList& commands)
{
    // Updates may already be pushing streams on another thread while this command runs.
    const std::lock_guard lock(mutex_);
    // Set before InitResource, since InitRHI takes the size of the buffer from it.
    indexBuffer_.NumIndices = static_cast<std::uint32_t>(indices_.size());
    indexBuffer_.InitResource(commands);
    std::ranges::copy(indices_,
                      reinterpret_cast<std::int32_t*>(commands.LockBuffer(*indexBuffer_.IndexBufferRHI)));
    commands.UnlockBuffer(*indexBuffer_.IndexBufferRHI);
    // Swapping with an empty array gives the memory back, which clear() would keep.
    TArray<std::int32_t>().swap(indices_);

    // Created before the branch, because both layouts bind it.
    colorBuffer_.Create(commands, scalars_.GetCount(), 1, PF_B8G8R8A8);
    WriteScalars(commands);
    if (IsGeometryCache())
        CreateGeometryCacheResources(commands);
    else
        CreateLocalResources(commands);
    // Comes last, after the branch above has given the factory its data.
    vertexFactory_->InitResource(commands);
}

void Buffer::CreateGeometryCacheResources(FRHICommandList& commands)
{
    // Popped once and written to both buffers, so that the previous positions equal the current
    // ones until the first update.
    const std::span<const FVector3f> positions = positions_.Pop();
    for (VertexBuffer<FVector3f>& buffer : positionBuffers_)
    {
        buffer.Create(commands, positions.size(), 1, PF_R32_FLOAT);
        buffer.Write(commands, positions);
    }
    tangentBuffer_.Create(commands, tangents_.GetCount(), 1, PF_R8G8B8A8_SNORM);
    normalBuffer_.Create(commands, normals_.GetCount(), 1, PF_R8G8B8A8_SNORM);
    WriteNormals(commands);
    // The sets lie one behind another, each as long as the positions. With 100 vertices, set 1
    // begins at byte 100 * 8 = 800, and WriteUvs must put it there.
    uvBuffer_.Create(commands, positions.size(), CountUvs(), PF_R32_FLOAT);
    WriteUvs(commands);

    using enum EVertexElementType;
    constexpr auto kUsage = EVertexStreamUsage::Default;
    FGeometryCacheVertexVertexFactory::FDataType data;
    data.PositionComponent = Bind(positionBuffers_[0], VET_Float3, kUsage);
    data.TangentBasisComponents[0] = Bind(tangentBuffer_, VET_PackedNormal, kUsage);
    data.TangentBasisComponents[1] = Bind(normalBuffer_, VET_PackedNormal, kUsage);
    for (std::uint32_t set = 0; set < CountUvs(); ++set)
    {
        data.TextureCoordinates.push_back(
            {.buffer = uvBuffer_.VertexBufferRHI,
             .streamOffset = static_cast<std::uint32_t>(set * positions.size() * sizeof(FVector2f)),
             .stride = sizeof(FVector2f),
             .type = VET_Float2,
             .usage = kUsage});
    }
    data.ColorComponent = Bind(colorBuffer_, VET_Color, kUsage);
    // The binding fits the start only. Once updates make the two buffers change places, SetupBatch
    // names the right ones for each batch.
    data.MotionBlurDataComponent = Bind(positionBuffers_[1], VET_Float3, kUsage);
    static_cast<FGeometryCacheVertexVertexFactory&>(*vertexFactory_).SetData(std::move(data));
}

void Buffer::CreateLocalResources(FRHICommandList& commands)
{
    const std::uint32_t count = positions_.GetCount();
    positionBuffers_[0].Create(commands, count, 1, PF_R32_FLOAT);
    positionBuffers_[0].Write(commands, positions_.Pop());
    // Two elements for each vertex, the tangent and then the normal, in the order in which
    // WriteNormals fills them and the offsets below read them.
    tangentBuffer_.Create(commands, count, 2, PF_R8G8B8A8_SNORM);
    WriteNormals(commands);
    uvBuffer_.Create(commands, count, CountUvs(), PF_G32R32F);
    WriteUvs(commands);

    using enum EVertexElementType;
    constexpr auto kFetched = EVertexStreamUsage::ManualFetch;
    FLocalVertexFactory::FDataType data;
    data.PositionComponent = Bind(positionBuffers_[0], VET_Float3, EVertexStreamUsage::Default);
    data.TangentBasisComponents[0] = Bind(tangentBuffer_, VET_PackedNormal, kFetched);
    data.TangentBasisComponents[1] = Bind(tangentBuffer_, VET_PackedNormal, kFetched, sizeof(FPackedNormal));
    // With three sets, the first component is a Float4 at byte 0 for sets 0 and 1, and the second
    // a Float2 at byte 16 for set 2. NumTexCoords still counts three.
    for (std::uint32_t set = 0; set < CountUvs(); set += 2) // in pairs, as far as there are
    {
        const EVertexElementType type = set + 1 < CountUvs() ? VET_Float4 : VET_Float2;
        data.TextureCoordinates.push_back(Bind(uvBuffer_, type, kFetched, set * sizeof(FVector2f)));
    }
    data.ColorComponent = Bind(colorBuffer_, VET_Color, kFetched);
    data.PositionComponentSRV = positionBuffers_[0].ShaderResourceViewRHI;
    data.TangentsSRV = tangentBuffer_.ShaderResourceViewRHI;
    data.TextureCoordinatesSRV = uvBuffer_.ShaderResourceViewRHI;
    data.ColorComponentsSRV = colorBuffer_.ShaderResourceViewRHI;
    data.NumTexCoords = static_cast<std::int32_t>(CountUvs());
    static_cast<FLocalVertexFactory&>(*vertexFactory_).SetData(std::move(data));
}

void Buffer::UpdateResources(FRHICommandList& commands, const StreamSelection& selection)
{
    const std::lock_guard lock(mutex_);
    if (selection.positions)
        WritePositions(commands);
    if (selection.normals)
        WriteNormals(commands);
    if (selection.uvs)
        WriteUvs(commands);
    if (selection.scalars)
        WriteScalars(commands);
    // Comes after the writing, since WritePositions may have changed which buffer is the current
    // one.
    if (IsGeometryCache() && IsRayTracingEnabled())
        FollowPositions(commands);
}

void Buffer::WritePositions(FRHICommandList& commands)
{
    const std::span<const FVector3f> positions = positions_.Pop();
    if (positions.empty())
        return; // they were dropped, and the current ones stay
    // Turned only after the test above, or a dropped update would make the old positions current.
    // From parity 0, an update writes buffer 1 and leaves buffer 0 as the previous one; the next
    // does the reverse. The local factory has a single buffer, so its parity stays.
    if (IsGeometryCache())
        ++positionParity_;
    positionBuffers_[positionParity_ & 1].Write(commands, positions);
    // SetupBatch shows motion up to this frame: after an update in frame 10 it does so in 10 and
    // 11, and no longer from 12 on.
    updateFrame_ = FRenderThread::frameNumber + 1;
}

void Buffer::WriteNormals(FRHICommandList& commands)
{
    if (IsGeometryCache())
    {
        tangentBuffer_.Write(commands, tangents_.Pop());
        normalBuffer_.Write(commands, normals_.Pop());
    }
    else
    {
        // Begins at element 0 and goes on in steps of 2, so the tangent of vertex 5 is element 10
        // and its normal element 11.
        tangentBuffer_.Write(commands, tangents_.Pop(), 0, 2);
        tangentBuffer_.Write(commands, normals_.Pop(), 1, 2);
    }
}

void Buffer::WriteUvs(FRHICommandList& commands)
{
    const std::uint32_t sets = CountUvs();
    for (std::uint32_t set = 0; set < sets; ++set)
    {
        const std::span<const FVector2f> uvs = uvs_[set].Pop();
        // The geometry cache has whole sets behind each other, the local factory the sets of a
        // vertex side by side: there, with three sets, set 1 of vertex 5 is element 5 * 3 + 1 =
        // 16.
        if (IsGeometryCache())
            uvBuffer_.Write(commands, uvs, set * uvs.size());
        else
            uvBuffer_.Write(commands, uvs, set, sets);
    }
}

void Buffer::WriteScalars(FRHICommandList& commands)
{
    // Scalars wait as floats and are packed into colours only while they are written.
    colorBuffer_.Write(commands, scalars_.Pop(), 0, 1, PackColor);
}

std::uint32_t Buffer::CountUvs() const
{
    // PushAll leaves no gap between filled sets, so the count is also the number after the last
    // one.
    return static_cast<std::uint32_t>(
        std::ranges::count_if(uvs_, [](const StagingStream<FVector2f>& set) { return set.GetCount() != 0; }));
}

void Buffer::SetupBatch(FMeshBatch& batch) const
{
    batch.VertexFactory = vertexFactory_;
    batch.IndexBuffer = indexBuffer_.IndexBufferRHI;
    // Without vertices this gives 0, where a plain subtraction would wrap around to the largest
    // unsigned number.
    batch.MaxVertexIndex = std::max(GetNumVertices(), 1u) - 1;
    if (!IsGeometryCache())
        return;

    const VertexBuffer<FVector3f>& positions = GetCurrentPositions();
    // The lowest bit of the inverted parity picks the other buffer: with parity 3 the current one
    // is 1 and this is 0.
    const VertexBuffer<FVector3f>& previous = positionBuffers_[~positionParity_ & 1];
    // Weighs the previous positions against the current ones. Soon after an update it is 1, and
    // motion comes from the previous buffer; later it is 0 and the position scale 1, so that
    // vertices at rest don't go on blurring.
    const float motion = FRenderThread::frameNumber <= updateFrame_ ? 1 : 0;
    batch.VertexFactoryUserData =
        std::make_shared<FGeometryCacheVertexFactoryUserData>(FGeometryCacheVertexFactoryUserData{
            .PositionBuffer = positions.VertexBufferRHI,
            .MotionBlurDataBuffer = previous.VertexBufferRHI,
            .UniformBuffer = {.MeshExtension = {1, 1, 1},
                              .MotionBlurDataExtension = {motion, motion, motion},
                              .MotionBlurPositionScale = 1 - motion},
            .ManualVertexFetchUniformBuffer = {.Position = positions.ShaderResourceViewRHI,
                                               .MotionBlurData = previous.ShaderResourceViewRHI,
                                               .TangentX = tangentBuffer_.ShaderResourceViewRHI,
                                               .TangentZ = normalBuffer_.ShaderResourceViewRHI,
                                               .TexCoords = uvBuffer_.ShaderResourceViewRHI,
                                               .Color = colorBuffer_.ShaderResourceViewRHI}});
}

bool Buffer::Holds(const Batch& batch) const
{
    // Calculated in 64 bits, so that a large count can't wrap around and pass. A batch from index
    // 6 with 2 triangles needs 12 indices.
    return batch.FirstIndex + std::int64_t{3} * batch.NumTriangles <= GetNumIndices();
}

std::size_t Buffer::GetAllocatedSize() const
{
    // Render commands change the streams and free the indices, so sizes are read under the lock.
    // Only staging memory is counted, not the buffers.
    const std::lock_guard lock(mutex_);
    std::size_t size = indices_.capacity() * sizeof(std::int32_t) + positions_.GetAllocatedSize() +
                       normals_.GetAllocatedSize() + tangents_.GetAllocatedSize() +
                       scalars_.GetAllocatedSize();
    for (const StagingStream<FVector2f>& set : uvs_)
        size += set.GetAllocatedSize();
    return size;
}

void Buffer::InitRayTracingGeometry()
{
    static std::int32_t count = 0; // the render thread's
    // Replaces the whole initializer, segments included, so AddBatch has to be called after
    // Create. Updates are allowed because FollowPositions builds again whenever streams were
    // written.
    rayTracingGeometry_.Initializer = {.DebugName = FName(kRayTracingName, count++),
                                       .IndexBuffer = nullptr,
                                       .Segments = {},
                                       .bFastBuild = true,
                                       .bAllowUpdate = true,
                                       .bAllowCompaction = false};
}

void Buffer::AddBatch(Batch& batch)
{
    // Only a batch that starts at index 0 becomes a segment, as a segment is given a number of
    // triangles but no start. Others keep the SegmentIndex they had.
    if (!IsRayTracingEnabled() || batch.FirstIndex != 0)
        return;
    const auto numTriangles = static_cast<std::uint32_t>(batch.NumTriangles);
    addRayTracingBatch.Enqueue(
        [this, numTriangles](FRHICommandList&)
        {
            FRayTracingGeometryInitializer& initializer = rayTracingGeometry_.Initializer;
            initializer.Segments.push_back({.VertexBuffer = GetCurrentPositions().VertexBufferRHI,
                                            .MaxVertices = GetNumVertices(),
                                            .NumPrimitives = numTriangles});
            initializer.TotalPrimitiveCount += numTriangles;
        });
    // Counted here and not in the command, so that the caller has the number at once. It matches
    // the place in Segments because commands run in the order in which they were enqueued.
    batch.SegmentIndex = segmentCount_++;
}

void Buffer::Rebuild()
{
    if (!IsRayTracingEnabled())
        return;
    rebuildRayTracing.Enqueue(
        [this](FRHICommandList& commands)
        {
            // Read inside the command, since the index buffer is itself created by one. Without
            // triangles it stays null.
            if (rayTracingGeometry_.Initializer.TotalPrimitiveCount != 0)
                rayTracingGeometry_.Initializer.IndexBuffer = indexBuffer_.IndexBufferRHI;
            rayTracingGeometry_.InitResource(commands);
        });
}

void Buffer::FollowPositions(FRHICommandList& commands)
{
    std::vector<FRayTracingGeometrySegment>& segments = rayTracingGeometry_.Initializer.Segments;
    // The segments still refer to the buffer that was current before, so they are redirected ahead
    // of the build.
    for (FRayTracingGeometrySegment& segment : segments)
        segment.VertexBuffer = GetCurrentPositions().VertexBufferRHI;
    // There may be no geometry yet if Rebuild's command hasn't run; the segments are up to date by
    // then all the same.
    if (GetRayTracingGeometry())
        commands.BuildAccelerationStructures(*GetRayTracingGeometry(), segments);
}

} // namespace orvan::kelvor
