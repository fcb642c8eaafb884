#pragma once

#include "Source/Kelvor/services/document.hpp"
#include "Source/Kelvor/services/numeric_geometry.hpp"

/// The numbers are those of orvan::numeric::geometry::MeshFormat, less one.
enum class EKelvorMeshFormat : std::uint8_t
{
    obj,
    ply,
    geo,
    unknown
};

const UEnum& StaticEnum(EKelvorMeshFormat);

/// Mesh files, render geometry and what can be measured of both.
class UKelvorNumericService : public UKelvorTarskBase
{
public:
    static const UClass& StaticClass();

    void Setup(EKelvorResult& result, UKelvorTarsk* tarsk);

    UKelvorDocument* Read(EKelvorResult& result, const FString& path, EKelvorMeshFormat format,
                          UKelvorDocumentReference* profile) const;
    void Write(EKelvorResult& result, UKelvorDocumentReference* source, const FString& path,
               EKelvorMeshFormat format) const;

    /// The render geometries of a mesh document, one for each of its components.
    void Yield(EKelvorResult& result, TArray<UKelvorNumericGeometry*>& geometries,
               UKelvorDocumentReference* mesh) const;
    /// The mesh document of render geometries; invalid ones are left out.
    UKelvorDocument* Construe(EKelvorResult& result, const TArray<UKelvorNumericGeometry*>& geometries) const;

    /// The point nearest to the start where a segment meets a triangle. False when it meets none, and when
    /// any geometry is invalid.
    static bool LineTrace(std::int32_t& geometryIndex, std::int32_t& primitiveIndex, FVector& point,
                          FVector& normal, float& distance, const TArray<UKelvorNumericGeometry*>& geometries,
                          const FVector& startPoint, const FVector& endPoint);

    /// Bounds of all geometries together, measured anew if asked for.
    static bool Bounds(FBoxSphereBounds& boxSphere, const TArray<UKelvorNumericGeometry*>& geometries,
                       bool recalculate);

    UKelvorDocument* MakeTopologyComplexityFilter(bool verticesConnectivity, bool verticesTriangulation,
                                                  bool orphanVerticesNum, bool edgesTriangulation,
                                                  bool nonManifoldEdgesNum, bool boundaryEdgesNum,
                                                  bool componentsNum, bool nonManifoldVerticesNum,
                                                  bool degenerateTrianglesNum) const;
    UKelvorDocument* GetTopologyComplexity(UKelvorDocumentReference* mesh,
                                           UKelvorDocumentReference* filter) const;
};
