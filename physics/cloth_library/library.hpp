/*
 * Answers the interface from the state of one object: a solver, the restored bodies, their
 * connections, and a numbering that maps between one body's parts and arrays over all bodies.
 * Bodies are found by material number; the helper for total arrays checks the whole length, then
 * hands each body its part. Work that runs through the exception wrapper ends as a status, with a
 * message queued for the caller. Numbering, layer relations and the blur's cached mesh describe
 * the present bodies, so they have to change along with them.
 */
#pragma once

#include "physics/cloth_library/checks.hpp"
#include "physics/cloth_library/cloth_blur.hpp"
#include "physics/cloth_library/connections.hpp"
#include "physics/cloth_library/layers.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"

#include <deque>
#include <functional>

namespace orvan::physics::rir
{

/// The cloth library on our own solver. Its parts are in source files named after the interface's headings,
/// of which small ones share one.
class Library : public ClothSimLibInterface
{
public:
    // Hardware
    Status QV_SetSimulationHardware(unsigned type) override;
    Status CUDA_GetDeviceCount(int& count) override;
    Status CUDA_GetDeviceCompatible(bool& isCompatible, int device) override;
    Status CUDA_GetDeviceProperties(DeviceProperties& properties, int device) override;
    Status CUDA_SetDevice(int device) override;
    Status CUDA_SetDeviceFlags(unsigned flags) override;
    Status CUDA_SetSynchronization(bool isOn) override;
    Status CUDA_StreamSynchronize() override;

    // Building
    Status QV_ClearMaterialsInfo(MaterialsInfo& info) override;
    // Adds to info, so QV_ClearMaterialsInfo comes first, then one call for each saved chunk, and
    // then QV_Initialize with the sum.
    Status QV_EstimateDumpMemoryI(std::span<const char> chunk, MaterialsInfo& info) override;
    Status QV_Initialize(const MaterialsInfo& info) override;
    Status QV_RestoreMaterials(std::span<const char> chunk) override;
    Status QV_SetNumBones(unsigned count) override;
    Status QV_Verify() override;
    Status QV_Prepare(unsigned options) override;

    // Parameters
    Status QV_SetTimeStep(float seconds) override;
    Status QV_SetGlobalSolverFreeIterations(int count) override;
    Status QV_SetGlobalSolverConstrainedIterations(int count) override;
    Status QV_SetGlobalSolverConstrainedFrictionIterations(int count) override;
    Status QV_SetVelocityLimit(float limit) override;
    Status QV_SetButtonVelocityLimit(float limit) override;
    Status QV_SetGravityVector(const Vector3& gravity) override;
    Status QV_SetWind(const Vector3& velocity, float drag, float lift) override;
    Status QV_GetWind(Vector3& velocity, float& drag, float& lift) override;
    Status QV_SetSimpleFloor(const Vector3& point, const Vector3& normal) override;
    Status QV_EnableProfiling(bool isOn) override;
    Status QV_EnableSelfCollisionDetection(bool isOn) override;

    // Materials
    Status QV_ClearMaterialProperties(MaterialProperties& properties) override;
    Status QV_GetMaterialProperties(unsigned material, MaterialProperties& properties) override;
    // Comes before the totals, as it replaces the values of all vertices and so discards what they
    // have set.
    Status QV_SetMaterialProperties(unsigned material, const MaterialProperties& properties) override;
    Status QV_EnableSimulation(unsigned material, bool isOn) override;
    Status QV_EnableCollision(unsigned material, bool isOn) override;
    Status QV_EnableSelfCollision(unsigned material, bool isOn) override;
    Status QV_GetCollisionGlobal(unsigned layer, unsigned other, CollisionState& state) override;
    // A pair of layers has two entries, and Layers::Arrange reads both. With a lower layer 0 and
    // an upper one 2, it looks for mode 2 at (2, 0) and for a mode other than 0 at (0, 2).
    // Layers::Set only stores the state; cloth isn't turned before the next arrangement.
    Status QV_SetCollisionGlobal(unsigned layer, unsigned other, const CollisionState& state) override;
    Status QV_EnableCollisionFromCollisionState() override;
    Status QV_FreezeMaterial(unsigned material) override;

