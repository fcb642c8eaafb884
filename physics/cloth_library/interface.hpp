#pragma once

#include "numeric/geometry/matrix.hpp"
#include "physics/common/garment_cloth.hpp"

#include <cstddef>
#include <limits>
#include <memory>
#include <span>
#include <string>

// The cloth library that a local scene runs, as it is called through its interface.
//
// A material is one body. Materials are numbered in the order in which they are restored. Their vertices,
// faces, layers, fasteners and pleats are also numbered through all of them, material after material; a
// "total" array has an element for each. Lengths are in centimetres, times in seconds.

namespace orvan::physics::rir
{

using numeric::Bytes4;
using numeric::Matrix34;
using numeric::Triangle;
using numeric::Vector3;
using numeric::Vector4;

/// 0 for success.
using Status = std::uint32_t;

/// No face, vertex or the like.
constexpr unsigned kNone = std::numeric_limits<unsigned>::max();

/// What a material has of a total array.
struct Run
{
    unsigned first = 0;
    unsigned count = 0;
};

/// What materials need. The names are those of the log.
struct MaterialsInfo
{
    unsigned materialsNum;
    unsigned particlesNum;
    unsigned facesNum;
    unsigned springConnectionsNum;
    unsigned pleatsNum;
    unsigned buttonsNum;
    unsigned zippersNum;
    unsigned reserved;
    unsigned layersNum;
};

struct DeviceProperties
{
    std::byte before[284];
    int pciBus;
    int pciDevice;
    int pciDomain;
    std::byte after[88];
};

static_assert(sizeof(DeviceProperties) == 384);

/// How a layer lies to another one.
struct CollisionState
{
    /// 1 when it lies over the other one, 2 when it lies under it, 3 when either may be, and 0 when only the
    /// other layer's relation to this one tells.
    unsigned mode;
    float firstRepulsion;
    float secondRepulsion;
    float order;

    friend bool operator==(const CollisionState&, const CollisionState&) = default;
};

/// What keeps two vertices at their distance: an edge, or the bond between the two corners opposite of it.
struct Connection
{
    static constexpr unsigned kStretch = 1;
    static constexpr unsigned kBending = 2;

    unsigned vertexA;
    unsigned vertexB;
    float stiffness;
    /// A negative one is computed from the others.
    float length;
    unsigned kind;

    friend bool operator==(const Connection&, const Connection&) = default;
};

static_assert(sizeof(CollisionState) == 16 && sizeof(Connection) == 20);

struct GripOptions
{
    unsigned braceDistance;
    float braceMinRatio;
    float braceMaxRatio;
    float amplifyDistance;
    unsigned amplifySteps;
};

/// One simulation, for one thread at a time.
///
/// Operations with a status never throw. What is wrong with an argument, or can't be done, is a status other
/// than 0 with a message for GetNextMessage, and changes nothing.
class ClothSimLibInterface
{
public:
    virtual ~ClothSimLibInterface() = default;

    // Hardware
    /// 0 is the processor, 2 a graphics device, and 3 one that only assembles.
    virtual Status QV_SetSimulationHardware(unsigned type) = 0;
    virtual Status CUDA_GetDeviceCount(int& count) = 0;
    virtual Status CUDA_GetDeviceCompatible(bool& isCompatible, int device) = 0;
    virtual Status CUDA_GetDeviceProperties(DeviceProperties& properties, int device) = 0;
    virtual Status CUDA_SetDevice(int device) = 0;
    virtual Status CUDA_SetDeviceFlags(unsigned flags) = 0;
    virtual Status CUDA_SetSynchronization(bool isOn) = 0;
    virtual Status CUDA_StreamSynchronize() = 0;

    // Building
    virtual Status QV_ClearMaterialsInfo(MaterialsInfo& info) = 0;
    /// Adds what a saved material needs.
    virtual Status QV_EstimateDumpMemoryI(std::span<const char> chunk, MaterialsInfo& info) = 0;
    /// Begins a simulation with room for the materials.
    virtual Status QV_Initialize(const MaterialsInfo& info) = 0;
    virtual Status QV_RestoreMaterials(std::span<const char> chunk) = 0;
    virtual Status QV_SetNumBones(unsigned count) = 0;
    virtual Status QV_Verify() = 0;
    virtual Status QV_Prepare(unsigned options) = 0;

