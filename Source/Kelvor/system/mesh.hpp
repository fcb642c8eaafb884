#pragma once

#include "Source/Kelvor/services/numeric_geometry.hpp"
#include "engine/core/containers.hpp"
#include "engine/world/mesh_component.hpp"

class UEnum;
class UKelvorAdjointMeshComponent;
class UScriptStruct;

namespace orvan::kelvor
{

class SceneProxy;

} // namespace orvan::kelvor

enum class EKelvorVertexFactory : std::uint8_t
{
    /// Draws the motion of vertices, too.
    geoCache,
    local
};

const UEnum& StaticEnum(EKelvorVertexFactory);

/// Triangles of a geometry that are drawn with one material.
struct FKelvorMeshSection
{
    static const UScriptStruct& StaticStruct();

    UKelvorNumericGeometry* Geometry = nullptr;
    /// Counts the numbers in `triangles`, three for each of them.
    std::int32_t FirstPrimitiveIndex = 0;
    std::int32_t NumTriangles = 0;
};

/// Draws render geometries, whose streams may change in each frame.
class UKelvorMeshComponent : public UMeshComponent
{
public:
    static const UClass& StaticClass();

    /// Draws triangles as the section of a number, which is also that of its material: all of them if there
    /// is no count. False when the geometry is invalid or has no such triangles.
    bool CreateMeshSection(std::int32_t sectionIndex, UKelvorNumericGeometry* geometry,
                           std::int32_t firstPrimitiveIndex, std::int32_t numTriangles);
    bool ClearMeshSection(std::int32_t sectionIndex);
    void ClearAllMeshSections();

    std::int32_t GetNumSections() const { return static_cast<std::int32_t>(MeshSections.size()); }

    void SetVertexFactoryType(EKelvorVertexFactory vertexFactory);

    /// Draws a geometry's streams as they are now, for all sections that show it. The arrays are exchanged,
    /// not copied: afterwards they hold what was streamed some time ago. What changes the sections or their
    /// vertex factory draws what the arrays hold, so that the geometry is filled again before. What has
    /// another length than when the sections were made, or comes while three updates are still waiting, is
    /// dropped. False when the geometry isn't being drawn, or will be drawn anew in this frame anyway.
    bool StreamMeshGeometry(UKelvorNumericGeometry* geometry, bool positions, bool normals, bool uvs,
                            bool scalars, bool bounds);

    /// Lets another component draw the same sections from the same buffers, at its own place.
    bool Adjoin(UKelvorAdjointMeshComponent* adjoint);
    bool Disjoin(UKelvorAdjointMeshComponent* adjoint);

    /// From the geometries' stored bounds.
    FBoxSphereBounds CalcBounds(const FTransform& transform) const override;
    void UpdateBounds() override;
    std::int32_t GetNumMaterials() const override;
    std::unique_ptr<FPrimitiveSceneProxy> CreateSceneProxy() override;
    /// The component's location has no part in it.
    bool LineTraceComponent(FHitResult& hit, const FVector& start, const FVector& end) override;
    void OnUnregister() override;

    EKelvorVertexFactory GetVertexFactoryType() const { return VertexFactoryType; }

    const TMap<std::int32_t, FKelvorMeshSection>& GetMeshSections() const { return MeshSections; }

private:
    TArray<UKelvorNumericGeometry*> GetGeometries() const;
    void MarkAllDirty();
    /// Lets adjoints draw with the buffers of a proxy, or with none.
    void HandToAdjoints(const orvan::kelvor::SceneProxy* proxy);
    template <typename Function>
    void ForEachAdjoint(const Function& function);

    EKelvorVertexFactory VertexFactoryType = EKelvorVertexFactory::geoCache;
    TMap<std::int32_t, FKelvorMeshSection> MeshSections;
    /// Each once. Those that have gone or belong to another guide are dropped when it is walked.
    TArray<TWeakObjectPtr<UKelvorAdjointMeshComponent>> Adjoints;
};

/// Draws another component's sections once more: with its buffers, but at a place and with materials of its
/// own. Those that it lacks are the other one's.
class UKelvorAdjointMeshComponent : public UMeshComponent
{
public:
    static const UClass& StaticClass();

    FBoxSphereBounds CalcBounds(const FTransform& transform) const override;
    void GetUsedMaterials(TArray<UMaterialInterface*>& materials, bool withDebugMaterials) const override;
    std::int32_t GetNumMaterials() const override;
    std::unique_ptr<FPrimitiveSceneProxy> CreateSceneProxy() override;
    /// Traces the guide, where that one stands.
    bool LineTraceComponent(FHitResult& hit, const FVector& start, const FVector& end) override;

private:
    friend UKelvorMeshComponent;

    UKelvorMeshComponent* GuideMeshComponent = nullptr;
};
