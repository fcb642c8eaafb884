/*
 * Represents bodies that another process simulates. Calls that change a body become messages,
 * which Send marks with its name and hands to the session; reads of the mesh are answered from
 * mesh_, a local copy that Update refreshes with what comes in. Positions can travel through a
 * shared memory region instead, under the session's locks. A change therefore shows in such reads
 * only after a later Update.
 */
#include "physics/engine/remote/body.hpp"

#include "numeric/geometry/normals.hpp"
#include "numeric/geometry/schema.hpp"
#include "physics/common/vector_tree.hpp"
#include "physics/engine/engine.hpp"
#include "physics/engine/remote/cloth_body.hpp"
#include "physics/engine/remote/request.hpp"
#include "runtime/bits/container/ttree/rewrite.hpp"

#include <cstring>
#include <mutex>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using geometry::kNormals;
using geometry::kPositions;

namespace
{

// Without an "Ipc" node the region is empty, which makes positions travel inside messages in both
// directions.
SharedRegion MapRegion(const RemoteSession& session, const TagTree& node)
{
    const TagTree* const ipc = Find(node, "Ipc");
    if (!ipc)
        return {};
    const auto size = Fetch<std::uint64_t>(*ipc, "Size");
    return session.Memory().Map(Fetch<std::uint64_t>(*ipc, "Offset"), size);
}

class RemoteRigidBodyImpl : public virtual RigidBody, public RemotePolyhedralBodyImpl
{
public:
    using RemotePolyhedralBodyImpl::RemotePolyhedralBodyImpl;

    void Morph(const TagTree& mesh, std::optional<float> seconds) override
    {
        Morph(Fetch(mesh, kPositions), seconds);
    }

    void Morph(std::span<const Vector3> positions, std::optional<float> seconds) override
    {
        TagTree content;
        // Without a duration the entry is left out, rather than sent as 0.
        if (seconds)
            MergeAssign(content, "Seconds", *seconds);
        // Comes before Send, so that shared positions are in place when the message leaves.
        PassPositions(content, positions);
        Send("Morph", std::move(content));
    }
};

class RemoteGuidedBodyImpl : public GuidedBody, public RemoteRigidBodyImpl
{
public:
    using RemoteRigidBodyImpl::RemoteRigidBodyImpl;

    void SetupAnimation(const TagTree& mesh, args::SkinningProvider provider) override
    {
        // Made once and shared by all bodies; parts of the mesh that it doesn't name aren't sent.
        static const TagTree request = geometry::MakeMask(
            {geometry::kBoneIndices, geometry::kBoneWeights, kPositions, geometry::kBoneParents,
             geometry::kPoseAdjustments, geometry::kInverseBindPose, geometry::kPose});
        TagTree content;
        CopyFiltered(Merge(content, "Mesh"), request, mesh);
        MergeAssign(content, "SkinningProvider", CoerceSkinningProvider(provider));
        Send("SetupAnimation", std::move(content));
    }

    void Animate(const TagTree& mesh) override
    {
        TagTree content;
        // Only the pose travels; bone indices, weights and the inverse bind pose are sent by
        // SetupAnimation.
        Merge(content, Tag("Mesh") / geometry::kPose, Resolve(mesh, geometry::kPose));
        Send("Animate", std::move(content));
    }

private:
    static const_string CoerceSkinningProvider(args::SkinningProvider provider)
    {
        switch (provider)
        {
        case args::SkinningProvider::Engine:
            return "Engine";
        case args::SkinningProvider::Body:
            return "Body";
        }
        // Reached only by a value that was cast to the enumeration without being one of its
        // enumerators.
        ORVAN_RAISE(rt::diag::CastError, "skinning provider coercion failed",
                    rt::diag::ValueInfo<int>(static_cast<int>(provider)));
    }
};

} // namespace