    // Parameters
    virtual Status QV_SetTimeStep(float seconds) = 0;
    virtual Status QV_SetGlobalSolverFreeIterations(int count) = 0;
    virtual Status QV_SetGlobalSolverConstrainedIterations(int count) = 0;
    virtual Status QV_SetGlobalSolverConstrainedFrictionIterations(int count) = 0;
    virtual Status QV_SetVelocityLimit(float limit) = 0;
    virtual Status QV_SetButtonVelocityLimit(float limit) = 0;
    virtual Status QV_SetGravityVector(const Vector3& gravity) = 0;
    /// The velocity is that of the cloth in the air: the negative one of the wind.
    virtual Status QV_SetWind(const Vector3& velocity, float drag, float lift) = 0;
    virtual Status QV_GetWind(Vector3& velocity, float& drag, float& lift) = 0;
    virtual Status QV_SetSimpleFloor(const Vector3& point, const Vector3& normal) = 0;
    /// Whether steps are timed. At first they are.
    virtual Status QV_EnableProfiling(bool isOn) = 0;
    virtual Status QV_EnableSelfCollisionDetection(bool isOn) = 0;

    // Materials
    virtual Status QV_ClearMaterialProperties(MaterialProperties& properties) = 0;
    virtual Status QV_GetMaterialProperties(unsigned material, MaterialProperties& properties) = 0;
    /// Replaces the properties of all its vertices and connections, too.
    virtual Status QV_SetMaterialProperties(unsigned material, const MaterialProperties& properties) = 0;
    virtual Status QV_EnableSimulation(unsigned material, bool isOn) = 0;
    virtual Status QV_EnableCollision(unsigned material, bool isOn) = 0;
    virtual Status QV_EnableSelfCollision(unsigned material, bool isOn) = 0;
    virtual Status QV_GetCollisionGlobal(unsigned layer, unsigned other, CollisionState& state) = 0;
    virtual Status QV_SetCollisionGlobal(unsigned layer, unsigned other, const CollisionState& state) = 0;
    /// Lets the layers lie as their collision states say, from now on.
    virtual Status QV_EnableCollisionFromCollisionState() = 0;
    /// Takes away all speed.
    virtual Status QV_FreezeMaterial(unsigned material) = 0;

