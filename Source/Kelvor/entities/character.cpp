/*
 * Builds one body mesh from a character's skeletal mesh components, keeps it in the pose of their
 * bones, and uses it to place garments and to drive a body in the physics simulation. The leader's
 * bone notification and a ticker both lead to BoneTransformsFinalized, which skins the body again
 * or reads it anew, then broadcasts OnChanged. FetchBody serves Yield, Snap, Resnap and locking
 * from a cache that lasts until a component gets another mesh. SimulationLocked writes a copy into
 * the shapes graph; SimulationStateTransitioned finds the simulated body, which new poses then
 * move along.
 */
#include "Source/Kelvor/entities/character.hpp"

#include "Source/Kelvor/entities/skeletal_body.hpp"
#include "Source/Kelvor/system/statistics.hpp"
#include "engine/core/log.hpp"
#include "engine/object/declare.hpp"
#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/resnapping.hpp"
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/skinning.hpp"
#include "numeric/geometry/snapping.hpp"
#include "numeric/geometry/topology.hpp"
#include "physics/engine/scene.hpp"
#include "runtime/bits/container/string/format.hpp"
#include "runtime/bits/container/ttree/rewrite.hpp"

#include <algorithm>

using orvan::TagTree;
using orvan::kelvor::Try;
using orvan::kelvor::TrySetup;
using orvan::numeric::Vector3;
namespace diag = orvan::rt::diag;
namespace geo = orvan::numeric::geometry;
namespace physics = orvan::physics;

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "entities/character_120419"};

/// Of the body that a garment was snapped to.
constexpr auto kBodyDigest = orvan::rt::bits::ttree::Tag("BodyTopologyDigest");

// The base class methods below have bodies that end here, so a subclass that is missing an
// override is reported with the name of the method.
void ReportPureCall(const char* function)
{
    ReportFatalError(orvan::rt::bits::str::CoerceFmt(
        "Pure virtual not implemented (UKelvorCharacterEntity::{})", function));
}

/// The garment's document, if there is one to work with.
TagTree& FetchGarment(const UKelvorGarmentEntity* garment)
{
    // Liveness is tested first, because GetDocument may only be called on a garment that still
    // exists.
    if (!IsLive(garment) || !garment->GetDocument())
        ORVAN_RAISE(diag::RuntimeError, "garment entity is invalid");
    return *garment->GetDocument();
}

/// Whether a garment that was snapped to the body is somewhere else. Cloth that is worn swings, but some of
/// it always stays near its place.
bool IsLeftBehind(const TagTree& garment, const TagTree& body)
{
    constexpr float kAway = 15;
    static const TagTree places =
        geo::MakeMask({geo::kPositions, geo::kSnapBarycentrics, geo::kSnapHeights, geo::kSnapIndices});
    // The garment is const, so its positions and snap places go into a scratch tree, and Resnap
    // moves that copy to where the garment would lie on the body now.
    TagTree worn;
    orvan::rt::bits::ttree::CopyFiltered(worn, places, garment);
    geo::Resnap(worn, body, {});
    std::vector<float> distances;
    std::ranges::transform(Fetch(garment, geo::kPositions), Fetch(std::as_const(worn), geo::kPositions),
                           std::back_inserter(distances),
                           [](const auto& present, const auto& place) { return Length(present - place); });
    // The distance at sorted index n/10 decides. With 200 vertices that is the 21st smallest, so
    // the garment counts as left behind when at most 20 vertices are within kAway of their places.
    // A garment without vertices gives the end iterator, which the return below tests before
    // reading it.
    const auto tenth = distances.begin() + static_cast<std::ptrdiff_t>(distances.size() / 10);
    std::ranges::nth_element(distances, tenth);
    return tenth != distances.end() && *tenth > kAway;
}

