#pragma once

#include "engine/core/math.hpp"
#include "engine/render/resource.hpp"

#include <cassert>
#include <cstring>

// How vertex buffers become the vertices of a draw call.

enum class EVertexStreamUsage : std::uint8_t
{
    Default,
    /// Shaders read it through a view if they can.
    ManualFetch,
};

/// One of a vertex's inputs: where its elements lie in a buffer.
struct FVertexStreamComponent
{
    FBufferRHIRef buffer;
    /// Where the first vertex begins.
    std::uint32_t streamOffset = 0;
    /// Where the element begins within each vertex.
    std::uint8_t offset = 0;
    std::uint8_t stride = 0;
    EVertexElementType type = EVertexElementType::VET_Float3;
    EVertexStreamUsage usage = EVertexStreamUsage::Default;

    /// A vertex's element, or the first part of it.
    template <typename Element>
    Element Read(std::size_t vertex) const
    {
        const std::size_t position = streamOffset + vertex * stride + offset;
        assert(position + sizeof(Element) <= buffer->bytes.size());
        Element element;
        std::memcpy(&element, buffer->bytes.data() + position, sizeof element);
        return element;
    }
};

/// What all vertices are made of.
struct FVertexStreams
{
    FVertexStreamComponent PositionComponent;
    /// The tangent and the normal.
    FVertexStreamComponent TangentBasisComponents[2];
    /// Each with one set of coordinates or two.
    std::vector<FVertexStreamComponent> TextureCoordinates;
    FVertexStreamComponent ColorComponent;
};

/// The values that geometry caches are drawn with.
struct FGeometryCacheVertexFactoryUniformBufferParameters
{
    FVector3f MeshOrigin = {0, 0, 0};
    FVector3f MeshExtension = {0, 0, 0};
    FVector3f MotionBlurDataOrigin = {0, 0, 0};
    FVector3f MotionBlurDataExtension = {0, 0, 0};
    /// How much of the current positions goes into the previous ones.
    float MotionBlurPositionScale = 0;
};

struct FGeometryCacheManualVertexFetchUniformBufferParameters
{
    FShaderResourceView Position;
    FShaderResourceView MotionBlurData;
    FShaderResourceView TangentX;
    FShaderResourceView TangentZ;
    FShaderResourceView TexCoords;
    FShaderResourceView Color;
};

/// What a draw call of a geometry cache needs besides its factory.
struct FGeometryCacheVertexFactoryUserData
{
    FBufferRHIRef PositionBuffer;
    FBufferRHIRef MotionBlurDataBuffer;
    FGeometryCacheVertexFactoryUniformBufferParameters UniformBuffer;
    FGeometryCacheManualVertexFetchUniformBufferParameters ManualVertexFetchUniformBuffer;
};

class FVertexFactory : public FRenderResource
{
public:
    explicit FVertexFactory(ERHIFeatureLevel featureLevel) : featureLevel_(featureLevel) {}

    ERHIFeatureLevel GetFeatureLevel() const { return featureLevel_; }

    /// What a draw call reads. The user data is null for factories that need none.
    virtual FVertexStreams GetStreams(const FGeometryCacheVertexFactoryUserData* userData) const = 0;

private:
    ERHIFeatureLevel featureLevel_;
};

/// Draws meshes whose vertices don't move by themselves.
class FLocalVertexFactory : public FVertexFactory
{
public:
    struct FDataType : FVertexStreams
    {
        FShaderResourceView PositionComponentSRV;
        FShaderResourceView TangentsSRV;
        FShaderResourceView TextureCoordinatesSRV;
        FShaderResourceView ColorComponentsSRV;
        std::int32_t NumTexCoords = 0;
        std::int32_t LightMapCoordinateIndex = -1;
    };

    FLocalVertexFactory(ERHIFeatureLevel featureLevel, const char* debugName)
        : FVertexFactory(featureLevel), debugName_(debugName)
    {
    }

    /// Tells whose factory it is.
    const char* GetDebugName() const { return debugName_; }

    void SetData(FDataType data) { data_ = std::move(data); }

    const FDataType& GetData() const { return data_; }

    FVertexStreams GetStreams(const FGeometryCacheVertexFactoryUserData*) const override { return data_; }

private:
    const char* debugName_;
    FDataType data_;
};

/// Draws meshes that are replaced in each frame, with the motion between the last two.
class FGeometryCacheVertexVertexFactory : public FVertexFactory
{
public:
    struct FDataType : FVertexStreams
    {
        FVertexStreamComponent MotionBlurDataComponent;
    };

    using FVertexFactory::FVertexFactory;

    void SetData(FDataType data) { data_ = std::move(data); }

    const FDataType& GetData() const { return data_; }

    FVertexStreams GetStreams(const FGeometryCacheVertexFactoryUserData* userData) const override
    {
        FVertexStreams streams = data_;
        streams.PositionComponent.buffer = userData->PositionBuffer;
        return streams;
    }

private:
    FDataType data_;
};
