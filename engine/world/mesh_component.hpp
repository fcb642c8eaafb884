#pragma once

#include "engine/world/component.hpp"

class UPrimitiveComponent;

class UMaterialInterface : public UObject
{
public:
    static const UClass& StaticClass();
};

class UMaterial : public UMaterialInterface
{
public:
    static const UClass& StaticClass();

    /// What surfaces without a material of their own are drawn with. Always the same one.
    static UMaterial& GetDefaultMaterial();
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
    bool isBlockingHit = false;
};

/// A component that can be seen.
class UPrimitiveComponent : public USceneComponent
{
public:
    static const UClass& StaticClass();

    /// Finds the nearest hit between two points of the world.
    virtual bool LineTraceComponent(FHitResult& hit, const FVector& start, const FVector& end);

    /// By what classes that calculate bounds of their own multiply the extents.
    float boundsScale = 1;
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

    TArray<UMaterialInterface*> overrideMaterials;
};
