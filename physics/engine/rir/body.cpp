/*
 * Runs bodies as materials of one simulator. CreateRirBody() picks the class by the text of the
 * shape; the body then holds its saved chunk until Restore() gives it to the simulator, so
 * EstimateMemory() has to come before that, and whatever uses material_ after it. Rigid bodies add
 * morphing, and guided ones a skeleton: SetupAnimation() takes the bones, UpdateMesh() replaces
 * single streams, and Animate() moves on to the next pose. For each pose the skin is moved either
 * by the simulator, from the palette, or here, with the resulting positions passed on.
 */
#include "physics/engine/rir/body.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/normals.hpp"
#include "numeric/geometry/schema.hpp"
#include "physics/cloth_library/shape.hpp"
#include "physics/cloth_library/skinning.hpp"
#include "physics/common/vector_tree.hpp"
#include "physics/engine/engine.hpp"
#include "runtime/model/data/object.hpp"

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using geometry::kNormals;
using geometry::kPositions;
using numeric::sda::Srt;

namespace
{

constexpr char kInvalidBones[] = "number of bones is invalid";
constexpr char kInvalidParticles[] = "number of particles is invalid";

// The number attached to the error is the one that was found, not the one that was needed.
[[noreturn]] void RaiseInvalidNumber(const const_string& phrase, std::size_t number)
{
    ORVAN_RAISE(EngineError, phrase, rt::diag::ValueInfo<std::uint64_t>(number));
}

class RirRigidBodyImpl : public virtual RigidBody, public RirPolyhedralBodyImpl
{
public:
    using RirPolyhedralBodyImpl::RirPolyhedralBodyImpl;

    void UpdateMesh(const TagTree& mesh, const TagTree& request) override
    {
        RirPolyhedralBodyImpl::UpdateMesh(mesh, request);
        if (Find(request, geometry::kDensities) && Find(mesh, geometry::kDensities))
            ORVAN_RAISE(rt::diag::NotImplementedError, "not implemented");
    }

    void Morph(const TagTree& mesh, std::optional<float> seconds) override
    {
        Morph(Fetch(mesh, kPositions), seconds);
    }

    void Morph(std::span<const Vector3> positions, std::optional<float> seconds) override
    {
        kernel_.Morph(material_, positions, seconds);
    }
};

class RirGuidedBodyImpl : public GuidedBody, public RirRigidBodyImpl
{
public:
    using RirRigidBodyImpl::RirRigidBodyImpl;

    void Restore(unsigned material) override
    {
        // Comes first, since SetPositions() needs material_ and the particles that the simulator
        // has only now.
        RirRigidBodyImpl::Restore(material);
        if (const std::uint32_t* const bonesNum = TryFetch<const std::uint32_t&>(shape_, "BonesNum"))
            bonesNum_ = *bonesNum;
        if (const auto* const positions = TryFetch<Array<Vector3>>(shape_, "Positions"))
        {
            SetPositions(*positions);
            Erase(shape_, "Positions");
        }
    }

    unsigned GetBonesNum() const override { return bonesNum_; }

    TagTree GetShape() const override
    {
        TagTree shape = RirRigidBodyImpl::GetShape();
        // Restore() reads the number back; without the entry it leaves bonesNum_ at 0, so zero
        // needn't be saved.
        if (bonesNum_ != 0)
            MergeAssign(shape, "BonesNum", Array<std::uint32_t>{bonesNum_});
        return shape;
    }