    // Totals. An array of a wrong length is refused.
    virtual Status QV_GetBracesTotal(std::span<unsigned> distances, std::span<float> coefficients) = 0;
    virtual Status QV_SetBracesTotal(std::span<const unsigned> distances,
                                     std::span<const float> coefficients) = 0;
    virtual Status QV_GetDampingsTotal(std::span<float> dampings) = 0;
    virtual Status QV_SetDampingsTotal(std::span<const float> dampings) = 0;
    virtual Status QV_GetThicknessesTotal(std::span<float> thicknesses) = 0;
    virtual Status QV_SetThicknessesTotal(std::span<const float> thicknesses) = 0;
    virtual Status QV_GetSpaceFrictionsTotal(std::span<float> frictions) = 0;
    virtual Status QV_SetSpaceFrictionsTotal(std::span<const float> frictions) = 0;
    virtual Status QV_GetVerticesFrictionsTotal(std::span<float> dynamic, std::span<float> statics,
                                                std::span<float> dynamicAmplify,
                                                std::span<float> staticAmplify) = 0;
    virtual Status QV_SetVerticesFrictionsTotal(std::span<const float> dynamic,
                                                std::span<const float> statics,
                                                std::span<const float> dynamicAmplify,
                                                std::span<const float> staticAmplify) = 0;
    virtual Status QV_GetSnappingsTotal(std::span<float> distances, std::span<float> coefficients) = 0;
    virtual Status QV_SetSnappingsTotal(std::span<const float> distances,
                                        std::span<const float> coefficients) = 0;
    /// Where vertices belong, and the heights up to which they are held there. Whoever sets the snappings
    /// has to heed these; they are only kept.
    virtual Status QV_SetVerticesSnapTotal(std::span<const SnapRecord> snaps,
                                           std::span<const float> heights) = 0;
    // Properties that none of the others is for
    virtual Status GetPropertyTotal(float MaterialProperties::*property, std::span<float> values) = 0;
    virtual Status SetPropertyTotal(float MaterialProperties::*property, std::span<const float> values) = 0;
    virtual Status QV_GetConnectionsTotal(std::span<Connection> connections) = 0;
    /// Takes effect with the updates.
    virtual Status QV_SetConnectionsTotal(std::span<const Connection> connections) = 0;
    virtual Status QV_UpdateConnectionsStiffness() = 0;
    virtual Status QV_UpdateConnectionsLengths() = 0;
    virtual Status QV_UpdateConnectionsBraces() = 0;
    virtual Status QV_UpdateConnectionsPleats() = 0;
    virtual Status QV_SetButtonsStatesTotal(std::span<const unsigned char> states) = 0;
    virtual Status QV_GetPleatsAnglesTotal(std::span<float> angles) = 0;
    virtual Status QV_SetPleatsAnglesTotal(std::span<const float> angles) = 0;
    /// A vertex whose indices are no bytes keeps those that it has.
    virtual Status QV_SetBonesIndicesTotal(std::span<const numeric::sda::Vector<4, unsigned>> indices) = 0;
    virtual Status QV_SetBonesWeightsTotal(std::span<const Vector4> weights) = 0;
    virtual Status QV_SetBonesSourceVerticesTotal(std::span<const Vector3> positions) = 0;
    virtual Status QV_SetBonesTotal(std::span<const Matrix34> bones) = 0;

    // Stepping
    /// Whether bodies go where their bones are.
    virtual Status QV_EnableSkinning(bool isOn) = 0;
    virtual Status QV_EnableSnapping(bool isOn) = 0;
    virtual Status QV_Simulate() = 0;
    /// What the last step has taken, in microseconds: cloth, finding contacts, contacts, and the rest.
    virtual Status QV_GetPerfomanceCounters(unsigned& solver, unsigned& cd, unsigned& cr,
                                            unsigned& other) = 0;
    virtual Status QV_GetVerticesTotal(std::span<Vector3> positions) = 0;
    virtual Status QV_GetVelocitiesTotal(std::span<Vector3> velocities) = 0;
    /// What is left of each velocity beyond the limit.
    virtual Status QV_GetVelocitiesOverLimitTotal(std::span<Vector3> velocities) = 0;
    virtual Status QV_GetVerticesTensionAvg(std::span<float> tensions) = 0;
    virtual Status QV_GetVerticesPressuresAvg(std::span<float> pressures) = 0;
    virtual Status QV_BlurVerticesMap(std::span<float> values, float distance, unsigned iterations) = 0;
    virtual Status QV_SetVelocities(unsigned material, std::span<const Vector3> velocities) = 0;
    /// Of all cloth.
    virtual Status QV_GetPositionWhole(Vector3& position) = 0;
    virtual Status QV_GetLinearVelocityWhole(Vector3& velocity) = 0;

