#pragma once

#include "numeric/geometry/matrix.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <any>
#include <memory>
#include <optional>
#include <span>

// The bodies of a scene, which own nothing that outlives it. Interfaces inherit virtually, so that an
// implementation can add them to what its bodies have in common.

namespace orvan::physics
{

using numeric::Matrix34;
using numeric::Vector2;
using numeric::Vector3;

class Grip;

class Body
{
public:
    virtual ~Body() = default;

    virtual void SetProperties(const TagTree& properties) = 0;

    virtual void SetupLayers(const TagTree& layers) = 0;

    /// Sets the group that a ray can be restricted to.
    virtual void SetGroup(unsigned group) = 0;

    /// Places the body. A relative transformation adds to the one that it has; a teleport takes no time and
    /// leaves no speed.
    virtual void Transform(const Matrix34& transformation, bool relative, bool teleport) = 0;

    /// Takes all speed from the body.
    virtual void Stop() = 0;

    /// The measures that the request's children name, as far as the engine knows them.
    virtual TagTree Statistics(const TagTree& request) = 0;

    /// What a scene restores the body from. Raises diag::NotImplementedError in a remote engine.
    virtual TagTree GetShape() const = 0;

    /// The unsigned index of a local body, or the const_string name of a remote one.
    virtual std::any GetNative() = 0;
};

/// A body with a mesh.
///
/// What is wanted of a mesh is told by a request: a mesh document without payloads, in which a node without
/// children stands for all below it. What the mesh lacks is skipped. Normals are those of the present
/// positions; they are sums over the triangles.
class PolyhedralBody : public virtual Body
{
public:
    /// Stores a mesh, which is the request for each step and for YieldMesh without one.
    virtual void SetMesh(TagTree mesh) = 0;

    /// The mesh that was stored.
    virtual const TagTree& GetMesh() = 0;

    /// Fills in what is requested of the present mesh.
    virtual void YieldMesh(TagTree& mesh, const TagTree& request) = 0;
    virtual void YieldMesh(TagTree& mesh) = 0;

    /// Changes the requested parts of the simulated mesh to those of the given one.
    virtual void UpdateMesh(const TagTree& mesh, const TagTree& request) = 0;

    virtual void MoveParticle(unsigned particle, const Vector3& displacement) = 0;

    virtual void PullParticle(unsigned particle, const Vector3& force) = 0;

    /// Raises diag::LookupError for a particle that isn't there.
    virtual Vector3 GetParticlePosition(unsigned particle) = 0;

    /// Raises EngineError "number of particles is invalid" unless there is room for exactly all of them.
    virtual void GetParticlesPositions(std::span<Vector3> positions) const = 0;
};

class RigidBody : public virtual PolyhedralBody
{
public:
    /// Moves the vertices to the mesh's positions, evenly within the given seconds, or at once.
    virtual void Morph(const TagTree& mesh, std::optional<float> seconds) = 0;
    virtual void Morph(std::span<const Vector3> positions, std::optional<float> seconds) = 0;
};

namespace args
{

/// Who moves the vertices of a guided body with its bones.
enum class SkinningProvider
{
    Engine = 0,
    Body = 1, ///< the body does and morphs itself
};

} // namespace args

/// A body that follows a skeleton.
class GuidedBody : public virtual RigidBody
{
public:
    virtual void SetupAnimation(const TagTree& mesh, args::SkinningProvider provider) = 0;

    /// Takes the next pose from the mesh.
    virtual void Animate(const TagTree& mesh) = 0;
};

/// A body that yields tensions and pressures, too. Tensions that are computed here need a request for
/// positions as well, and for the topology that they are computed from.
class ClothBody : public virtual PolyhedralBody
{
public:
    /// Positions among the children of a node; negative ones count from the end.
    using Indices = std::optional<std::span<const int>>;

    /// SetProperties, then UpdateProperties for the whole mesh, as overridden ones.
    virtual void Setup(const TagTree& properties, const TagTree& mesh) = 0;

    /// Applies the physical properties of the listed components, domains and regions of a garment. All are
    /// meant where there is no list, none by an empty one.
    virtual void UpdateProperties(const TagTree& mesh, const Indices& components, const Indices& domains,
                                  const Indices& regions, bool overridden) = 0;

    /// Computes tensions here, with these weights for the two axes of the cloth, or leaves them to the
    /// engine.
    virtual void SetTensionAnisotropy(const std::optional<Vector2>& anisotropy) = 0;
    /// Computes tensions here, with other weights for one component.
    virtual void SetTensionAnisotropy(unsigned component, const Vector2& anisotropy) = 0;

    /// Chooses what is blurred over the mesh. At first both are.
    virtual void SetMeshFilter(bool blurTensions, bool blurPressures) = 0;

    /// Takes hold of a particle, with the settings of the given name.
    virtual std::unique_ptr<Grip> CreateGrip(unsigned particle, const_string profile) = 0;
};

/// The body at a node of a scene's graph, or null for a group.
inline Body* GetBody(const ObjectTree& node)
{
    return static_cast<Body*>(node.payload);
}

} // namespace orvan::physics
