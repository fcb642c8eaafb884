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

/// Where a point is on the surface of a mesh, which may move. The weights are those of the triangle's first,
/// third and second corner.
struct FKelvorSnapping
{
    static const UScriptStruct& StaticStruct();

    FString Frame; // the digest of the mesh's topology
    FString Component;
    std::int32_t Primitive = 0;
    FVector Barycentric = {0, 0, 0};
    float Height = 0;
    FQuat Rotation = {1, 0, 0, 0}; // from the surface at the point back to the world
};

class UGeometryCacheComposer;

/// Mesh files, render geometry, what can be measured of both, and transformations of the plane.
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

    // A frame is a mesh of components at one moment. A point that was snapped to one of its triangles is
    // found again in every other frame with the same triangles.

    /// Finds the triangle nearest to a position in any of the frames. Without one, the snapping stays.
    void Snap(EKelvorResult& result, FKelvorSnapping& snapping, const FVector& position,
              const TArray<UKelvorDocumentReference*>& frames) const;
    /// The position in the first frame that fits, and how the surface has turned since, which is told in the
    /// axes of documents. Fails without a report when none fits.
    void Resnap(EKelvorResult& result, FVector& position, FQuat& rotation, const FKelvorSnapping& snapping,
                const TArray<UKelvorDocumentReference*>& frames) const;

    // Documents that hold an affine map of the plane. Rotations are in turns, shearing is an angle in
    // radians.

    /// Shears, scales, rotates and moves.
    UKelvorDocument* Compose(float shearing, FVector2D scaling, float rotation, FVector2D translation) const;
    UKelvorDocument* ComposeRotation(float rotation, FVector2D origin) const;
    /// Applies the second one first.
    UKelvorDocument* Combine(UKelvorDocumentReference* first, UKelvorDocumentReference* second) const;
    /// The inverse of `Compose`. What flattens the x axis is taken for the identity.
    bool Decompose(float& shearing, FVector2D& scaling, float& rotation, FVector2D& translation,
                   UKelvorDocumentReference* transformations) const;
    /// The two rows of the linear part, and the translation.
    bool Split(FVector2D& first, FVector2D& second, FVector2D& translation,
               UKelvorDocumentReference* transformations) const;
    UKelvorDocument* Stack(const FVector2D& first, const FVector2D& second,
                           const FVector2D& translation) const;
    /// The matrix for column vectors.
    bool Homogeneous(FMatrix& matrix, UKelvorDocumentReference* transformations) const;

    /// Reads one of the vectors in a node of any document.
    void FetchVector(FVector& value, bool& succeeded, UKelvorDocumentReference* target, FString query,
                     std::int32_t index, FVector defaultValue, bool permissive) const;

    /// Begins a new asset that records moving geometry, or gives null.
    static UGeometryCacheComposer* ComposeGeometryCache(const FString& assetPath);
};