// Moves the mesh out of the node, which afterwards can't serve to make another body with it.
RemotePolyhedralBodyImpl::RemotePolyhedralBodyImpl(RemoteSession& session, TagTree& node)
    : session_(session),
      name_(Fetch<const_string>(node, "Name")),
      region_(MapRegion(session, node)),
      mesh_(std::move(Resolve(node, "Mesh")))
{
}

void RemotePolyhedralBodyImpl::Send(const const_string& slot, TagTree content)
{
    DocComposer{content}("Body", name_);
    session_.Send(slot, std::move(content));
}

TagTree RemotePolyhedralBodyImpl::ComposeStep()
{
    TagTree step;
    TagTree& filter = Merge(step, "MeshFilter", meshRequest_);
    // Changes the copy in the step, so meshRequest_ still names the normals when YieldMesh looks
    // for them.
    ReplaceRequest(filter, kNormals, kPositions); // from which they are computed here
    return step;
}

void RemotePolyhedralBodyImpl::Update(TagTree entry)
{
    // A mesh in the entry takes precedence; the region isn't read then.
    if (TagTree* const mesh = Find(entry, "Mesh"))
        Combine(mesh_, std::move(*mesh), Combiner::ReplaceRecursive);
    else if (!region_.bytes.empty())
        ReadSharedPositions();
}

void RemotePolyhedralBodyImpl::ReadSharedPositions()
{
    const std::span<const char> source = region_.bytes;
    const std::lock_guard lock(session_.InputMutex());
    auto* const positions = TryFetch(mesh_, kPositions);
    // Copies in place if the region holds whole vectors and no more than there is room for: 3
    // vectors over 5 positions replace the first 3 and leave the other 2. Otherwise the raw bytes
    // become the payload.
    if (positions && source.size() % sizeof(Vector3) == 0 &&
        source.size() <= positions->size() * sizeof(Vector3))
        std::memcpy(positions->data(), source.data(), source.size());
    else
        Merge(mesh_, kPositions).payload = Array<char>(source.begin(), source.end());
}

void RemotePolyhedralBodyImpl::PassPositions(TagTree& command, std::span<const Vector3> positions)
{
    // The region is used only if the positions fill it exactly. The test for an empty region
    // matters when there are no positions: both sizes are 0 then, and the command would go without
    // its "Mesh".
    if (region_.bytes.empty() || positions.size_bytes() != region_.bytes.size())
    {
        MergeAssign(command, Tag("Mesh") / kPositions, Array<Vector3>(positions.begin(), positions.end()));
        return;
    }
    const std::lock_guard lock(session_.OutputMutex());
    std::memcpy(region_.bytes.data(), positions.data(), positions.size_bytes());
}

void RemotePolyhedralBodyImpl::SetProperties(const TagTree& properties)
{
    TagTree content;
    content.Append("Properties", properties);
    Send("SetProperties", std::move(content));
}

void RemotePolyhedralBodyImpl::SetupLayers(const TagTree& layers)
{
    TagTree content;
    content.Append("Layers", layers);
    Send("SetupLayers", std::move(content));
}

void RemotePolyhedralBodyImpl::SetGroup(unsigned group)
{
    TagTree content;
    MergeAssign(content, "Group", group);
    Send("SetGroup", std::move(content));
}

void RemotePolyhedralBodyImpl::Transform(const Matrix34& transformation, bool relative, bool teleport)
{
    TagTree content;
    MergeAssign(content, "Transformations", Array<Matrix34>{transformation});
    // Each flag is sent as a node without a value, or not at all.
    if (relative)
        content.Append("Relative");
    if (teleport)
        content.Append("Teleport");
    Send("Transform", std::move(content));
}

void RemotePolyhedralBodyImpl::Stop()
{
    Send("Stop");
}

// Answers every request with an empty tree, without asking the other process.
TagTree RemotePolyhedralBodyImpl::Statistics(const TagTree&)
{
    return {};
}