void Transform(UKelvorNumericGeometry& geometry, const FTransform& transform)
{
    const auto apply = [](TArray<float>& stream, const auto& change)
    {
        // The stream is flat, three floats to a vector; the bound with index + 2 leaves an
        // incomplete triple at the end untouched.
        for (std::size_t index = 0; index + 2 < stream.size(); index += 3)
        {
            const FVector3f changed = change(FVector{stream[index], stream[index + 1], stream[index + 2]});
            std::copy_n(&changed.x, 3, &stream[index]);
        }
    };
    apply(geometry.vertices,
          [&](const FVector& position) { return Convert<float>(transform.TransformPosition(position)); });
    const FVector& scale = transform.scale;
    // Normals need the products of the other two scales to stay perpendicular to a stretched
    // surface. A scale of (2, 1, 1) gives (1, 2, 2), so a normal along (1, 1, 0) turns toward (1,
    // 2, 0). As nothing is divided, a scale of zero on one axis does no harm here.
    const FVector areas = {scale.y * scale.z, scale.z * scale.x, scale.x * scale.y}; // which turn normals
    apply(geometry.normals, [&](const FVector& normal)
          { return Convert<float>(GetSafeNormal(Rotate(transform.rotation, normal * areas))); });
    // Tangents lie in the surface and so take the ordinary vector transform, unlike normals. They
    // come in fours, and the fourth float is left as it is.
    for (std::size_t index = 0; index + 3 < geometry.tangents.size(); index += 4)
    {
        float* const tangent = &geometry.tangents[index];
        const auto turned = Convert<float>(
            GetSafeNormal(transform.TransformVector(FVector{tangent[0], tangent[1], tangent[2]})));
        std::copy_n(&turned.x, 3, tangent);
    }
    // The vertices have moved, so the bounds must be measured again, after them.
    geometry.bounds = orvan::kelvor::MeasureBounds(orvan::kelvor::GeometryView(geometry).vertices);
}

} // namespace

const UEnum& StaticEnum(EKelvorCharacterJointSpace)
{
    static const UEnum type(kHeader, "EKelvorCharacterJointSpace",
                            {{"relative", 0}, {"absolute", 1}, {"skinnable", 2}});
    return type;
}

const UClass& UKelvorCharacterEntity::StaticClass()
{
    using namespace declare;
    using Self = UKelvorCharacterEntity;
    // The string after each method names its parameters in the order of the C++ signature, so both
    // have to change together.
    static const UClass type =
        Class<Self, UKelvorSimulationEntity>(kHeader, "KelvorCharacterEntity", "Kelvor|Character")
            .Flags(CLASS_Abstract)
            .Signature<FKelvorCharacterChangedDelegate>("KelvorCharacterChangedDelegate")
            .Property("OnChanged", &Self::OnChanged, CPF_BlueprintAssignable)
            .Function("GetDirectory", &Self::GetDirectory, "",
                      Pure + Virtual + Meta("CompactNodeTitle", "DIR"))
            .Function("GetMesh", &Self::GetMesh, "", Pure + Virtual + Meta("CompactNodeTitle", "MESH"))
            .Function("Resnap", &Self::Resnap, "result, garment, smooth, uvs", Virtual)
            .Function("Snap", &Self::Snap, "result, garment", Virtual)
            .Function("Yield", &Self::Yield, "result, mesh, geometries, transformations", Virtual);
    return type;
}

FString UKelvorCharacterEntity::GetDirectory() const
{
    ReportPureCall("GetDirectory");
    return {};
}

UKelvorDocumentReference* UKelvorCharacterEntity::GetMesh() const
{
    ReportPureCall("GetMesh");
    return nullptr;
}

void UKelvorCharacterEntity::Yield(EKelvorResult&, UKelvorDocumentReference*&,
                                   TArray<UKelvorNumericGeometry*>&, const FTransform&) const
{
    ReportPureCall("Yield");
}

void UKelvorCharacterEntity::Snap(EKelvorResult&, UKelvorGarmentEntity*) const
{
    ReportPureCall("Snap");
}

void UKelvorCharacterEntity::Resnap(EKelvorResult&, UKelvorGarmentEntity*, bool, bool) const
{
    ReportPureCall("Resnap");
}

const UScriptStruct& FKelvorSkeletalCharacterPart::StaticStruct()
{
    static const UScriptStruct type(
        kHeader, "KelvorSkeletalCharacterPart",
        {declare::Field("MeshComponent", &FKelvorSkeletalCharacterPart::MeshComponent)});
    return type;
}

