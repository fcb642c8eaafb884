#pragma once

#include "engine/world/component.hpp"

#include <memory>

class FPrimitiveSceneProxy;
class FScene;
class UPrimitiveComponent;
struct FMaterialRenderProxy;

/// What a surface's material means for the drawing of all of it.
struct FMaterialRelevance
{
    bool isOpaque = true;
    /// It is seen through whatever stands before it.
    bool disablesDepthTest = false;

    friend bool operator==(const FMaterialRelevance&, const FMaterialRelevance&) = default;
};

class UMaterialInterface : public UObject
{
public:
    static const UClass& StaticClass();

    UMaterialInterface();

    /// What the render thread knows it by. It may outlive the material.
    const std::shared_ptr<const FMaterialRenderProxy>& GetRenderProxy() const { return renderProxy_; }

    FMaterialRelevance relevance;

private:
    std::shared_ptr<const FMaterialRenderProxy> renderProxy_;
};

class UMaterial : public UMaterialInterface
{
public:
    static const UClass& StaticClass();

    /// What surfaces without a material of their own are drawn with. Always the same one.
    static UMaterial& GetDefaultMaterial();

    /// What the edges of triangles are drawn with. Always the same one.
    static UMaterial& GetWireframeMaterial();
};

/// Where a line has met a component.
struct FHitResult
{
    TWeakObjectPtr<AActor> hitObject;
    TWeakObjectPtr<UPrimitiveComponent> component;
    float time = 0;
    float distance = 0;
    std::int32_t faceIndex = -1;
    std::int32_t item = -1;
    FVector impactPoint = {0, 0, 0};
    FVector impactNormal = {0, 0, 0};
    FVector traceStart = {0, 0, 0};
    FVector traceEnd = {0, 0, 0};
    /// Where the thing that was moved along the line has come to rest; a mere line leaves them.
    FVector location = {0, 0, 0};
    FVector normal = {0, 0, 0};
};

/// How a component is drawn. A change shows once its render state is marked.
struct FRenderSettings
{
    bool isVisible = true;
    bool castsShadow = true;
    bool castsVolumetricTranslucentShadow = false;
    bool rendersInMainPass = true;
    bool rendersCustomDepth = false;
    bool receivesDecals = true;
    bool hasPrecomputedVolumetricLighting = false;
    /// Whether its motion is drawn.
    bool drawsVelocity = true;
    /// The lights that reach it, a bit for each.
    std::uint8_t lightingChannels = kDefaultLightingChannels;

    static constexpr std::uint8_t kDefaultLightingChannels = 1;
};

/// A component that can be seen. While it is registered, a proxy draws it on the render thread.
class UPrimitiveComponent : public USceneComponent
{
public:
    static const UClass& StaticClass();

    /// Gives all components that were marked new proxies or new places. The frame calls it.
    static void SendRenderUpdates();

    /// Finds the nearest hit between two points of the world.
    virtual bool LineTraceComponent(FHitResult& hit, const FVector& start, const FVector& end);

    /// Makes what draws the component, or null if there is nothing to draw.
    virtual std::unique_ptr<FPrimitiveSceneProxy> CreateSceneProxy();

    /// Null while the component isn't drawn.
    FPrimitiveSceneProxy* GetSceneProxy() const { return sceneProxy_; }

    /// Where it is drawn; null while it isn't registered.
    const FScene* GetScene() const { return scene_.get(); }

    /// Asks for a new proxy at the frame's end.
    void MarkRenderStateDirty() { Mark(isRenderStateDirty_); }

    bool IsRenderStateDirty() const { return isRenderStateDirty_; }

    /// Tells the proxy of the component's place and bounds at the frame's end.
    void MarkRenderTransformDirty() override { Mark(isRenderTransformDirty_); }

    bool IsRenderTransformDirty() const { return isRenderTransformDirty_; }

    void OnRegister() override;

    /// Takes the proxy away.
    void OnUnregister() override;

    /// By what classes that calculate bounds of their own multiply the extents.
    float boundsScale = 1;
    FRenderSettings renderSettings;

private:
    void Mark(bool& isDirty);
    void SendRenderUpdate();
    void DestroySceneProxy();

    std::shared_ptr<FScene> scene_;
    /// Its own, though only the render thread may destroy it.
    FPrimitiveSceneProxy* sceneProxy_ = nullptr;
    bool isRenderStateDirty_ = false;
    bool isRenderTransformDirty_ = false;
};

/// A component made of triangles. Its materials have the numbers of its parts.
class UMeshComponent : public UPrimitiveComponent
{
public:
    static const UClass& StaticClass();

    std::int32_t GetNumOverrideMaterials() const
    {
        return static_cast<std::int32_t>(overrideMaterials.size());
    }

    virtual std::int32_t GetNumMaterials() const { return GetNumOverrideMaterials(); }

    /// Null where the component has none of its own.
    virtual UMaterialInterface* GetMaterial(std::int32_t index) const;

    /// Appends all its materials.
    virtual void GetUsedMaterials(TArray<UMaterialInterface*>& materials, bool withDebugMaterials) const;

    /// That of all its materials together.
    FMaterialRelevance GetMaterialRelevance() const;

    TArray<UMaterialInterface*> overrideMaterials;
};
