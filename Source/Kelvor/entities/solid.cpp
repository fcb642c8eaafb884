/*
 * Puts a static mesh into the simulation as a rigid shape and keeps its body in step with the
 * scene. Setup stores the two components, listens to their movements and binds to the simulation.
 * When the simulation is locked, the scaled vertices, the indices and a transformation are written
 * to the shapes' document, and a copy of the vertices is kept. When the simulation's state
 * changes, the body made from that shape is looked up under the same tag. From then on each
 * movement of either component goes to that body, either as a transformation or as newly placed
 * vertices.
 */
#include "Source/Kelvor/entities/solid.hpp"

#include "engine/object/declare.hpp"
#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/schema.hpp"
#include "physics/engine/body.hpp"

#include <algorithm>

using orvan::const_string;
using orvan::TagTree;
using orvan::kelvor::Try;
using orvan::numeric::Vector3;
using orvan::rt::bits::ttree::Tag;
namespace diag = orvan::rt::diag;
namespace geo = orvan::numeric::geometry;

namespace
{

Vector3 ToDocument(const FVector& vector)
{
    // Narrows to float first, then exchanges y and z, so (1, 2, 3) comes out as (1, 3, 2).
    return geo::SwapAxes(Convert<float>(vector));
}

/// Where a component is in the frame, without its scale, in the axes of documents.
orvan::numeric::Matrix34 RelativeTransformation(const USceneComponent& component,
                                                const USceneComponent& frame)
{
    const FTransform relative =
        component.GetComponentTransform().GetRelativeTransform(frame.GetComponentTransform());
    // Exchanging two axes mirrors space, and so turns the rotation's sense.
    const auto& [w, x, y, z] = relative.rotation;
    // The y and z parts trade places along with the axes, and the negated w reverses the turn. A
    // quarter turn about z, (0.707, 0, 0, 0.707), becomes (-0.707, 0, 0.707, 0), which is a
    // quarter turn the other way about y.
    const auto rotation = orvan::numeric::sda::RotationMatrix(
        {static_cast<float>(-w), static_cast<float>(x), static_cast<float>(z), static_cast<float>(y)});
    // The fourth column is the translation. The scale is left out because SimulationLocked has
    // already multiplied it into the vertices; here it would count twice.
    return {
        {rotation.columns[0], rotation.columns[1], rotation.columns[2], ToDocument(relative.translation)}};
}

} // namespace

const UClass& UKelvorSolidEntity::StaticClass()
{
    using namespace declare;
    using Self = UKelvorSolidEntity;
    // Built once, on the first call. The names in each string belong to the parameters of the
    // method beside it, in the same order, so a changed signature needs its string changed too.
    static const UClass type =
        Class<Self, UKelvorSimulationEntity>({"/Script/Kelvor", "entities/solid_180623"}, "KelvorSolidEntity",
                                             "Kelvor|Solid")
            .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}})
            .Property("frameComponent_", &Self::frameComponent_, CPF_Private | CPF_Transient)
            .Property("meshComponent_", &Self::meshComponent_, CPF_Private | CPF_Transient)
            .Function("Setup", &Self::Setup, "result, tarsk, frame, mesh, lodLevel=0")
            .Function("SimulationLocked", &Self::SimulationLocked, "shapesGraph", Private)
            .Function("SimulationStateTransitioned", &Self::SimulationStateTransitioned, "state", Private);
    return type;
}

void UKelvorSolidEntity::Setup(EKelvorResult& result, UKelvorTarsk* tarsk, USceneComponent* frame,
                               UStaticMeshComponent* mesh, std::int32_t lodLevel)
{
    Try(result, this,
        [&]
        {
            UKelvorTarskBase::Setup(tarsk);
            // Both components are tested before either is stored, so a bad argument leaves the
            // fields and the event handlers as they were.
            if (!IsLive(frame))
                ORVAN_RAISE(diag::RuntimeError, "frame component is invalid");
            if (!IsLive(mesh))
                ORVAN_RAISE(diag::RuntimeError, "static mesh component is invalid");
            frameComponent_ = frame;
            meshComponent_ = mesh;
            // The level isn't tested here. FetchLod compares it with the mesh's levels when the
            // simulation is locked.
            lodLevel_ = lodLevel;
            // The transformation is relative, so a movement of either component changes it and
            // both are listened to. The cast gives the two entries of the list one type, which the
            // braces need.
            for (USceneComponent* const component : {frame, static_cast<USceneComponent*>(mesh)})
                component->TransformUpdated.Add(TWeakObjectPtr<UKelvorSolidEntity>(this),
                                                [this](auto&&...) { TransformUpdated(); });
            BindSimulation();
            Log("Solid Entity setup (Path={}, Lod={}).", mesh->GetPathName(), lodLevel_);
        });
}

bool UKelvorSolidEntity::IsValid() const
{
    return UKelvorSimulationEntity::IsValid() && IsLive(frameComponent_) && IsLive(meshComponent_);
}

void UKelvorSolidEntity::Release()
{
    // The body isn't owned here, so the pointer is only forgotten.
    rigidBody_ = nullptr;
    // The fields are emptied while the list is made, so a second call finds null and removes
    // nothing. The handlers have to go because they call back into this object.
    for (USceneComponent* const component :
         {std::exchange(frameComponent_, nullptr),
          static_cast<USceneComponent*>(std::exchange(meshComponent_, nullptr))})
    {
        if (component)
            component->TransformUpdated.RemoveAll(this);
    }
    UKelvorSimulationEntity::Release();
}