TagTree RemotePolyhedralBodyImpl::GetShape() const
{
    ORVAN_RAISE(rt::diag::NotImplementedError, "not implemented");
}

std::any RemotePolyhedralBodyImpl::GetNative()
{
    return name_;
}

// Stores what to ask for and sends nothing: ComposeStep puts it into the steps that follow, and
// mesh_ stays as it is.
void RemotePolyhedralBodyImpl::SetMesh(TagTree mesh)
{
    meshRequest_ = std::move(mesh);
}

const TagTree& RemotePolyhedralBodyImpl::GetMesh()
{
    return meshRequest_;
}

void RemotePolyhedralBodyImpl::YieldMesh(TagTree& mesh, const TagTree& request)
{
    CopyFiltered(mesh, request, mesh_);
    // Normals are computed from the positions in mesh_, so the request needn't name positions
    // itself. While mesh_ has none, this step is left out.
    const auto* const positions = Find(request, kNormals) ? TryFetch(mesh_, kPositions) : nullptr;
    if (!positions)
        return;
    const auto& triangles = Fetch(mesh_, geometry::kTriangles);
    AccumulateTriangleFrames({.normals = FetchResized(mesh, kNormals, positions->size())}, triangles,
                             *positions);
}

void RemotePolyhedralBodyImpl::YieldMesh(TagTree& mesh)
{
    // As a request of its own, since a derived body may change what it gets.
    YieldMesh(mesh, meshRequest_);
}

void RemotePolyhedralBodyImpl::UpdateMesh(const TagTree& mesh, const TagTree& request)
{
    TagTree content;
    CopyFiltered(Merge(content, "Mesh"), request, mesh);
    Send("UpdateMesh", std::move(content));
}

void RemotePolyhedralBodyImpl::MoveParticle(unsigned particle, const Vector3& displacement)
{
    TagTree content;
    // MakeVectorTree leaves out zero components, so a displacement of (0, 2, 0) is sent as "y"
    // alone.
    DocComposer{content}("Particle", particle)("Displacement", MakeVectorTree(displacement));
    Send("MoveParticle", std::move(content));
}

void RemotePolyhedralBodyImpl::PullParticle(unsigned particle, const Vector3& force)
{
    TagTree content;
    DocComposer{content}("Particle", particle)("Force", MakeVectorTree(force));
    Send("PullParticle", std::move(content));
}

// Gives the position that was last received, which a MoveParticle just sent hasn't changed yet.
Vector3 RemotePolyhedralBodyImpl::GetParticlePosition(unsigned particle)
{
    return Fetch(mesh_, kPositions).at(particle);
}

void RemotePolyhedralBodyImpl::GetParticlesPositions(std::span<Vector3> positions) const
{
    const auto& source = Fetch(mesh_, kPositions);
    // Checked before the copy, which would otherwise write past the end of a shorter span.
    if (positions.size() != source.size())
        ORVAN_RAISE(EngineError, "number of particles is invalid",
                    rt::diag::ValueInfo<std::uint64_t>(positions.size()));
    std::ranges::copy(source, positions.begin());
}

// The node's text chooses the class by exact comparison. A kind that isn't listed raises before
// anything is taken out of the node.
std::unique_ptr<RemotePolyhedralBodyImpl> CreateRemoteBody(const ObjectTree& objects, RemoteSession& session,
                                                           TagTree& node)
{
    const std::string_view kind = Text(node);
    if (kind == "Polyhedral")
        return std::make_unique<RemotePolyhedralBodyImpl>(session, node);
    if (kind == "Rigid")
        return std::make_unique<RemoteRigidBodyImpl>(session, node);
    if (kind == "Guided")
        return std::make_unique<RemoteGuidedBodyImpl>(session, node);
    if (kind == "Cloth")
        return CreateRemoteClothBody(objects, session, node);
    ORVAN_RAISE(EngineError, "invalid body type", rt::diag::MakeNameInfo(kind));
}

} // namespace orvan::physics
