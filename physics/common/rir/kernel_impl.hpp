/*
 * Keeps one simulator object together with the state around it: settings such as the time step and
 * the blur values, read-backs of results, and arrays for buttons, pleats and bones. SetParameters
 * stores settings here and passes others on to the simulator, and GetParameters answers from what
 * is stored without asking the simulator. Raw results and their blurred variants are held apart,
 * so that new blur settings make only the blurred ones stale. Calls that set up materials and
 * collisions go through CheckChange, which ends a suspension before it checks the status.
 */
#pragma once

#include "numeric/geometry/bounds.hpp"
#include "physics/common/journey.hpp"
#include "physics/common/read_back.hpp"
#include "physics/common/rir/body_data.hpp"
#include "physics/common/rir/kernel.hpp"
#include "runtime/model/diagnostics/logging.hpp"

#include <map>
#include <vector>

namespace orvan::physics
{

namespace log = rt::diag::log;
using numeric::Bytes4;
using numeric::Edge;
using numeric::Matrix34;
using numeric::Triangle;
using numeric::Vector3;
using numeric::Vector4;
using rir::Run;

/// Its parts are in source files of their own: parameters, stepping, garment and dumps.
class RirKernelImpl : public RirKernel
{
public:
    RirKernelImpl(const ObjectTree& objects, const const_string& name);
    ~RirKernelImpl() override;

    // The object stays owned by the kernel, and the reference holds as long as the kernel does.
    // Changes made through it bypass CheckChange, so a caller who changes something this way has
    // to use CheckChange or ResetSuspension itself.
    rir::ClothSimLibInterface& GetSimulator() override { return *simulator_; }

    void Validate(args::Messenger messenger) const override;
    void Validate(rir::Status status, const const_string& call, args::Messenger messenger) const override;
    void SetupHardware(const TagTree& profile) override;

    // It is 0 until something sets it. SetParameters compares it with kGpuSimulator before it
    // passes on a scheduler.
    unsigned GetHardwareType() const override { return hardwareType_; }

    void SetParameters(const TagTree* parameters) override;
    TagTree GetParameters(const TagTree& request) const override;
    void ComposeMaterialProperties(MaterialProperties& record, unsigned bodyType,
                                   const TagTree& properties) const override;
    void EnableMaterial(unsigned material, const TagTree& properties) override;
    void Prepare() override;
    void SetupCollisions() override;

    void SetupLayers(unsigned material, const TagTree& layers) override;
    void SetupLayeredSnapping(unsigned material, std::span<const Vector3> barycentrics,
                              std::span<const float> heights, std::span<const int> faces) override;
    void SetProperties(unsigned material, const TagTree& properties) override;
    void SetVerticesProperties(unsigned material, std::span<const int> vertices,
                               const TagTree& properties) override;
    TagTree DumpMaterial(unsigned material, std::optional<std::span<const char>> key) override;

    void Simulate() override;
    bool IsSuspended() override;

    void ResetSuspension() override;

    void Synchronize() override;
    std::span<const Vector3> GetVerticesTotal() override;
    std::span<const float> GetVerticesTensions(bool isBlurred) override;
    std::span<const float> GetVerticesPressures(bool isBlurred) override;
    std::span<const Vector3> GetVelocitiesOverLimitTotal() override;
    std::span<const Vector3> GetVelocitiesTotal() override;
    void SetVelocities(unsigned material) override;
    void ScaleVerticesMap(unsigned material, std::span<float> values) override;
    void BlurVerticesMap(unsigned material, std::span<float> values) override;

    void SetConnectionsStiffness(unsigned material, std::span<const Edge> pairs,
                                 std::span<const float> stiffness) override;
    void SetConnectionsLengths(unsigned material, std::span<const Triangle> triangles,
                               std::span<const float> lengths) override;
    void SetButtonsStates(unsigned material, const TagTree& buttons, const TagTree& zippers) override;
    void SetPleatsAngles(unsigned material, const TagTree& pleats) override;
    void SetBonesIndices(unsigned material, std::span<const Bytes4> indices) override;
    void SetBonesWeights(unsigned material, std::span<const Vector4> weights) override;
    void SetBonesSourceVertices(unsigned material, std::span<const Vector3> positions) override;
    void SetSkinningBones(std::span<const Matrix34> bones) override;
    void Morph(unsigned material, std::span<const Vector3> positions, std::optional<float> seconds) override;

