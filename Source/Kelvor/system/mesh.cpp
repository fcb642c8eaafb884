/*
 * Keeps a numbered map of triangle ranges, turns it into a scene proxy that draws them, and lets
 * adjoint components draw them again from the same buffers. A change of the map marks the render
 * state of the component and its adjoints dirty, so that proxies are made anew, while
 * StreamMeshGeometry feeds the buffers of the proxy that is there. The link to an adjoint is kept
 * on both sides, as a weak pointer in Adjoints and as the adjoint's GuideMeshComponent, and holds
 * only where the two agree. Adjoints are handed each new proxy and lose it when the component is
 * unregistered.
 */
#include "Source/Kelvor/system/mesh.hpp"

#include "Source/Kelvor/services/numeric.hpp"
#include "Source/Kelvor/system/mesh_proxy.hpp"
#include "engine/object/declare.hpp"

#include <algorithm>

using orvan::kelvor::AdjointSceneProxy;
using orvan::kelvor::SceneProxy;

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "system/mesh_290420"};

const FMetadata kComponentMetadata = {{"BlueprintSpawnableComponent", ""},
                                      {"ClassGroupNames", "Rendering Common"},
                                      {"HideCategories", "Physics Collision Navigation Trigger"}};

/// Whether the triangles and all their vertices exist.
bool IsValidSection(const FKelvorMeshSection& section)
{
    if (!orvan::kelvor::IsValidGeometry(section.Geometry))
        return false;
    const std::span<const std::int32_t> indices = section.Geometry->triangles;
    const std::int64_t first = section.FirstPrimitiveIndex;
    // Widened before the multiplication, since three times a large NumTriangles would overflow 32
    // bits.
    const std::int64_t count = std::int64_t{3} * section.NumTriangles;
    const auto size = static_cast<std::int64_t>(indices.size());
    // Must precede the subspan below, which is undefined outside the array. With 12 indices, a
    // start of 6 and 2 triangles end at 12 and pass; a start of 9 and 2 triangles end at 15 and
    // fail. A start at the very end fails even with no triangles, so an empty geometry has no
    // valid section.
    if (first < 0 || first >= size || count < 0 || first + count > size)
        return false;
    // The vertices are counted in numbers, three for each: 12 of them make 4 vertices, and the
    // highest valid index is 3.
    const auto numVertices = static_cast<std::int64_t>(section.Geometry->vertices.size() / 3);
    return std::ranges::all_of(
        indices.subspan(static_cast<std::size_t>(first), static_cast<std::size_t>(count)),
        [&](std::int32_t vertex) { return vertex >= 0 && vertex < numVertices; });
}

} // namespace

const UEnum& StaticEnum(EKelvorVertexFactory)
{
    // The values must stay in step with the enumerators, of which geoCache is 0 and local is 1.
    static const UEnum type(kHeader, "EKelvorVertexFactory",
                            {{"geoCache", 0, "Geometry Cache"}, {"local", 1, "Local"}});
    return type;
}

const UScriptStruct& FKelvorMeshSection::StaticStruct()
{
    using namespace declare;
    using Self = FKelvorMeshSection;
    static const UScriptStruct type(kHeader, "KelvorMeshSection",
                                    {Field("Geometry", &Self::Geometry),
                                     Field("FirstPrimitiveIndex", &Self::FirstPrimitiveIndex),
                                     Field("NumTriangles", &Self::NumTriangles)});
    return type;
}

