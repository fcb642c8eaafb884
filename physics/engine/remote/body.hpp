#pragma once

#include "physics/engine/body.hpp"
#include "physics/engine/remote/session.hpp"

namespace orvan::physics
{

/// What stands here for a body of another process: its name, its mesh as far as that is known, and a sender
/// of commands. The scene owns it and its session.
class RemotePolyhedralBodyImpl : public virtual PolyhedralBody
{
public:
    /// Takes the mesh out of a node of the graph that the other process has sent.
    RemotePolyhedralBodyImpl(RemoteSession& session, TagTree& node);

    const const_string& Name() const { return name_; }

    /// Sends a command about this body.
    void Send(const const_string& slot, TagTree content = {});

    /// What each step is asked to tell of this body.
    virtual TagTree ComposeStep();

    /// Takes over what a step has told of it.
    void Update(TagTree entry);

    void SetProperties(const TagTree& properties) override;
    void SetupLayers(const TagTree& layers) override;
    void SetGroup(unsigned group) override;
    void Transform(const Matrix34& transformation, bool relative, bool teleport) override;
    void Stop() override;
    TagTree Statistics(const TagTree& request) override;
    TagTree GetShape() const override;
    std::any GetNative() override;

    void SetMesh(TagTree mesh) override;
    const TagTree& GetMesh() override;
    void YieldMesh(TagTree& mesh, const TagTree& request) override;
    void YieldMesh(TagTree& mesh) override;
    void UpdateMesh(const TagTree& mesh, const TagTree& request) override;
    void MoveParticle(unsigned particle, const Vector3& displacement) override;
    void PullParticle(unsigned particle, const Vector3& force) override;
    Vector3 GetParticlePosition(unsigned particle) override;
    void GetParticlesPositions(std::span<Vector3> positions) const override;

protected:
    /// Puts positions where the other process finds them: into the memory that both share if they fit, or
    /// else into the command.
    void PassPositions(TagTree& command, std::span<const Vector3> positions);

private:
    void ReadSharedPositions();

    RemoteSession& session_;
    const const_string name_;
    const SharedRegion region_;
    TagTree mesh_;
    TagTree meshRequest_;
};

/// Makes the body that a node of the other process's graph describes. Raises EngineError "invalid body type"
/// for a kind that there isn't.
std::unique_ptr<RemotePolyhedralBodyImpl> CreateRemoteBody(const ObjectTree& objects, RemoteSession& session,
                                                           TagTree& node);

} // namespace orvan::physics