    // Replaces the skeleton. Nothing is changed until the parents have been checked; then the
    // streams that the mesh has go through UpdateMesh(), which also puts the particles in the
    // pose.
    void SetupAnimation(const TagTree& mesh, args::SkinningProvider provider) override
    {
        const bool isEngine = provider == args::SkinningProvider::Engine;
        const std::span<const int> parents = Fetch(mesh, geometry::kBoneParents);
        // The engine needs exactly as many parents as the body has bones; otherwise more may come,
        // and the surplus isn't used. With 3 bones, 5 parents are refused for the engine but
        // accepted without it.
        bool areInOrder = isEngine ? parents.size() == bonesNum_ : parents.size() >= bonesNum_;
        // Each parent is -1 or an earlier bone, so that going up by index meets parents before
        // their children. {-1, 0, 1} passes; {-1, 2, 0} fails at bone 1, as 2 isn't below it. The
        // size is checked before, which keeps the index in range.
        for (int bone = 0; areInOrder && bone < static_cast<int>(bonesNum_); ++bone)
            areInOrder = parents[bone] >= -1 && parents[bone] < bone;
        if (!areInOrder)
            RaiseInvalidNumber(kInvalidBones, parents.size());

        // Has to be set before UpdateMesh(), which decides by parents_ and this flag what to do
        // with the positions.
        isSkinnedByEngine_ = isEngine;
        parents_.assign(parents.begin(), parents.end());
        // ComputePalette() takes bonesNum_ elements of each, even of those that the mesh doesn't
        // bring.
        for (auto* const bones : {&poseAdjustments_, &inverseBindPose_, &pose_})
            bones->resize(bonesNum_);
        static const rt::bits::ttree::Path kStreams[] = {
            geometry::kBoneIndices,     geometry::kBoneWeights,     kPositions,
            geometry::kPoseAdjustments, geometry::kInverseBindPose, geometry::kPose};
        TagTree request;
        for (const rt::bits::ttree::Path& path : kStreams)
        {
            // Requested only if there, as UpdateMesh() fetches from the mesh whatever is
            // requested.
            if (bonesNum_ != 0 && Find(mesh, path))
                Merge(request, path);
        }
        UpdateMesh(mesh, request);
    }

    // Takes the requested streams, and keeps copies from which a later call can compute without
    // them. Once there is a skeleton, positions are the source of the skinning instead of where
    // the particles go, so the base class doesn't get to see them.
    void UpdateMesh(const TagTree& mesh, const TagTree& request) override
    {
        const bool hasSkeleton = bonesNum_ != 0 && !parents_.empty();
        TagTree rest = request;
        if (hasSkeleton && Find(rest, kPositions))
            Erase(rest, kPositions); // from which the bones move the particles
        RirRigidBodyImpl::UpdateMesh(mesh, rest);

        bool hasChanged = false;
        // Copies one stream if it is requested, and says whether it did. More elements than needed
        // are fine; too few raise before the target is changed.
        const auto take = [&](auto& target, const auto& path, std::size_t least, const const_string& phrase)
        {
            if (!Find(request, path))
                return false;
            const auto& source = Fetch(mesh, path);
            if (source.size() < least)
                RaiseInvalidNumber(phrase, source.size());
            target.assign(source.begin(), source.end());
            return hasChanged = true;
        };
        const auto takeOfParticles = [&](auto& target, const auto& path)
        { return take(target, path, GetVertices().count, kInvalidParticles); };
        const auto takeOfBones = [&](auto& target, const auto& path)
        { return take(target, path, bonesNum_, kInvalidBones); };
        takeOfParticles(boneIndices_, geometry::kBoneIndices);
        // The call comes first in the condition so that the weights are kept whoever does the
        // skinning.
        if (takeOfParticles(boneWeights_, geometry::kBoneWeights) && isSkinnedByEngine_)
            kernel_.SetBonesWeights(material_, boneWeights_);
        if (takeOfParticles(sourcePositions_, kPositions) && isSkinnedByEngine_)
            kernel_.SetBonesSourceVertices(material_, sourcePositions_);
        takeOfBones(poseAdjustments_, geometry::kPoseAdjustments);
        takeOfBones(inverseBindPose_, geometry::kInverseBindPose);
        takeOfBones(pose_, geometry::kPose);
        // Without a skeleton, what was taken is only kept; requested positions have been set by
        // the base class.
        if (!hasChanged || !hasSkeleton)
            return;

        ComputePalette();
        // The particles jump to the new pose here for both kinds of skinning; the simulator gets
        // the palette only afterwards.
        SetPositions(MoveWithBones(mesh));
        if (isSkinnedByEngine_)
            kernel_.SetSkinningBones(palette_);
        else
            kernel_.SetVelocities(material_);
    }