const UClass& UKelvorMeshComponent::StaticClass()
{
    using namespace declare;
    using Self = UKelvorMeshComponent;
    // The defaults stand in these strings only; C++ callers pass all arguments. The -1 for
    // numTriangles is what CreateMeshSection takes as no count.
    static const UClass type =
        Class<Self, UMeshComponent>(kHeader, "KelvorMeshComponent", "Kelvor|Mesh")
            .Metadata(kComponentMetadata)
            .Function("CreateMeshSection", &Self::CreateMeshSection,
                      "sectionIndex, geometry, firstPrimitiveIndex=0, numTriangles=-1",
                      Advanced("firstPrimitiveIndex, numTriangles"))
            .Function("ClearMeshSection", &Self::ClearMeshSection, "sectionIndex")
            .Function("ClearAllMeshSections", &Self::ClearAllMeshSections, "")
            .Function("GetNumSections", &Self::GetNumSections, "", Pure)
            .Function("SetVertexFactoryType", &Self::SetVertexFactoryType, "vertexFactory")
            .Function("StreamMeshGeometry", &Self::StreamMeshGeometry,
                      "geometry=None, positions=false, normals=false, uvs=false, scalars=false, bounds=false")
            .Function("Adjoin", &Self::Adjoin, "adjoint")
            .Function("Disjoin", &Self::Disjoin, "adjoint")
            .Property("MeshSections", &Self::MeshSections, CPF_Transient | CPF_Private);
    return type;
}

bool UKelvorMeshComponent::CreateMeshSection(std::int32_t sectionIndex, UKelvorNumericGeometry* geometry,
                                             std::int32_t firstPrimitiveIndex, std::int32_t numTriangles)
{
    // Any negative count is replaced, by the whole triangles of the geometry: 12 indices give 4.
    // Without a live geometry it stays negative, and the check below refuses it.
    if (numTriangles < 0 && IsLive(geometry))
        numTriangles = static_cast<std::int32_t>(geometry->triangles.size() / 3);
    const FKelvorMeshSection section = {geometry, firstPrimitiveIndex, numTriangles};
    if (!IsValidSection(section))
        return false;
    // Replaces a section that has the same number. A refused one has returned before, so the old
    // section stays.
    MeshSections[sectionIndex] = section;
    MarkAllDirty();
    return true;
}

bool UKelvorMeshComponent::ClearMeshSection(std::int32_t sectionIndex)
{
    // An unknown number changes nothing, so no proxy is made anew for it.
    if (MeshSections.erase(sectionIndex) == 0)
        return false;
    MarkAllDirty();
    return true;
}

void UKelvorMeshComponent::ClearAllMeshSections()
{
    MeshSections.clear();
    MarkAllDirty();
}

void UKelvorMeshComponent::SetVertexFactoryType(EKelvorVertexFactory vertexFactory)
{
    VertexFactoryType = vertexFactory;
    // The vertex factory is chosen when a buffer is constructed, so a change needs new proxies,
    // also for the adjoints that draw from these buffers. The bounds don't depend on it.
    MarkRenderStateDirty();
    ForEachAdjoint([](UKelvorAdjointMeshComponent& adjoint) { adjoint.MarkRenderStateDirty(); });
}

bool UKelvorMeshComponent::StreamMeshGeometry(UKelvorNumericGeometry* geometry, bool positions, bool normals,
                                              bool uvs, bool scalars, bool bounds)
{
    const auto* const proxy = static_cast<const SceneProxy*>(GetSceneProxy());
    // A dirty proxy is about to be replaced by one that is filled from the geometry's arrays, so
    // streaming into it would be lost.
    if (!proxy || IsRenderStateDirty() || !IsLive(geometry))
        return false;
    const bool isDrawn = std::ranges::any_of(MeshSections, [&](const auto& element)
                                             { return element.second.Geometry == geometry; });
    const auto buffer = proxy->GetBuffers()->find(geometry->GetUniqueID());
    // Update stands last because it exchanges the geometry's arrays: a refusal by the earlier
    // tests leaves them as they were. The test for the end also guards the dereference.
    if (!isDrawn || buffer == proxy->GetBuffers()->end() ||
        !buffer->second->Update(*geometry, {positions, normals, uvs, scalars}))
        return false;
    if (bounds)
    {
        UpdateBounds();
        // Marks just the transform, not the render state, so that the proxy and the buffers that
        // were updated above stay in use.
        MarkRenderTransformDirty();
        ForEachAdjoint([](UKelvorAdjointMeshComponent& adjoint) { adjoint.MarkRenderTransformDirty(); });
    }
    return true;
}