    void EvaluateComplexity() override;
    void Dump(const const_string& prefix, const TagTree*& filter,
              const boost::filesystem::path*& directory) override;

private:
    void ConfigureCuda(const TagTree& profile);
    // Gets the tree in which SetParameters has already combined given and configured values, so it
    // doesn't look into the configuration itself.
    void SetBlurParameters(const TagTree& parameters);
    /// Dumps the state if the configuration wants that at this stage.
    void DumpAt(const char* stage, const const_string& prefix);
    void MarkStale();

    void ChangeSpeed(unsigned material, float factor);
    std::span<const float> Blur(ReadBack<float>& blurred, std::span<const float> values);
    void BlurTotal(std::span<float> values);

    /// Puts values where a material's are in a total array.
    template <typename T, typename Value, typename Convert>
    void PutBoneData(Array<T>& total, const T& missing, unsigned material, std::span<const Value> values,
                     const Convert& convert);

    const const_string name_;
    const const_string errorPhrase_;
    // A reference and no copy: the tree has to outlive the kernel, because SetParameters and
    // SetupCollisions look into it again on each call.
    const TagTree& configuration_;
    const std::unique_ptr<log::Logger> logger_;
    // Declared after the logger and therefore destroyed before it, so the logger still exists
    // while the simulator goes away. As the pointer is const, the simulator can't be exchanged
    // during the kernel's life.
    const std::unique_ptr<rir::ClothSimLibInterface> simulator_;
    const boost::filesystem::path loggingDirectory_;
    unsigned hardwareType_ = 0;
    unsigned dumpsNum_ = 0;
    /// Fetched by the last validation.
    mutable std::vector<std::string> messages_;

    // SetParameters changes this only after the simulator has accepted the new step, so a refused
    // value is never reported by GetParameters.
    float timeStep_ = 0.01f;
    float suspensionTimeLimit_ = 0;
    /// How long there was no reason to go on.
    float quietTime_ = 0;
    // Either blur value can be set alone; the other one then stays as it was.
    float heatmapBlurDistance_ = 6;
    unsigned heatmapBlurIterations_ = 12;

    ReadBack<Vector3> positions_;
    ReadBack<float> tensions_;
    // Separate from tensions_, because a change of the blur settings must make this stale while
    // the raw values remain usable.
    ReadBack<float> blurredTensions_;
    ReadBack<float> pressures_;
    ReadBack<float> blurredPressures_;
    ReadBack<Vector3> velocities_;
    ReadBack<Vector3> velocitiesOverLimit_;
    /// What tensions are multiplied by.
    Array<float> tensionFactors_;
    /// Of the materials that are on their way.
    std::map<unsigned, Journey> journeys_;

    // Also the home of the snapping blur settings, which GetParameters reads from here, whereas
    // those of the heatmap are members of the kernel.
    rir::BodyData bodyData_;
    // Stays on until parameters with a "Snapping" key say otherwise.
    bool isSnappingOn_ = true;
    /// The materials whose places on other ones have been told.
    std::bitset<rir::BodyData::kMostMaterials> arePlacesSet_;

    Array<unsigned char> buttonsStates_;
    Array<float> pleatsAngles_;
    // Indices arrive as Bytes4 but are kept as four unsigned numbers each, so they need a
    // conversion and can't be copied over as raw bytes.
    Array<numeric::sda::Vector<4, unsigned>> boneIndices_;
    Array<Vector4> boneWeights_;
    Array<Vector3> boneSources_;
    Array<Matrix34> bones_;
    bool isSkinningRequested_ = false;
};

} // namespace orvan::physics