    // Totals
    Status QV_GetBracesTotal(std::span<unsigned> distances, std::span<float> coefficients) override;
    Status QV_SetBracesTotal(std::span<const unsigned> distances,
                             std::span<const float> coefficients) override;
    Status QV_GetDampingsTotal(std::span<float> dampings) override;
    Status QV_SetDampingsTotal(std::span<const float> dampings) override;
    Status QV_GetThicknessesTotal(std::span<float> thicknesses) override;
    Status QV_SetThicknessesTotal(std::span<const float> thicknesses) override;
    Status QV_GetSpaceFrictionsTotal(std::span<float> frictions) override;
    Status QV_SetSpaceFrictionsTotal(std::span<const float> frictions) override;
    Status QV_GetVerticesFrictionsTotal(std::span<float> dynamic, std::span<float> statics,
                                        std::span<float> dynamicAmplify,
                                        std::span<float> staticAmplify) override;
    Status QV_SetVerticesFrictionsTotal(std::span<const float> dynamic, std::span<const float> statics,
                                        std::span<const float> dynamicAmplify,
                                        std::span<const float> staticAmplify) override;
    Status QV_GetSnappingsTotal(std::span<float> distances, std::span<float> coefficients) override;
    Status QV_SetSnappingsTotal(std::span<const float> distances,
                                std::span<const float> coefficients) override;
    Status QV_SetVerticesSnapTotal(std::span<const SnapRecord> snaps,
                                   std::span<const float> heights) override;
    Status GetPropertyTotal(float MaterialProperties::*property, std::span<float> values) override;
    Status SetPropertyTotal(float MaterialProperties::*property, std::span<const float> values) override;
    Status QV_GetConnectionsTotal(std::span<Connection> connections) override;
    // Stiffness and lengths have separate updates, so a change of both needs both calls.
    Status QV_SetConnectionsTotal(std::span<const Connection> connections) override;
    Status QV_UpdateConnectionsStiffness() override;
    Status QV_UpdateConnectionsLengths() override;
    Status QV_UpdateConnectionsBraces() override;
    Status QV_UpdateConnectionsPleats() override;
    Status QV_SetButtonsStatesTotal(std::span<const unsigned char> states) override;
    Status QV_GetPleatsAnglesTotal(std::span<float> angles) override;
    Status QV_SetPleatsAnglesTotal(std::span<const float> angles) override;
    Status QV_SetBonesIndicesTotal(std::span<const numeric::sda::Vector<4, unsigned>> indices) override;
    Status QV_SetBonesWeightsTotal(std::span<const Vector4> weights) override;
    Status QV_SetBonesSourceVerticesTotal(std::span<const Vector3> positions) override;
    Status QV_SetBonesTotal(std::span<const Matrix34> bones) override;

    // Stepping
    Status QV_EnableSkinning(bool isOn) override;
    Status QV_EnableSnapping(bool isOn) override;
    Status QV_Simulate() override;
    Status QV_GetPerfomanceCounters(unsigned& solver, unsigned& cd, unsigned& cr, unsigned& other) override;
    Status QV_GetVerticesTotal(std::span<Vector3> positions) override;
    Status QV_GetVelocitiesTotal(std::span<Vector3> velocities) override;
    Status QV_GetVelocitiesOverLimitTotal(std::span<Vector3> velocities) override;
    Status QV_GetVerticesTensionAvg(std::span<float> tensions) override;
    Status QV_GetVerticesPressuresAvg(std::span<float> pressures) override;
    Status QV_BlurVerticesMap(std::span<float> values, float distance, unsigned iterations) override;
    Status QV_SetVelocities(unsigned material, std::span<const Vector3> velocities) override;
    Status QV_GetPositionWhole(Vector3& position) override;
    Status QV_GetLinearVelocityWhole(Vector3& velocity) override;

    // Bodies
    Status QV_GetVertex(unsigned material, unsigned vertex, Vector3& position) override;
    Status QV_GetVertexGlobal(unsigned vertex, Vector3& position) override;
    Status QV_GetVertices(unsigned material, std::span<Vector3> positions) override;
    Status QV_SetVertices(unsigned material, std::span<const Vector3> positions) override;
    Status QV_MoveVertex(unsigned material, unsigned vertex, const Vector3& displacement) override;
    Status QV_GetVelocity(unsigned material, unsigned vertex, Vector3& velocity) override;
    Status QV_SetVelocity(unsigned material, unsigned vertex, const Vector3& velocity) override;
    Status QV_GetFacesReferenced(unsigned material, std::span<Triangle> faces) override;
    Status QV_GetFaceGlobal(unsigned face, Triangle& vertices) override;
    Status QV_GetVertexLayerGlobal(unsigned vertex, unsigned& layer) override;
    Status QV_GetVertexLayerGlobal(unsigned material, unsigned vertex, unsigned& layer) override;
    Status GetFaceLayerGlobal(unsigned face, unsigned& layer) override;
    Status QV_GetPosition(unsigned material, Vector3& position) override;
    Status QV_GetLinearVelocity(unsigned material, Vector3& velocity) override;
    Status QV_GetAngularVelocity(unsigned material, Vector3& velocity) override;
    Status QV_GetAngularMomentum(unsigned material, Vector3& momentum) override;
    Status QV_GetInertialMomentum(unsigned material, float& momentum) override;
    Status QV_GetMovementQuotient(unsigned material, float limit, const Vector3& direction,
                                  float directedLimit, unsigned mode, float& quotient,
                                  float& directedQuotient) override;
    Status QV_GripVertexCatch(unsigned vertex, const GripOptions& options) override;
    Status QV_GripVertexMove(const Vector3& position) override;
    Status QV_GripVertexRelease() override;