/// The mesh at the chosen level of detail, if it is as it has to be.
const FStaticMeshLOD& UKelvorSolidEntity::FetchLod() const
{
    // Each test guards the access after it: the component before its mesh, the mesh before its
    // render data, and the data before its levels.
    if (!IsLive(frameComponent_))
        ORVAN_RAISE(diag::RuntimeError, "frame component is invalid");
    if (!IsLive(meshComponent_))
        ORVAN_RAISE(diag::RuntimeError, "static mesh component is invalid");
    const UStaticMesh* const mesh = meshComponent_->GetStaticMesh();
    if (!IsLive(mesh))
        ORVAN_RAISE(diag::RuntimeError, "static mesh asset is invalid");
    if (!mesh->renderData)
        ORVAN_RAISE(diag::RuntimeError, "static mesh render data is invalid");
    const auto& lods = mesh->renderData->lods;
    // With three levels, 2 passes and 3 raises. The test has to come before the cast below, which
    // would turn a negative level into a huge index.
    if (!geo::IsInside(lodLevel_, lods.size()))
        ORVAN_RAISE(diag::ArgumentError, "LOD is invalid", diag::SizeInfo(lods.size()),
                    diag::OrdinalInfo(lodLevel_));
    const FStaticMeshLOD& lod = lods[static_cast<std::size_t>(lodLevel_)];
    // SimulationLocked dereferences the data of both buffers, so both must be there.
    const auto isReadable = [](const auto& buffer) { return buffer.isInitialized && buffer.data; };
    if (!isReadable(lod.indices) || !isReadable(lod.positions))
        ORVAN_RAISE(diag::ArgumentError, "LOD is not initialized");
    return lod;
}

void UKelvorSolidEntity::SimulationLocked(UKelvorDocumentReference* shapesGraph)
{
    Try(this,
        [&]
        {
            const FStaticMeshLOD& lod = FetchLod();
            // Computed afresh at each lock, so movements made while no body was there are taken
            // in.
            const FTransform relative = meshComponent_->GetComponentTransform().GetRelativeTransform(
                frameComponent_->GetComponentTransform());
            // The scale goes through the same exchange of axes as the vertices, so that each
            // factor meets its own axis. Scale (1, 2, 3) becomes (1, 3, 2) and vertex (10, 20, 30)
            // becomes (10, 30, 20), which gives (10, 90, 40).
            const Vector3 scale = ToDocument(relative.scale);

            TagTree& solids = Merge(UKelvorDocumentReference::Dereference(shapesGraph), "Solids");
            // SimulationStateTransitioned looks for the body under this same tag below the same
            // node, so the two paths must stay alike.
            TagTree& shape = MergeAssign(solids, GetShapeTag(), "Rigid");
            auto& positions = FetchResized(shape, geo::kPositions, lod.positions.data->size());
            std::ranges::transform(*lod.positions.data, positions.begin(),
                                   [&](const FVector3f& position)
                                   { return scale * geo::SwapAxes(position); });
            // TransformUpdated starts from this copy, which has the scale but not the rotation or
            // translation.
            positions_.assign(positions.begin(), positions.end());
            // The vertices keep their order, so the indices go over unchanged.
            std::ranges::copy(*lod.indices.data,
                              FetchResized(shape, geo::kIndices, lod.indices.data->size()).begin());
            MergeAssign(shape, geo::kSolidTransformation,
                        RelativeTransformation(*meshComponent_, *frameComponent_));
            LogDebug("Solid Entity locked.");
        });
}

void UKelvorSolidEntity::SimulationStateTransitioned(EKelvorSimulationState state)
{
    Try(this,
        [&]
        {
            // Dropped before anything else, so that neither a stop nor a failing lookup leaves a
            // pointer to an earlier body.
            rigidBody_ = nullptr;
            if (state == EKelvorSimulationState::stopped)
            {
                LogDebug("Solid Entity unlocked.");
                return;
            }
            const const_string tag = GetShapeTag();
            orvan::physics::Body* const body = FindBody(Tag("Solids") / tag);
            // Gives null for a missing body and for one of another kind. TransformUpdated then
            // does nothing.
            rigidBody_ = dynamic_cast<orvan::physics::RigidBody*>(body);
            LogDebug(body ? const_string("Solid Body acquired.") : const_string("Solid Body missing."));
        });
}

void UKelvorSolidEntity::TransformUpdated()
{
    Try(this,
        [&]
        {
            // Components also move while no simulation runs, so a missing body is no error here.
            if (!rigidBody_ || !IsLive(meshComponent_) || !IsLive(frameComponent_))
                return;
            const auto transformation = RelativeTransformation(*meshComponent_, *frameComponent_);
            if (simulationService_->IsRemote())
            {
                // Only the transformation is sent; the vertices stay as they were written at the
                // lock.
                rigidBody_->Transform(transformation, false, false);
                return;
            }
            // The engine in this process has to be told where each vertex goes.
            std::vector<Vector3> positions = positions_;
            // Works on a copy, because each transformation is complete and not a step from the
            // last one. With a vertex at 1 and offsets of 5 and then 6, the results are 6 and 7;
            // moving the stored vertices themselves would give 12 the second time.
            for (Vector3& position : positions)
                position = TransformPoint(transformation, position);
            rigidBody_->Morph(positions, simulationService_->GetTimeStep());
        });
}