const UClass& UKelvorSkeletalCharacterEntity::StaticClass()
{
    using namespace declare;
    using Self = UKelvorSkeletalCharacterEntity;
    constexpr EPropertyFlags kOwn = CPF_Private | CPF_Transient;
    // The defaults for lodLevel and deferAccess exist only in these strings; the C++ declarations
    // have none, and callers from C++ must pass both.
    static const UClass type =
        Class<Self, UKelvorCharacterEntity>(kHeader, "KelvorSkeletalCharacterEntity", "Kelvor|Character")
            .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}})
            .Property("meshComponent_", &Self::meshComponent_, kOwn)
            .Property("parts_", &Self::parts_, kOwn)
            .Property("cachedMasterPose_", &Self::cachedMasterPose_, kOwn)
            .Property("cachedMeshAsset_", &Self::cachedMeshAsset_, kOwn)
            .Property("geometries_", &Self::geometries_, kOwn)
            .Function("Setup", &Self::Setup, "result, tarsk, skeletalMesh, lodLevel=0, deferAccess=false")
            .Function("SetupParts", &Self::SetupParts,
                      "result, tarsk, masterPose, meshParts, lodLevels, deferAccess")
            .Function("GetLodLevel", &Self::GetLodLevel, "part", Pure)
            .Function("GetMasterPose", &Self::GetMasterPose, "", Pure)
            .Function("GetSkeletalMesh", &Self::GetSkeletalMesh, "part", Pure)
            .Function("BoneTransformsFinalized", &Self::BoneTransformsFinalized, "", Private)
            .Function("SimulationLocked", &Self::SimulationLocked, "shapesGraph", Private)
            .Function("SimulationStateTransitioned", &Self::SimulationStateTransitioned, "state", Private);
    return type;
}

void UKelvorSkeletalCharacterEntity::Setup(EKelvorResult& result, UKelvorTarsk* tarsk,
                                           USkeletalMeshComponent* skeletalMesh, std::int32_t lodLevel,
                                           bool deferAccess)
{
    // A character of one component is the case where the pose and the only part come from the same
    // mesh, so part 0 is also what GetMasterPose returns.
    SetupParts(result, tarsk, skeletalMesh, {skeletalMesh}, {lodLevel}, deferAccess);
}

void UKelvorSkeletalCharacterEntity::SetupParts(EKelvorResult& result, UKelvorTarsk* tarsk,
                                                USkeletalMeshComponent* masterPose,
                                                const TArray<USkeletalMeshComponent*>& meshParts,
                                                const TArray<std::int32_t>& lodLevels, bool deferAccess)
{
    TrySetup(result, this, tarsk,
             [&]
             {
                 // Both checks come before the first member is written, so bad arguments leave no
                 // half-filled list of parts. Levels are matched to parts by index: two parts with
                 // three levels use the first two, while three parts with two levels raise an
                 // error.
                 if (!IsLive(masterPose) ||
                     !std::ranges::all_of(meshParts, [](const UObject* part) { return IsLive(part); }))
                     ORVAN_RAISE(diag::ArgumentError, "skeletal mesh is invalid");
                 if (lodLevels.size() < meshParts.size())
                     ORVAN_RAISE(diag::ArgumentError, "LOD is invalid");
                 meshComponent_ = masterPose;
                 for (std::size_t part = 0; part < meshParts.size(); ++part)
                 {
                     parts_.push_back({meshParts[part], lodLevels[part]});
                     Log("Skeletal Character Part setup (Path={}, Lod={}).", meshParts[part]->GetPathName(),
                         lodLevels[part]);
                 }
                 // This needs meshComponent_, from which the leader is found, and the list of
                 // meshes below needs parts_ as well. Noting the meshes now keeps the first tick
                 // from taking them for an exchange.
                 FollowLeader();
                 noticedMeshes_ = GetMeshes();
                 BindSimulation();
                 ticker_ = FTSTicker::GetCoreTicker().AddTicker(
                     TWeakObjectPtr<UKelvorSkeletalCharacterEntity>(this), [this](float) { return Tick(); });
                 // Reading at once makes an unreadable mesh or a level that the mesh lacks an
                 // error of the setup. Deferred, the same error comes up in the first Yield, Snap,
                 // Resnap or lock.
                 if (!deferAccess)
                     FetchBody();
             });
}

std::int32_t UKelvorSkeletalCharacterEntity::GetLodLevel(std::int32_t part) const
{
    // An index outside the parts is answered with -1 rather than an error; GetSkeletalMesh returns
    // null in the same case.
    return geo::IsInside(part, parts_.size()) ? parts_[static_cast<std::size_t>(part)].lodLevel : -1;
}

USkeletalMeshComponent* UKelvorSkeletalCharacterEntity::GetSkeletalMesh(std::int32_t part) const
{
    return geo::IsInside(part, parts_.size()) ? parts_[static_cast<std::size_t>(part)].MeshComponent
                                              : nullptr;
}