    // Dumps
    Status QV_DumpMaterials(unsigned material, unsigned count, std::span<char> chunk) override;
    Status QV_Dump(std::span<char> dump) override;
    Status QV_DumpGPU(std::span<char> dump) override;

    // Queries
    unsigned GetNextMessage(std::string& message) override;

    unsigned GetStepsNum() const override { return stepsNum_; }

    unsigned GetMaterialsNum() const override { return static_cast<unsigned>(bodies_.size()); }

    unsigned GetVerticesNum() const override { return numbering_.GetTotal(&Counts::vertices); }

    unsigned GetFacesNum() const override { return numbering_.GetTotal(&Counts::faces); }

    unsigned GetLayersNum() const override { return numbering_.GetTotal(&Counts::layers); }

    unsigned GetConnectionsNum() const override { return numbering_.GetTotal(&Counts::connections); }

    unsigned GetButtonsNum() const override { return numbering_.GetTotal(&Counts::buttons); }

    unsigned GetPleatsNum() const override { return numbering_.GetTotal(&Counts::pleats); }

    // Tells where the material's vertices lie in a total array, unlike QV_GetVertices, which fills
    // in their positions.
    Run GetVertices(unsigned material) const override
    {
        return numbering_.GetRun(material, &Counts::vertices);
    }

    Run GetFaces(unsigned material) const override { return numbering_.GetRun(material, &Counts::faces); }

    Run GetLayers(unsigned material) const override { return numbering_.GetRun(material, &Counts::layers); }

    Run GetButtons(unsigned material) const override { return numbering_.GetRun(material, &Counts::buttons); }

    Run GetPleats(unsigned material) const override { return numbering_.GetRun(material, &Counts::pleats); }

    void GetVerticesSnaps(std::span<SnapRecord> snaps, std::span<float> heights) const override;
    void GetButtonsStates(std::span<unsigned char> states) const override;
    unsigned FindFace(unsigned mode, const Vector3& origin, const Vector3& direction) const override;
    unsigned FindVertex(unsigned face, const Vector3& origin, const Vector3& direction) const override;
    std::size_t GetMaterialsDumpSize(unsigned material, unsigned count) const override;

    // Builds the whole description just to measure it, so it costs as much as a dump's text, and
    // the size holds only until the state changes.
    std::size_t GetDumpSize() const override { return Describe().size(); }

    // This 0 and the empty spans below tell callers that there is no device memory to dump or to
    // map.
    std::size_t GetGpuDumpSize() const override { return 0; }

    std::span<const Vector3> GetMappedVertices() const override { return {}; }

    std::span<Matrix34> GetMappedBones(unsigned) override { return {}; }

private:
    static constexpr Status kSuccess = 0;
    static constexpr Status kFailure = 1;

    /// What the solver doesn't know of a body's connections, which are numbered through all bodies.
    struct Bonds
    {
        /// Those that were set last, and those that the solver works with.
        std::vector<Connection> all;
        // Kept apart from those set last, as these take effect only with an update. TakeStiffness
        // finds changes by comparing two lists index by index, so both need the same order and
        // length.
        std::vector<Connection> applied;
        // As in Connections::sides, with -1 for a side that has no connection. TakeLengths uses
        // them as positions in the list of this one body.
        std::vector<int> sides;
    };

    // Turns whatever the function throws into kFailure and a message, which is how operations with
    // a status keep from throwing. It undoes nothing: for a failure to change nothing, the
    // function has to make all its checks before its first change.
    template <typename Function>
    Status Try(const Function& function)
    {
        try
        {
            function();
            return kSuccess;
        }
        catch (...)
        {
            // Has to stay in the handler, as the summary is of the exception being handled.
            AddMessage(rt::diag::SummarizeException());
            return kFailure;
        }
    }