bool UKelvorMeshComponent::Adjoin(UKelvorAdjointMeshComponent* adjoint)
{
    if (!IsLive(adjoint))
        return false;
    // An adjoint that is listed already isn't added again, or ForEachAdjoint would call it twice.
    if (std::ranges::find(Adjoints, TWeakObjectPtr(adjoint)) == Adjoints.end())
        Adjoints.emplace_back(adjoint);
    // This alone takes the adjoint from a former guide, which drops it from its list at its next
    // walk. It comes before the two calls below because the adjoint's bounds and proxy are made
    // from its guide.
    adjoint->GuideMeshComponent = this;
    adjoint->UpdateBounds();
    adjoint->MarkRenderStateDirty();
    return true;
}

bool UKelvorMeshComponent::Disjoin(UKelvorAdjointMeshComponent* adjoint)
{
    // One that has moved on to another guide is that one's.
    if (std::erase(Adjoints, TWeakObjectPtr(adjoint)) == 0 || !IsLive(adjoint) ||
        adjoint->GuideMeshComponent != this)
        return false;
    // Cleared first, so that the adjoint's bounds fall back to those of the base class and it gets
    // no further proxy.
    adjoint->GuideMeshComponent = nullptr;
    adjoint->UpdateBounds();
    adjoint->MarkRenderStateDirty();
    return true;
}

FBoxSphereBounds UKelvorMeshComponent::CalcBounds(const FTransform& transform) const
{
    FBoxSphereBounds sum;
    // Without bounds from the service, a unit box about the origin is returned as it is, without
    // the transform or boundsScale.
    if (!UKelvorNumericService::Bounds(sum, GetGeometries(), false))
        return {{0, 0, 0}, {1, 1, 1}, 1};
    sum = sum.TransformBy(transform);
    // Scaled after the transform, so that the box grows about its own centre and doesn't move: an
    // extent of 2 with a scale of 1.5 becomes 3.
    sum.boxExtent = sum.boxExtent * boundsScale;
    sum.sphereRadius *= boundsScale;
    return sum;
}

void UKelvorMeshComponent::UpdateBounds()
{
    UMeshComponent::UpdateBounds();
    // Adjoints calculate their bounds from this component's sections, so they have to follow each
    // update here.
    ForEachAdjoint([](UKelvorAdjointMeshComponent& adjoint) { adjoint.UpdateBounds(); });
}

std::int32_t UKelvorMeshComponent::GetNumMaterials() const
{
    return std::max(GetNumSections(), GetNumOverrideMaterials());
}

std::unique_ptr<FPrimitiveSceneProxy> UKelvorMeshComponent::CreateSceneProxy()
{
    std::unique_ptr<SceneProxy> proxy;
    // Sections are checked again, since the arrays of a geometry may have changed after
    // CreateMeshSection. A single invalid one leaves the component without a proxy.
    if (IsLive(this) &&
        std::ranges::all_of(MeshSections, [](const auto& element) { return IsValidSection(element.second); }))
        proxy = std::make_unique<SceneProxy>(*this);
    // Null is handed on as well, so that adjoints let go of the former proxy. They get a plain
    // pointer; the caller owns the proxy.
    HandToAdjoints(proxy.get());
    return proxy;
}

bool UKelvorMeshComponent::LineTraceComponent(FHitResult& hit, const FVector& start, const FVector& end)
{
    hit = {};
    const FTransform inverse = GetComponentTransform().Inverse();
    // Collects the result apart from hit, which stays empty after a miss.
    FHitResult found;
    if (!UKelvorNumericService::LineTrace(found.item, found.faceIndex, found.impactPoint, found.impactNormal,
                                          found.distance, GetGeometries(), inverse.TransformVector(start),
                                          inverse.TransformVector(end)))
        return false;
    hit = found;
    hit.hitObject = GetOwner();
    hit.component = this;
    hit.time = hit.distance;
    hit.traceStart = start;
    hit.traceEnd = end;
    return true;
}

void UKelvorMeshComponent::OnUnregister()
{
    // Comes before the base class's part, so that adjoints no longer refer to the proxy while the
    // component is being unregistered.
    HandToAdjoints(nullptr);
    UMeshComponent::OnUnregister();
}