bool UKelvorSkeletalCharacterEntity::AreComponentsLive() const
{
    return IsLive(meshComponent_) &&
           std::ranges::all_of(parts_, [](const auto& part) { return IsLive(part.MeshComponent); });
}

bool UKelvorSkeletalCharacterEntity::CanBeRead() const
{
    // The order matters: the components must be known to be live before FindLeader and the loop
    // look through them for their meshes.
    return AreComponentsLive() && IsLive(FindLeader().skeletalMesh) &&
           std::ranges::all_of(parts_,
                               [](const auto& part) { return IsLive(part.MeshComponent->skeletalMesh); });
}

/// The leader's mesh, and then those of the parts.
TArray<TWeakObjectPtr<USkeletalMesh>> UKelvorSkeletalCharacterEntity::GetMeshes() const
{
    // The caller must have made sure that the components are live. Lists are compared entry by
    // entry, so two parts that trade their meshes count as changed too. A character from Setup
    // whose component has no leader has the same mesh in it twice.
    TArray<TWeakObjectPtr<USkeletalMesh>> meshes{FindLeader().skeletalMesh};
    for (const FKelvorSkeletalCharacterPart& part : parts_)
        meshes.emplace_back(part.MeshComponent->skeletalMesh);
    return meshes;
}

/// The component whose pose it is: a live one may have a leader itself.
USkeletalMeshComponent& UKelvorSkeletalCharacterEntity::FindLeader() const
{
    // Just one step is taken: a leader of the leader isn't looked for. Without a live leader, the
    // component leads itself.
    USkeletalMeshComponent* const leader = meshComponent_->leaderPoseComponent;
    return IsLive(leader) ? *leader : *meshComponent_;
}

void UKelvorSkeletalCharacterEntity::FollowLeader()
{
    // A component can be given another leader at any time, so each tick comes through here. The
    // subscription to the former one has to end before notification_ is overwritten, or its handle
    // would be lost and both would report poses.
    USkeletalMeshComponent& leader = FindLeader();
    if (cachedMasterPose_ == &leader)
        return;
    if (cachedMasterPose_)
        cachedMasterPose_->UnregisterOnBoneTransformsFinalizedDelegate(notification_);
    cachedMasterPose_ = &leader;
    notification_ = leader.RegisterOnBoneTransformsFinalizedDelegate(
        TWeakObjectPtr<UKelvorSkeletalCharacterEntity>(this), [this] { BoneTransformsFinalized(); });
}

/// Notices an exchanged mesh, which may keep its pose, and tells of the end of a component, once.
bool UKelvorSkeletalCharacterEntity::Tick()
{
    if (AreComponentsLive())
    {
        FollowLeader();
        // While the new mesh can't be read, BoneTransformsFinalized returns before it updates
        // noticedMeshes_, so the next tick finds the difference again and retries.
        if (GetMeshes() != noticedMeshes_)
            BoneTransformsFinalized();
        return true;
    }
    // The false that follows ends the ticker, which is why listeners hear of this just once.
    OnChanged.Broadcast();
    return false;
}

bool UKelvorSkeletalCharacterEntity::IsValid() const
{
    // A body isn't asked for, so a character whose reading was deferred is valid before its first
    // use.
    return UKelvorCharacterEntity::IsValid() && AreComponentsLive() &&
           orvan::kelvor::AreValidGeometries(geometries_);
}

void UKelvorSkeletalCharacterEntity::Release()
{
    // Without the simulated body, GuideBody and IsBodyBehind do nothing. The unsubscription below
    // needs cachedMasterPose_ and so must come before that is cleared. With body_ gone, the next
    // FetchBody reads the meshes afresh.
    guidedBody_ = nullptr;
    if (cachedMasterPose_)
        cachedMasterPose_->UnregisterOnBoneTransformsFinalizedDelegate(notification_);
    FTSTicker::RemoveTicker(ticker_);
    ticker_.Reset();
    cachedMasterPose_ = meshComponent_ = nullptr;
    cachedMeshAsset_ = nullptr;
    parts_.clear();
    geometries_.clear();
    body_ = nullptr;
    UKelvorCharacterEntity::Release();
}

