#pragma once

#include "physics/cloth_library/interface.hpp"
#include "runtime/bits/container/ttree/core.hpp"
#include "runtime/bits/error/error.hpp"

#include <optional>

namespace boost::filesystem
{

class path;

} // namespace boost::filesystem

namespace orvan::physics
{

/// The simulator has refused something.
struct RirKernelError : virtual rt::diag::RuntimeError
{
};

namespace args
{

/// What becomes of messages that the simulator has.
enum class Messenger
{
    Silent = 0, ///< they stay there
    Log = 1,
    Raise = 2, ///< logged, and an error if there are any
};

} // namespace args

/// A simulator with what it doesn't keep itself: parameters, and the properties of single vertices, which are
/// handed over before the next step.
///
/// Vertices and pairs of them are those of the material. What documents say about others is left out, and of
/// arrays that belong together the shortest one counts. A call that the simulator refuses raises
/// RirKernelError; what was done before stays.
class RirKernel
{
public:
    /// The hardware type of a graphics device that simulates.
    static constexpr unsigned kGpuSimulator = 2;

    virtual ~RirKernel() = default;

    virtual rir::ClothSimLibInterface& GetSimulator() = 0;

    virtual void Validate(args::Messenger messenger) const = 0;
    /// Raises an error for a status that is no success. Texts must be literals.
    virtual void Validate(rir::Status status, const const_string& call, args::Messenger messenger) const = 0;

    /// Checks the status of a call that only reads, or that belongs to a step. Its name is a literal.
    void Check(rir::Status status, const const_string& call) const
    {
        Validate(status, call, args::Messenger::Log);
    }

    /// Checks the status of a call that has changed something, and lets the simulation go on if it has come
    /// to rest.
    void CheckChange(rir::Status status, const const_string& call)
    {
        ResetSuspension();
        Check(status, call);
    }

    /// Chooses what simulates: the payload names a platform, and the children "Solver", "CollisionModel",
    /// "Target", "Bus" and "Device" say more. With a child "Fallback", hardware that isn't there is no error.
    virtual void SetupHardware(const TagTree& profile) = 0;
    virtual unsigned GetHardwareType() const = 0;

    /// Applies the configured parameters, and those of the given ones that aren't configured.
    virtual void SetParameters(const TagTree* parameters) = 0;
    /// The requested ones, as far as they can be told.
    virtual TagTree GetParameters(const TagTree& request) const = 0;
    /// Makes the properties of a body type from what a document says and the type's defaults.
    virtual void ComposeMaterialProperties(MaterialProperties& record, unsigned bodyType,
                                           const TagTree& properties) const = 0;
    virtual void EnableMaterial(unsigned material, const TagTree& properties) = 0;
    /// Ends the building of a simulation.
    virtual void Prepare() = 0;
    virtual void SetupCollisions() = 0;

    /// Turns the relations of the layers that have "InvertedRepulsion".
    virtual void SetupLayers(unsigned material, const TagTree& layers) = 0;
    /// Tells where vertices belong on faces of the simulation, once.
    virtual void SetupLayeredSnapping(unsigned material, std::span<const numeric::Vector3> barycentrics,
                                      std::span<const float> heights, std::span<const int> faces) = 0;
    virtual void SetProperties(unsigned material, const TagTree& properties) = 0;
    virtual void SetVerticesProperties(unsigned material, std::span<const int> vertices,
                                       const TagTree& properties) = 0;

    /// The saved shape of a body, which is signed with the key if there is one.
    virtual TagTree DumpMaterial(unsigned material, std::optional<std::span<const char>> key) = 0;

    /// Makes a step, unless the simulation has come to rest.
    virtual void Simulate() = 0;
    virtual bool IsSuspended() = 0;
    virtual void ResetSuspension() = 0;
    virtual void Synchronize() = 0;

    // Results are valid until the next step or change.
    virtual std::span<const numeric::Vector3> GetVerticesTotal() = 0;
    virtual std::span<const float> GetVerticesTensions(bool isBlurred) = 0;
    virtual std::span<const float> GetVerticesPressures(bool isBlurred) = 0;
    virtual std::span<const numeric::Vector3> GetVelocitiesOverLimitTotal() = 0;
    virtual std::span<const numeric::Vector3> GetVelocitiesTotal() = 0;
    /// Takes all speed from a material.
    virtual void SetVelocities(unsigned material) = 0;
    /// Multiplies by the factor that tensions have.
    virtual void ScaleVerticesMap(unsigned material, std::span<float> values) = 0;
    virtual void BlurVerticesMap(unsigned material, std::span<float> values) = 0;

    /// Sets the stiffness of bending connections.
    virtual void SetConnectionsStiffness(unsigned material, std::span<const numeric::Edge> pairs,
                                         std::span<const float> stiffness) = 0;
    /// Takes three lengths for each triangle.
    virtual void SetConnectionsLengths(unsigned material, std::span<const numeric::Triangle> triangles,
                                       std::span<const float> lengths) = 0;
    virtual void SetButtonsStates(unsigned material, const TagTree& buttons, const TagTree& zippers) = 0;
    virtual void SetPleatsAngles(unsigned material, const TagTree& pleats) = 0;

    virtual void SetBonesIndices(unsigned material, std::span<const numeric::Bytes4> indices) = 0;
    virtual void SetBonesWeights(unsigned material, std::span<const numeric::Vector4> weights) = 0;
    virtual void SetBonesSourceVertices(unsigned material, std::span<const numeric::Vector3> positions) = 0;
    /// The next step moves guided bodies with these.
    virtual void SetSkinningBones(std::span<const numeric::Matrix34> bones) = 0;

    /// Moves a material to these positions within some seconds, or within a step.
    virtual void Morph(unsigned material, std::span<const numeric::Vector3> positions,
                       std::optional<float> seconds) = 0;

    /// Logs how many others the best connected vertex has.
    virtual void EvaluateComplexity() = 0;
    /// Writes the state to files, as far as the filter wants it. What is null gets its default.
    virtual void Dump(const const_string& prefix, const TagTree*& filter,
                      const boost::filesystem::path*& directory) = 0;
};

std::unique_ptr<RirKernel> CreateRirKernel(const ObjectTree& objects, const const_string& name);

} // namespace orvan::physics