    void AddMessage(std::string message);
    Status FailWithoutDevice();
    Status ChangeParameters(const std::function<void(solver::Parameters&)>& change);

    // The reference points into bodies_, so it is lost when that vector grows or is cleared.
    RestoredBody& At(unsigned material)
    {
        rt::bits::CheckIndex(material, bodies_.size());
        return bodies_[material];
    }

    /// Calls visit(body, own, material) with each body's part of a total array.
    template <typename T, typename Visit>
    void ForEachPart(std::span<T> total, Numbering::Kind kind, const Visit& visit)
    {
        // The length is checked before the first visit, so an array of a wrong length changes no
        // body. For bodies with 100 and 50 vertices it must be 150, and the second body gets
        // elements 100 to 149. Bodies that have none of this kind are visited, too.
        CheckSize(total.size(), numbering_.GetTotal(kind));
        for (unsigned material = 0; material < bodies_.size(); ++material)
            visit(bodies_[material], numbering_.Cut(total, material, kind), material);
    }

    template <typename T>
    Status GetTotal(std::span<T> total, Array<T> SavedBody::*array);
    // The member pointer picks the array of SavedBody, and its element type must be that of the
    // span without const.
    template <typename T>
    Status SetTotal(std::span<const T> total, Array<T> SavedBody::*array);

    // Pairs a total array with the property that it is for. T is float where values are read out
    // into the array, and const float where they are taken from it. The span is only a view, so
    // the caller's array has to last for the call.
    template <typename T>
    struct Property
    {
        std::span<T> total;
        float MaterialProperties::*member;
    };

    Status GetProperties(std::initializer_list<Property<float>> properties);
    Status SetProperties(std::initializer_list<Property<const float>> properties);
    Status ForEachCloth(const std::function<void(RestoredBody&, unsigned)>& visit);

    /// Lets the solver know what has changed since the last step.
    void UpdateCloths();
    void ArrangeLayers();
    /// Of all cloth.
    Vector3 GetMean(std::span<const Vector3> (RestoredBody::*get)() const) const;

    // The connections are passed in because their number doesn't follow from that of the
    // triangles. Two triangles that share an edge have five edges and one bond, thus six.
    static Counts CountParts(const SavedBody& body, const Connections& connections);

    // The material goes along with the hit, since a number within one body becomes one of the
    // whole only by adding the start of that body's run.
    struct Hit
    {
        unsigned material;
        solver::RayHit hit;
    };

    // Empty when the ray meets nothing.
    std::optional<Hit> CastRay(const Vector3& origin, const Vector3& direction) const;
    std::string Describe() const;

    // The oldest is at the front; they stay until GetNextMessage takes them.
    std::deque<std::string> messages_;
    // Declared before bodies_ and so destroyed after them, as members go in reverse order.
    std::unique_ptr<solver::Solver> solver_ = solver::CreateSolver();
    std::size_t capacity_ = 0;
    // A body's position is its material number. numbering_ has to count the same bodies in the
    // same order, or ForEachPart would cut wrong parts.
    std::vector<RestoredBody> bodies_;
    // One for each body. FindConnections numbers vertices from 0 within the body, while
    // TakeStiffness expects the body's first vertex to be added: with first vertex 100, edge 3 to
    // 4 is 103 to 104.
    std::vector<Bonds> bonds_;
    Numbering numbering_;
    // Has to be reset when the number of layers changes, which also forgets the arrangement. A
    // body and two cloths have 1 + 2 + 2 = 5 layers, and so 25 relations.
    Layers layers_;
    // Keeps the mesh of its first run, so without a Reset after a change of cloth or edge lengths
    // it would blur over the old one.
    ClothBlur blur_;
    unsigned stepsNum_ = 0;

    solver::Parameters parameters_;
    // In seconds, so 100 steps make one second.
    float timeStep_ = 0.01f;
    int freeIterations_ = 0;
    int frictionIterations_ = 0;
    // Starts as the solver's own default limit. It reads parameters_, which must therefore stay
    // declared above it.
    float buttonVelocityLimit_ = parameters_.velocityLimit;
    float lift_ = 0;
    bool isProfiled_ = true;

    unsigned bonesNum_ = 0;
    std::vector<Matrix34> bones_;
    bool isSkinned_ = false;
    // Not owned, and null while no vertex is held. It must not outlast the cloth that it points
    // to, so whatever removes that cloth has to clear it.
    solver::Cloth* gripped_ = nullptr;
};

} // namespace orvan::physics::rir