/// The body in its present pose. It is read from the components' meshes at its first use.
TagTree& UKelvorSkeletalCharacterEntity::FetchBody() const
{
    // The cached body is good as long as its meshes are the same, and also while they can't be
    // read: callers then go on with the last one. An error is raised only if there is none to fall
    // back on.
    const bool canBeRead = CanBeRead();
    if (body_ && (!canBeRead || GetMeshes() == readMeshes_))
        return *body_;
    if (!canBeRead)
        ORVAN_RAISE(diag::ArgumentError, "skeletal mesh is invalid");
    USkeletalMesh* const leader = FindLeader().skeletalMesh;
    // The parts are gathered in a local tree, so a level that is out of range for one of them
    // leaves the former body whole.
    TagTree body;
    for (const FKelvorSkeletalCharacterPart& part : parts_)
    {
        const USkeletalMesh& mesh = *part.MeshComponent->skeletalMesh;
        if (!geo::IsInside(part.lodLevel, mesh.lods.size()))
            ORVAN_RAISE(diag::ArgumentError, "LOD is invalid", diag::SizeInfo(mesh.lods.size()),
                        diag::OrdinalInfo(part.lodLevel));
        // Each part brings its own bones, but the whole body is posed by the leader's, so both
        // lists are handed over.
        orvan::kelvor::AddToBody(body, mesh.lods[static_cast<std::size_t>(part.lodLevel)], mesh.bones,
                                 leader->bones);
    }
    geo::FetchTopologyDigest(body, false);
    boundBody_ = std::move(body);
    // The tree is created once and then overwritten in place, so whoever shares the pointer, or
    // holds a reference from an earlier call, sees the new body.
    if (!body_)
        body_ = std::make_shared<TagTree>();
    *body_ = boundBody_;
    // Pose takes its bones from cachedMeshAsset_ and its vertices from boundBody_, so both have to
    // be set before it runs.
    cachedMeshAsset_ = leader;
    readMeshes_ = GetMeshes();
    Pose();
    return *body_;
}

/// Gives the body its present pose, and the simulated one with it.
void UKelvorSkeletalCharacterEntity::Pose() const
{
    // This is a copy on purpose: skinning overwrites the positions, and GuideBody has to compare
    // old and new.
    const auto former = Fetch(std::as_const(*body_), geo::kPositions);
    // Skinning starts from the bound body each time, not from the last pose, so poses don't add
    // up.
    geo::Skin(*body_, boundBody_,
              orvan::kelvor::MakePalette(cachedMeshAsset_->bones, FindLeader().GetBoneTransforms()));
    GuideBody(former);
}

/// Moves the simulated body from where it was to where the character's is, as long as a mesh with the same
/// topology has that.
void UKelvorSkeletalCharacterEntity::GuideBody(std::span<const Vector3> former) const
{
    if (!guidedBody_)
        return;
    // The exchange stores the new state and returns the old one, so a changed topology is reported
    // when guiding ends and not again with each pose after it. If the topology fits again later,
    // guiding resumes.
    const bool wasGuided = std::exchange(isBodyGuided_, MeasureTopology(*body_) == simulatedTopology_);
    // IsBodyBehind compares this count with the present one to tell whether the scene has made a
    // step since.
    departure_ = simulationService_->GetScene()->GetSteps();
    if (isBodyGuided_)
    {
        const auto& positions = Fetch(std::as_const(*body_), geo::kPositions);
        // A morph is given the length of one time step to reach the new positions, whereas a jump
        // sets them directly through PutBody.
        const float seconds = simulationService_->GetTimeStep();
        // One that turns would shrink on its straight way, and lose its clothes.
        if (jumps_.Detect(former, positions, seconds))
            PutBody();
        else
            guidedBody_->Morph(positions, seconds);
    }
    else if (wasGuided)
        Try(this,
            [&]
            {
                // This has a Try of its own, so the mismatch is reported while FetchBody still
                // returns the body and OnChanged is still broadcast.
                ORVAN_RAISE(diag::RuntimeError, "simulated body has another topology",
                            diag::NameInfo(ToConstString(meshComponent_->GetPathName())));
            });
}

void UKelvorSkeletalCharacterEntity::PutBody() const
{
    guidedBody_->UpdateMesh(*body_, geo::MakeMask({geo::kPositions}));
}

/// Whether the simulated body still has to get to where the character's is.
bool UKelvorSkeletalCharacterEntity::IsBodyBehind() const
{
    // If the body was last moved at step 40, this holds while the count is 40 and ends at 41.
    // Testing guidedBody_ first keeps the service from being used when nothing is simulated.
    return guidedBody_ && isBodyGuided_ && simulationService_->GetScene()->GetSteps() == departure_;
}