    // Keeps the pose, so that a later UpdateMesh() without one starts from it. Positions computed
    // here go through the kernel's Morph() rather than SetPositions(), which is for jumps.
    void Animate(const TagTree& mesh) override
    {
        const auto& pose = Fetch(mesh, geometry::kPose);
        // Empty parents mean that SetupAnimation() hasn't run. The smaller number is reported:
        // with 20 bones, a pose of 20 and no parents it is 0.
        if (pose.size() < bonesNum_ || parents_.size() < bonesNum_)
            RaiseInvalidNumber(kInvalidBones, std::min(pose.size(), parents_.size()));
        if (bonesNum_ == 0)
            return;
        pose_.assign(pose.begin(), pose.end());
        ComputePalette();
        if (isSkinnedByEngine_)
            kernel_.SetSkinningBones(palette_);
        else
            kernel_.Morph(material_, MoveWithBones(mesh), std::nullopt);
    }

private:
    /// Makes the palette of the first bones, which are those that the simulation knows.
    void ComputePalette()
    {
        const auto first = [this](const auto& bones) { return std::span(bones).first(bonesNum_); };
        std::vector<Srt> transforms(bonesNum_);
        geometry::ComposeBonePoses(
            transforms, {first(inverseBindPose_), first(poseAdjustments_), first(parents_), first(pose_)});
        palette_.resize(bonesNum_);
        std::ranges::transform(transforms, palette_.begin(),
                               [](const Srt& transform) { return Affine(ToMatrix(transform)); });
    }

    /// Where the particles are then. What the mesh doesn't have is as it was told last.
    std::vector<Vector3> MoveWithBones(const TagTree& mesh) const
    {
        const auto choose = [&]<typename T>(const auto& path, const std::vector<T>& own)
        {
            // What the mesh has wins over the copy, even if the request didn't name it.
            const auto* const given = TryFetch(mesh, path);
            if (given && given->size() < GetVertices().count)
                RaiseInvalidNumber(kInvalidParticles, given->size());
            return given ? std::span<const T>(*given) : std::span<const T>(own);
        };
        std::vector<Vector3> positions(GetVertices().count);
        // Filled beforehand, so that a particle that rir::MoveWithBones() doesn't write stays
        // where it is.
        GetParticlesPositions(positions);
        rir::MoveWithBones(
            positions, choose(kPositions, sourcePositions_),
            {choose(geometry::kBoneIndices, boneIndices_), choose(geometry::kBoneWeights, boneWeights_)},
            palette_);
        return positions;
    }

    // Chosen in SetupAnimation(): whether the simulator moves the skin from palette_, or
    // MoveWithBones() does.
    bool isSkinnedByEngine_ = false;
    // Comes from the shape in Restore(); 0 means that there is no skeleton to animate.
    std::uint32_t bonesNum_ = 0;
    std::vector<int> parents_;
    std::vector<Srt> poseAdjustments_;
    std::vector<Srt> inverseBindPose_;
    std::vector<Srt> pose_;
    std::vector<Matrix34> palette_;
    std::vector<numeric::Bytes4> boneIndices_;
    std::vector<numeric::Vector4> boneWeights_;
    // Where the particles are before the bones move them, not where they are now.
    std::vector<Vector3> sourcePositions_;
};

template <typename Body>
std::unique_ptr<RirPolyhedralBodyImpl> Create(const ObjectTree& objects, RirKernel& kernel, TagTree shape)
{
    return std::make_unique<Body>(objects, kernel, std::move(shape));
}

} // namespace

void RirPolyhedralBodyImpl::EstimateMemory(rir::MaterialsInfo& info)
{
    kernel_.Check(simulator_.QV_EstimateDumpMemoryI(Resolve(shape_, "Chunk").payload, info),
                  "QV_EstimateDumpMemoryI");
}

void RirPolyhedralBodyImpl::Restore(unsigned material)
{
    // If the simulator refuses the chunk, this raises with material_ and shape_ as they were.
    kernel_.Check(simulator_.QV_RestoreMaterials(Resolve(shape_, "Chunk").payload), "QV_RestoreMaterials");
    material_ = material;
    Erase(shape_, "Chunk");
}

void RirPolyhedralBodyImpl::Transform(const Matrix34&, bool, bool)
{
    ORVAN_RAISE(rt::diag::NotImplementedError, "not implemented");
}

void RirPolyhedralBodyImpl::Stop()
{
    kernel_.CheckChange(simulator_.QV_FreezeMaterial(material_), "QV_FreezeMaterial");
}