TArray<UKelvorNumericGeometry*> UKelvorMeshComponent::GetGeometries() const
{
    TArray<UKelvorNumericGeometry*> geometries;
    // One entry for each section, so a geometry that two sections show is listed twice.
    for (const auto& [index, section] : MeshSections)
        geometries.push_back(section.Geometry);
    return geometries;
}

void UKelvorMeshComponent::MarkAllDirty()
{
    // Takes the adjoints' bounds along, which is why the loop below marks only their render state.
    UpdateBounds();
    MarkRenderStateDirty();
    ForEachAdjoint([](UKelvorAdjointMeshComponent& adjoint) { adjoint.MarkRenderStateDirty(); });
}

template <typename Function>
void UKelvorMeshComponent::ForEachAdjoint(const Function& function)
{
    // The loop below dereferences without a test and relies on this. A pointer that has expired is
    // dropped before its guide is compared.
    std::erase_if(Adjoints, [this](const TWeakObjectPtr<UKelvorAdjointMeshComponent>& adjoint)
                  { return !adjoint || adjoint->GuideMeshComponent != this; });
    for (const TWeakObjectPtr<UKelvorAdjointMeshComponent>& adjoint : Adjoints)
        function(*adjoint);
}

void UKelvorMeshComponent::HandToAdjoints(const SceneProxy* proxy)
{
    ForEachAdjoint(
        [proxy](UKelvorAdjointMeshComponent& adjoint)
        {
            // An adjoint without a proxy is passed over. The cast holds because its
            // CreateSceneProxy makes no other type.
            if (auto* const drawn = static_cast<AdjointSceneProxy*>(adjoint.GetSceneProxy()))
                drawn->SetGuide(proxy);
        });
}

const UClass& UKelvorAdjointMeshComponent::StaticClass()
{
    using namespace declare;
    using Self = UKelvorAdjointMeshComponent;
    static const UClass type = Class<Self, UMeshComponent>(kHeader, "KelvorAdjointMeshComponent")
                                   .Metadata(kComponentMetadata)
                                   .Property("GuideMeshComponent", &Self::GuideMeshComponent, CPF_Transient);
    return type;
}

FBoxSphereBounds UKelvorAdjointMeshComponent::CalcBounds(const FTransform& transform) const
{
    // The guide's sections and boundsScale are used with the transform passed in, which gives the
    // bounds at the adjoint's own place.
    return IsLive(GuideMeshComponent) ? GuideMeshComponent->CalcBounds(transform)
                                      : UMeshComponent::CalcBounds(transform);
}

void UKelvorAdjointMeshComponent::GetUsedMaterials(TArray<UMaterialInterface*>& materials,
                                                   bool withDebugMaterials) const
{
    UMeshComponent::GetUsedMaterials(materials, withDebugMaterials);
    // Adds the guide's materials to the adjoint's own, since sections may be drawn with either.
    if (IsLive(GuideMeshComponent))
        GuideMeshComponent->GetUsedMaterials(materials, withDebugMaterials);
}

std::int32_t UKelvorAdjointMeshComponent::GetNumMaterials() const
{
    return IsLive(GuideMeshComponent) ? GuideMeshComponent->GetNumMaterials()
                                      : UMeshComponent::GetNumMaterials();
}

std::unique_ptr<FPrimitiveSceneProxy> UKelvorAdjointMeshComponent::CreateSceneProxy()
{
    if (!IsLive(GuideMeshComponent))
        return nullptr;
    return std::make_unique<AdjointSceneProxy>(*this, *GuideMeshComponent);
}

bool UKelvorAdjointMeshComponent::LineTraceComponent(FHitResult& hit, const FVector& start,
                                                     const FVector& end)
{
    // A hit names the guide as its component, not the adjoint. Without a live guide, hit is left
    // untouched, whereas a miss by the guide clears it.
    return IsLive(GuideMeshComponent) && GuideMeshComponent->LineTraceComponent(hit, start, end);
}