UKelvorSkeletalCharacterEntity::FTopology UKelvorSkeletalCharacterEntity::MeasureTopology(TagTree& body)
{
    // The digest is copied into a string, so the result outlives the tree; SimulationLocked moves
    // the tree away afterwards.
    return {std::string(Text(geo::FetchTopologyDigest(body, false))),
            Fetch(std::as_const(body), geo::kPositions).size()};
}

void UKelvorSkeletalCharacterEntity::BoneTransformsFinalized()
{
    const FScopeCycleCounter counter(STAT_Kelvor_Animate);
    Try(this,
        [&]
        {
            if (!CanBeRead())
            {
                // The flag is cleared as it is read, so a mesh lost during the simulation is
                // reported once and later calls return quietly.
                if (guidedBody_ && std::exchange(isBodyGuided_, false))
                    ORVAN_RAISE(diag::ArgumentError, "skeletal mesh is invalid");
                return;
            }
            const TArray<FTransform>& pose = FindLeader().GetBoneTransforms();
            const auto meshes = GetMeshes();
            const bool isExchanged = meshes != noticedMeshes_;
            // The leader may report the same pose repeatedly; without a new pose or mesh,
            // listeners are spared a broadcast.
            if (pose == pose_ && !isExchanged)
                return;
            // Both are noted before the work below, so a reading that fails isn't repeated until
            // the pose or a mesh changes.
            pose_ = pose;
            noticedMeshes_ = meshes;
            // A body from the present meshes needs only its new pose. After an exchange it is read
            // again, which poses it as well. If no body has been read yet, it stays that way, and
            // only the broadcast tells of the change.
            if (body_ && meshes == readMeshes_)
                Pose();
            else if (body_ && isExchanged) // or a mesh that can't be read would be reported in each frame
                FetchBody();
            OnChanged.Broadcast();
        });
}

void UKelvorSkeletalCharacterEntity::SimulationLocked(UKelvorDocumentReference* shapesGraph)
{
    Try(this,
        [&]
        {
            // Cleared first, so that a failure further down leaves it empty and
            // SimulationStateTransitioned then keeps out of the simulation.
            simulatedTopology_ = std::nullopt;
            // FetchBody alone would hand out the last body here, so this is tested separately.
            if (!CanBeRead())
                ORVAN_RAISE(diag::ArgumentError, "skeletal mesh is invalid");
            // The graph gets a copy, as body_ goes on following the character. Its topology is
            // measured before the copy is moved into the graph.
            TagTree body = FetchBody();
            const FTopology topology = MeasureTopology(body);
            Assign(body, "Guided");
            Merge(UKelvorDocumentReference::Dereference(shapesGraph), "Mannequin") = std::move(body);
            simulatedTopology_ = topology;
            // All characters write to the same Mannequin entry, so the last one to lock wins. This
            // records which one that was, for the test in SimulationStateTransitioned.
            simulationService_->mannequin = this;
        });
}

void UKelvorSkeletalCharacterEntity::SimulationStateTransitioned(EKelvorSimulationState state)
{
    Try(this,
        [&]
        {
            // The old pointer is dropped before anything else, so each early return leaves the
            // character without a simulated body.
            guidedBody_ = nullptr;
            if (state == EKelvorSimulationState::stopped || !simulatedTopology_)
                return;
            if (simulationService_->mannequin.Get() != this)
            {
                LogWarning("Another character is simulated in place of this one (Path={}).",
                           IsLive(meshComponent_) ? meshComponent_->GetPathName() : FString());
                return;
            }
            // The cast gives null if there is no such body or if it is of another kind, and the
            // character then isn't guided.
            guidedBody_ = dynamic_cast<physics::GuidedBody*>(FindBody("Mannequin"));
            if (!guidedBody_)
                return;
            // Set before GuideBody is called, so that a topology that has changed since the lock
            // is noticed as an end of guiding and reported. The jump detector starts afresh,
            // without movements from an earlier run.
            isBodyGuided_ = true;
            jumps_ = {};
            // The character may have moved since it was locked.
            GuideBody(Fetch(std::as_const(*body_), geo::kPositions));
            FindGarmentsLeftBehind();
        });
}