TagTree RirPolyhedralBodyImpl::Statistics(const TagTree& request)
{
    TagTree result;
    const auto measure = [&](const char* name, auto get, const const_string& call)
    {
        if (!Find(request, name))
            return;
        Vector3 value = {};
        kernel_.Check((simulator_.*get)(material_, value), call);
        result.Append(name, MakeVectorTree(value));
    };
    using Simulator = rir::ClothSimLibInterface;
    if (Find(request, "ParticlesNum"))
        MergeAssign(result, "ParticlesNum", GetVertices().count);
    measure("Position", &Simulator::QV_GetPosition, "QV_GetPosition");
    measure("LinearVelocity", &Simulator::QV_GetLinearVelocity, "QV_GetLinearVelocity");
    measure("AngularVelocity", &Simulator::QV_GetAngularVelocity, "QV_GetAngularVelocity");
    measure("AngularMomentum", &Simulator::QV_GetAngularMomentum, "QV_GetAngularMomentum");
    if (Find(request, "InertialMomentum"))
    {
        float momentum = 0;
        kernel_.Check(simulator_.QV_GetInertialMomentum(material_, momentum), "QV_GetInertialMomentum");
        MergeAssign(result, "InertialMomentum", momentum);
    }

    const TagTree* const any = Find(request, "MovementQuotient");
    const TagTree* const directed = Find(request, "DirectedMovementQuotient");
    if (!any && !directed)
        return result;
    const TagTree& anyOptions = FindOr(request, "MovementQuotient");
    const TagTree& directedOptions = FindOr(request, "DirectedMovementQuotient");
    const TagTree* const direction = Find(directedOptions, "Direction");
    const bool isNormalized =
        FetchOr(anyOptions, "Normalize", false) || FetchOr(directedOptions, "Normalize", false);
    float quotient = 0;
    float directedQuotient = 0;
    // One call computes both quotients, so a request for either yields both, and "Normalize" in
    // either counts for both. If only the directed one is requested, with a "DistanceLimit" of
    // 0.2, the limits are 0.3 and 0.2.
    kernel_.Check(
        simulator_.QV_GetMovementQuotient(material_, FetchOr(anyOptions, "DistanceLimit", 0.3f),
                                          direction ? ReadVectorTree(*direction) : Vector3{0, -1, 0},
                                          FetchOr(directedOptions, "DistanceLimit", 0.1f),
                                          isNormalized ? 0 : 4, quotient, directedQuotient),
        "QV_GetMovementQuotient");
    DocComposer{result}("MovementQuotient", quotient)("DirectedMovementQuotient", directedQuotient);
    return result;
}

TagTree RirPolyhedralBodyImpl::GetShape() const
{
    const TagTree* const key = Find(Fetch<TagTree>(objects_), Dotted("Physics.Rir.PrivateKey"));
    return kernel_.DumpMaterial(material_,
                                key ? std::optional<std::span<const char>>(key->payload) : std::nullopt);
}

void RirPolyhedralBodyImpl::YieldMesh(TagTree& mesh, const TagTree& request)
{
    const std::size_t count = GetVertices().count;
    // Normals are made from positions and triangles, so both are put into the mesh even if only
    // normals are requested.
    const bool withNormals = Find(request, kNormals);
    if (withNormals || Find(request, kPositions))
        GetParticlesPositions(FetchResized(mesh, kPositions, count));
    if (!Find(mesh, geometry::kTriangles) && (withNormals || Find(request, geometry::kTriangles)))
    {
        const std::span<const Triangle> triangles = GetTriangles();
        std::ranges::copy(triangles, FetchResized(mesh, geometry::kTriangles, triangles.size()).begin());
    }
    if (!withNormals)
        return;

    const auto* const welded = TryFetch(mesh, geometry::kWeldedTriangles);
    auto& normals = FetchResized(mesh, kNormals, count);
    AccumulateTriangleFrames({.normals = normals}, welded ? *welded : Fetch(mesh, geometry::kTriangles),
                             Fetch(mesh, kPositions));
    if (const auto* const weldings = TryFetch(mesh, geometry::kWeldingMapping))
        geometry::CopyToWelded<Vector3>(normals, *weldings);
}