    // Bodies. Vertices are those of the material, unless the name says global.
    virtual Status QV_GetVertex(unsigned material, unsigned vertex, Vector3& position) = 0;
    virtual Status QV_GetVertexGlobal(unsigned vertex, Vector3& position) = 0;
    virtual Status QV_GetVertices(unsigned material, std::span<Vector3> positions) = 0;
    /// Puts them there at once, at rest.
    virtual Status QV_SetVertices(unsigned material, std::span<const Vector3> positions) = 0;
    virtual Status QV_MoveVertex(unsigned material, unsigned vertex, const Vector3& displacement) = 0;
    virtual Status QV_GetVelocity(unsigned material, unsigned vertex, Vector3& velocity) = 0;
    virtual Status QV_SetVelocity(unsigned material, unsigned vertex, const Vector3& velocity) = 0;
    virtual Status QV_GetFacesReferenced(unsigned material, std::span<Triangle> faces) = 0;
    virtual Status QV_GetFaceGlobal(unsigned face, Triangle& vertices) = 0;
    virtual Status QV_GetVertexLayerGlobal(unsigned vertex, unsigned& layer) = 0;
    virtual Status QV_GetVertexLayerGlobal(unsigned material, unsigned vertex, unsigned& layer) = 0;
    virtual Status GetFaceLayerGlobal(unsigned face, unsigned& layer) = 0;
    virtual Status QV_GetPosition(unsigned material, Vector3& position) = 0;
    virtual Status QV_GetLinearVelocity(unsigned material, Vector3& velocity) = 0;
    virtual Status QV_GetAngularVelocity(unsigned material, Vector3& velocity) = 0;
    virtual Status QV_GetAngularMomentum(unsigned material, Vector3& momentum) = 0;
    virtual Status QV_GetInertialMomentum(unsigned material, float& momentum) = 0;
    /// The share of vertices that have moved further than a limit in the last step, in any direction and in
    /// the given one; with mode 4, their number.
    virtual Status QV_GetMovementQuotient(unsigned material, float limit, const Vector3& direction,
                                          float directedLimit, unsigned mode, float& quotient,
                                          float& directedQuotient) = 0;
    /// Takes hold of a vertex of cloth, and lets go of the one held before.
    virtual Status QV_GripVertexCatch(unsigned vertex, const GripOptions& options) = 0;
    virtual Status QV_GripVertexMove(const Vector3& position) = 0;
    virtual Status QV_GripVertexRelease() = 0;

    // Dumps
    /// What QV_RestoreMaterials takes; see saved_body.hpp.
    virtual Status QV_DumpMaterials(unsigned material, unsigned count, std::span<char> chunk) = 0;
    /// The whole state, as a binary document.
    virtual Status QV_Dump(std::span<char> dump) = 0;
    virtual Status QV_DumpGPU(std::span<char> dump) = 0;

    // Queries. A material that isn't there has nothing.
    /// Takes the oldest message, or an empty text. Returns how many are left.
    virtual unsigned GetNextMessage(std::string& message) = 0;
    virtual unsigned GetStepsNum() const = 0;
    virtual unsigned GetMaterialsNum() const = 0;
    virtual unsigned GetVerticesNum() const = 0;
    virtual unsigned GetFacesNum() const = 0;
    virtual unsigned GetLayersNum() const = 0;
    virtual unsigned GetConnectionsNum() const = 0;
    virtual unsigned GetButtonsNum() const = 0;
    virtual unsigned GetPleatsNum() const = 0;
    virtual Run GetVertices(unsigned material) const = 0;
    virtual Run GetFaces(unsigned material) const = 0;
    virtual Run GetLayers(unsigned material) const = 0;
    virtual Run GetButtons(unsigned material) const = 0;
    virtual Run GetPleats(unsigned material) const = 0;
    /// What was set last, or restored. These fill arrays of the right length.
    virtual void GetVerticesSnaps(std::span<SnapRecord> snaps, std::span<float> heights) const = 0;
    virtual void GetButtonsStates(std::span<unsigned char> states) const = 0;
    /// The first face on a ray, or kNone. The mode is 4.
    virtual unsigned FindFace(unsigned mode, const Vector3& origin, const Vector3& direction) const = 0;
    /// The vertex of a face that is next to a ray, or kNone.
    virtual unsigned FindVertex(unsigned face, const Vector3& origin, const Vector3& direction) const = 0;
    virtual std::size_t GetMaterialsDumpSize(unsigned material, unsigned count) const = 0;
    virtual std::size_t GetDumpSize() const = 0;
    virtual std::size_t GetGpuDumpSize() const = 0;
    /// Memory of the graphics device that both sides see; empty on other hardware.
    virtual std::span<const Vector3> GetMappedVertices() const = 0;
    virtual std::span<Matrix34> GetMappedBones(unsigned count) = 0;
};

/// Makes the simulator of a new kernel. Another function may take its place before that.
extern std::unique_ptr<ClothSimLibInterface> (*createClothSimLib)();

} // namespace orvan::physics::rir