/// Tells of those that would fall off, as after its wearer has moved while nothing was simulated.
void UKelvorSkeletalCharacterEntity::FindGarmentsLeftBehind() const
{
    const std::string digest(Text(geo::FetchTopologyDigest(*body_, false)));
    // Garments in the simulation are found through their subscription to OnLocked. Other
    // subscribers, such as characters, fail the cast and are passed over.
    simulationService_->OnLocked.VisitObjects(
        [&](UObject& object)
        {
            const auto* const garment = Cast<UKelvorGarmentEntity>(&object);
            const TagTree* const document = garment ? garment->GetDocument().get() : nullptr;
            // The digest is compared first: snap places mean something only on the topology they
            // were made for, and this spares other garments the costly resnapping.
            if (document && FetchOr<std::string>(*document, kBodyDigest, "") == digest &&
                IsLeftBehind(*document, *body_))
                LogWarning("Garment isn't on the character that it was snapped to. Resnap puts it there "
                           "(Path={}).",
                           garment->GetPathName());
        });
}

UKelvorDocumentReference* UKelvorSkeletalCharacterEntity::GetMesh() const
{
    // Asking for the mesh doesn't read it: before the first FetchBody the answer is null, as it is
    // after an error.
    return Try(
        this,
        [&] { return body_ ? orvan::kelvor::MakeDocumentReference(GetTarsk(), body_, *body_) : nullptr; },
        nullptr);
}

void UKelvorSkeletalCharacterEntity::Yield(EKelvorResult& result, UKelvorDocumentReference*& mesh,
                                           TArray<UKelvorNumericGeometry*>& geometries,
                                           const FTransform& transformations) const
{
    // Cleared up front, so a failure leaves the caller with null and not with an earlier mesh.
    mesh = nullptr;
    Try(result, this,
        [&]
        {
            TagTree& body = FetchBody();
            orvan::kelvor::YieldGeometries(body, geometries_,
                                           const_cast<UKelvorSkeletalCharacterEntity*>(this));
            // The transform applies to the geometries alone; the mesh document stays where the
            // character's body is.
            if (transformations != FTransform())
            {
                for (UKelvorNumericGeometry* const geometry : geometries_)
                    Transform(*geometry, transformations);
            }
            geometries = geometries_;
            mesh = orvan::kelvor::MakeDocumentReference(GetTarsk(), body_, body);
        });
}

void UKelvorSkeletalCharacterEntity::Snap(EKelvorResult& result, UKelvorGarmentEntity* garment) const
{
    Try(result, this,
        [&]
        {
            TagTree& worn = FetchGarment(garment);
            TagTree& body = FetchBody();
            geo::SnapByUvs(worn, body, true);
            // The digest says which topology the places belong to. Resnap and
            // FindGarmentsLeftBehind rely on it.
            MergeAssign(worn, kBodyDigest, Text(geo::FetchTopologyDigest(body, false)));
        });
}

void UKelvorSkeletalCharacterEntity::Resnap(EKelvorResult& result, UKelvorGarmentEntity* garment, bool smooth,
                                            bool uvs) const
{
    const FScopeCycleCounter counter(STAT_Kelvor_Resnap);
    Try(result, this,
        [&]
        {
            TagTree& worn = FetchGarment(garment);
            TagTree& body = FetchBody();
            // On another body, the places are found again by their texture coordinates, if both have any.
            const std::string digest(Text(geo::FetchTopologyDigest(body, false)));
            // Asked before anything is moved, and only for a garment that is simulated itself,
            // since no other has a cloth to be taken along.
            const bool isBodyBehind = garment->GetBody() && IsBodyBehind();
            if (uvs || FetchOr<std::string>(worn, kBodyDigest, "") != digest)
            {
                // Both sides need texture coordinates, the garment those noted when it was snapped
                // and the body its own. Otherwise SnapByUvs is called with true, as Snap does.
                const bool isTextured = Find(worn, geo::kSnapUvs) && Find(body, geo::kUv0s);
                if (!isTextured && isBodyBehind)
                    return; // it is still where the body was, and the simulation takes it along
                geo::SnapByUvs(worn, body, !isTextured);
                MergeAssign(worn, kBodyDigest, digest);
            }
            geo::Resnap(worn, body, smooth ? geo::SmoothResnapping() : geo::PlainResnapping());
            if (isBodyBehind) // or it would sweep through the garment
                PutBody();
            // The new positions are in the document; this hands them to the cloth, and does
            // nothing if the garment isn't simulated.
            garment->UpdateBody({geo::kPositions});
            if (simulationService_)
                simulationService_->RequestFixedStep();
        });
}