void RirPolyhedralBodyImpl::UpdateMesh(const TagTree& mesh, const TagTree& request)
{
    if (!Find(request, kPositions))
        return;
    SetPositions(Fetch(mesh, kPositions));
    Stop();
}

void RirPolyhedralBodyImpl::MoveParticle(unsigned particle, const Vector3& displacement)
{
    kernel_.CheckChange(simulator_.QV_MoveVertex(material_, particle, displacement), "QV_MoveVertex");
}

void RirPolyhedralBodyImpl::PullParticle(unsigned particle, const Vector3& force)
{
    Vector3 velocity = {};
    kernel_.Check(simulator_.QV_GetVelocity(material_, particle, velocity), "QV_GetVelocity");
    // The force is added to the velocity as it is, without mass or time: (1, 0, 0) and a force of
    // (0, 2, 0) give (1, 2, 0), and repeated calls add up.
    kernel_.CheckChange(simulator_.QV_SetVelocity(material_, particle, velocity + force), "QV_SetVelocity");
}

Vector3 RirPolyhedralBodyImpl::GetParticlePosition(unsigned particle)
{
    Vector3 position = {};
    kernel_.Check(simulator_.QV_GetVertex(material_, particle, position), "QV_GetVertex");
    return position;
}

void RirPolyhedralBodyImpl::GetParticlesPositions(std::span<Vector3> positions) const
{
    const auto [first, count] = GetVertices();
    if (positions.size() != count)
        RaiseInvalidNumber(kInvalidParticles, positions.size());
    // On the GPU, once a step was made, the positions are cut out of the kernel's array by the
    // body's run: first 100 and count 50 take 100 to 149. Otherwise the simulator is asked for
    // this material alone.
    if (kernel_.GetHardwareType() == RirKernel::kGpuSimulator && simulator_.GetStepsNum() != 0)
        std::ranges::copy(kernel_.GetVerticesTotal().subspan(first, count), positions.begin());
    else
        kernel_.Check(simulator_.QV_GetVertices(material_, positions), "QV_GetVertices");
}

void RirPolyhedralBodyImpl::SetPositions(std::span<const Vector3> positions)
{
    const unsigned count = GetVertices().count;
    // Surplus positions are ignored: for 50 particles, 60 are cut to 50 and 40 raise.
    if (positions.size() < count)
        RaiseInvalidNumber(kInvalidParticles, positions.size());
    kernel_.CheckChange(simulator_.QV_SetVertices(material_, positions.first(count)), "QV_SetVertices");
}

std::span<const Triangle> RirPolyhedralBodyImpl::GetTriangles()
{
    // Asked for once and kept. The local array makes sure that a failed call leaves nothing behind
    // that would pass for the faces next time.
    if (triangles_.empty())
    {
        Array<Triangle> triangles(GetFaces().count);
        kernel_.Check(simulator_.QV_GetFacesReferenced(material_, triangles), "QV_GetFacesReferenced");
        triangles_ = std::move(triangles);
    }
    return triangles_;
}

std::unique_ptr<RirPolyhedralBodyImpl> CreateRirBody(const ObjectTree& objects, RirKernel& kernel,
                                                     TagTree shape)
{
    using Kind = NamedValue<decltype(&CreateRirClothBody)>;
    static constexpr Kind kKinds[] = {
        {"World", Create<RirPolyhedralBodyImpl>},
        {"Polyhedral", Create<RirPolyhedralBodyImpl>}, // as other engines call it
        {"Rigid", Create<RirRigidBodyImpl>},
        {"Guided", Create<RirGuidedBodyImpl>},
        {"Cloth", CreateRirClothBody},
    };
    const auto* const kind = std::ranges::find(kKinds, Text(shape), &Kind::name);
    if (kind == std::end(kKinds))
        ORVAN_RAISE(EngineError, "invalid shape type",
                    rt::diag::ValueInfo<const_string>(const_string::Copy(Text(shape))));
    // A saved shape is recognized by its "Chunk"; anything else is turned into one by MakeShape().
    // The body isn't in the simulator until its Restore().
    return kind->value(objects, kernel, Find(shape, "Chunk") ? std::move(shape) : rir::MakeShape(shape));
}

} // namespace orvan::physics
