/*
 * Implements the cloth simulator interface without simulating anything. Each call that returns a
 * Status ends in the private Record, which appends the name and the inputs to a log and then
 * answers 0, or the status that the test has set for that name. The public fields carry data both
 * ways: a test fills some of them before the calls, and setters leave others to be read
 * afterwards. Data is stored or copied before Record runs, so a call that is set to fail still has
 * its effect. Queries that return a plain value are not logged.
 */
#pragma once

#include "physics/cloth_library/interface.hpp"
#include "runtime/bits/container/string/coerce.hpp"

#include <algorithm>
#include <map>
#include <vector>

namespace orvan::physics::rir
{

/// A simulator that only writes down what is called, and answers what a test tells it to.
class Recorder : public ClothSimLibInterface
{
public:
    /// Each with its arguments; of arrays, their sizes.
    std::vector<std::string> calls;
    /// Of calls that are to fail, by their names.
    std::map<std::string, Status> failures;
    /// The next one is the last.
    std::vector<std::string> messages;

    // A position in this list is the device number that the CUDA calls take. They index without a
    // check, so a test must add a device before the code under test asks about it.
    std::vector<DeviceProperties> devices;
    // One run per material, as first vertex and count: {{0, 4}, {4, 3}} makes two materials and 7
    // vertices. The runs must ascend and there must be at least one, because GetVerticesNum takes
    // the end of the last run as the total.
    std::vector<Run> vertices = {{0, 4}};
    // Not derived from the materials, so a test with several layers has to raise it itself.
    unsigned layersNum = 1;
    // Grows by one with each QV_Simulate. A test may also set it, to begin at a later step.
    unsigned stepsNum = 0;
    // What QV_GetWind reports. QV_SetWind only logs its arguments and leaves this as it was.
    Vector3 wind = {};
    // One record for all materials: what is set for material 1 is also what a later read of
    // material 0 gets.
    MaterialProperties record;
    // Likewise one state for all pairs of layers: after a set for 0 and 1, a read for 2 and 3
    // yields the same.
    CollisionState collision = {};
    // Replaced by QV_SetConnectionsTotal and read back by QV_GetConnectionsTotal. Its size is the
    // number of connections reported.
    std::vector<Connection> connections;
    // Handed out as a view of this vector's own storage, so growing or reassigning it while the
    // code under test holds the span leaves that span dangling.
    std::vector<Vector3> mappedVertices;
    // Must be given its size by the test, since GetMappedBones ignores the count it is asked for.
    // The code under test writes through the span, so what it wrote can be read here.
    std::vector<Matrix34> mappedBones;
    // Values of the last QV_SetSnappingsTotal, because the log has only the sizes of arrays. The
    // next call overwrites them.
    std::vector<float> sentDistances;
    // Values of the last QV_SetVelocities, whichever material it was for; the material itself is
    // only in the log.
    std::vector<Vector3> sentVelocities;

    // The exchange leaves an empty log behind, so each take yields just the calls made since the
    // one before. The failures stay set.
    std::vector<std::string> TakeCalls() { return std::exchange(calls, {}); }

    Status QV_SetSimulationHardware(unsigned type) override
    {
        return Record("QV_SetSimulationHardware", type);
    }

    Status CUDA_GetDeviceCount(int& count) override
    {
        // Written before the status is looked up, so the count arrives even if the call is set to
        // fail.
        count = static_cast<int>(devices.size());
        return Record("CUDA_GetDeviceCount");
    }

    // A negative pciDomain is how a test marks a device as incompatible; 0 and above are
    // compatible.
    Status CUDA_GetDeviceCompatible(bool& isCompatible, int device) override
    {
        isCompatible = devices[device].pciDomain >= 0;
        return Record("CUDA_GetDeviceCompatible", device);
    }

    Status CUDA_GetDeviceProperties(DeviceProperties& properties, int device) override
    {
        properties = devices[device];
        return Record("CUDA_GetDeviceProperties", device);
    }

    Status CUDA_SetDevice(int device) override { return Record("CUDA_SetDevice", device); }

    Status CUDA_SetDeviceFlags(unsigned flags) override { return Record("CUDA_SetDeviceFlags", flags); }

    Status CUDA_SetSynchronization(bool isOn) override { return Record("CUDA_SetSynchronization", isOn); }

    Status CUDA_StreamSynchronize() override { return Record("CUDA_StreamSynchronize"); }

    // The structure is neither written nor logged, here and in the estimate below.
    Status QV_ClearMaterialsInfo(MaterialsInfo&) override { return Record("QV_ClearMaterialsInfo"); }

    Status QV_EstimateDumpMemoryI(std::span<const char> chunk, MaterialsInfo&) override
    {
        return Record("QV_EstimateDumpMemoryI", chunk);
    }

    Status QV_Initialize(const MaterialsInfo& info) override { return Record("QV_Initialize", info); }

    Status QV_RestoreMaterials(std::span<const char> chunk) override
    {
        return Record("QV_RestoreMaterials", chunk);
    }

    Status QV_SetNumBones(unsigned count) override { return Record("QV_SetNumBones", count); }

    Status QV_Verify() override { return Record("QV_Verify"); }

    Status QV_Prepare(unsigned options) override { return Record("QV_Prepare", options); }

    Status QV_SetTimeStep(float seconds) override { return Record("QV_SetTimeStep", seconds); }

    Status QV_SetGlobalSolverFreeIterations(int count) override
    {
        return Record("QV_SetGlobalSolverFreeIterations", count);
    }

    Status QV_SetGlobalSolverConstrainedIterations(int count) override
    {
        return Record("QV_SetGlobalSolverConstrainedIterations", count);
    }

    Status QV_SetGlobalSolverConstrainedFrictionIterations(int count) override
    {
        return Record("QV_SetGlobalSolverConstrainedFrictionIterations", count);
    }

    Status QV_SetVelocityLimit(float limit) override { return Record("QV_SetVelocityLimit", limit); }

    Status QV_SetButtonVelocityLimit(float limit) override
    {
        return Record("QV_SetButtonVelocityLimit", limit);
    }

    Status QV_SetGravityVector(const Vector3& gravity) override
    {
        // A vector is logged as one word with a slash before each component, which keeps it apart
        // from the numbers that may follow it, as drag and lift do in QV_SetWind.
        return Record("QV_SetGravityVector", gravity);
    }

    Status QV_SetWind(const Vector3& velocity, float drag, float lift) override
    {
        return Record("QV_SetWind", velocity, drag, lift);
    }

    // The last output is not written, so the caller finds its own earlier value there. The drag is
    // 1 whatever the test has set.
    Status QV_GetWind(Vector3& velocity, float& drag, float&) override
    {
        velocity = wind;
        drag = 1;
        return Record("QV_GetWind");
    }

    Status QV_SetSimpleFloor(const Vector3& point, const Vector3& normal) override
    {
        return Record("QV_SetSimpleFloor", point, normal);
    }

    Status QV_EnableProfiling(bool isOn) override { return Record("QV_EnableProfiling", isOn); }

    Status QV_EnableSelfCollisionDetection(bool isOn) override
    {
        return Record("QV_EnableSelfCollisionDetection", isOn);
    }

    // Resets the caller's structure only; the stored record keeps what was last set.
    Status QV_ClearMaterialProperties(MaterialProperties& properties) override
    {
        properties = {};
        return Record("QV_ClearMaterialProperties");
    }

    Status QV_GetMaterialProperties(unsigned material, MaterialProperties& properties) override
    {
        properties = record;
        return Record("QV_GetMaterialProperties", material);
    }

    Status QV_SetMaterialProperties(unsigned material, const MaterialProperties& properties) override
    {
        // Kept whole because the log doesn't list the fields. A test that cares about one of them
        // reads it from here.
        record = properties;
        return Record("QV_SetMaterialProperties", material, properties);
    }

    Status QV_EnableSimulation(unsigned material, bool isOn) override
    {
        return Record("QV_EnableSimulation", material, isOn);
    }

    Status QV_EnableCollision(unsigned material, bool isOn) override
    {
        return Record("QV_EnableCollision", material, isOn);
    }

    Status QV_EnableSelfCollision(unsigned material, bool isOn) override
    {
        return Record("QV_EnableSelfCollision", material, isOn);
    }

    Status QV_GetCollisionGlobal(unsigned layer, unsigned other, CollisionState& state) override
    {
        state = collision;
        return Record("QV_GetCollisionGlobal", layer, other);
    }

    // Only the mode of the state reaches the log, while the whole of it is stored for the next
    // read.
    Status QV_SetCollisionGlobal(unsigned layer, unsigned other, const CollisionState& state) override
    {
        collision = state;
        return Record("QV_SetCollisionGlobal", layer, other, state);
    }

    Status QV_EnableCollisionFromCollisionState() override
    {
        return Record("QV_EnableCollisionFromCollisionState");
    }

    Status QV_FreezeMaterial(unsigned material) override { return Record("QV_FreezeMaterial", material); }

    // The spans are logged but not filled, as in the other getters of whole arrays except
    // QV_GetConnectionsTotal, so the caller reads back what its buffers held. With four vertices
    // the entry is "QV_GetBracesTotal #4 #4".
    Status QV_GetBracesTotal(std::span<unsigned> distances, std::span<float> coefficients) override
    {
        return Record("QV_GetBracesTotal", distances, coefficients);
    }

    Status QV_SetBracesTotal(std::span<const unsigned> distances,
                             std::span<const float> coefficients) override
    {
        return Record("QV_SetBracesTotal", distances, coefficients);
    }

    Status QV_GetDampingsTotal(std::span<float> dampings) override
    {
        return Record("QV_GetDampingsTotal", dampings);
    }

    Status QV_SetDampingsTotal(std::span<const float> dampings) override
    {
        return Record("QV_SetDampingsTotal", dampings);
    }

    Status QV_GetThicknessesTotal(std::span<float> thicknesses) override
    {
        return Record("QV_GetThicknessesTotal", thicknesses);
    }

    Status QV_SetThicknessesTotal(std::span<const float> thicknesses) override
    {
        return Record("QV_SetThicknessesTotal", thicknesses);
    }

    Status QV_GetSpaceFrictionsTotal(std::span<float> frictions) override
    {
        return Record("QV_GetSpaceFrictionsTotal", frictions);
    }

    Status QV_SetSpaceFrictionsTotal(std::span<const float> frictions) override
    {
        return Record("QV_SetSpaceFrictionsTotal", frictions);
    }

    Status QV_GetVerticesFrictionsTotal(std::span<float> dynamic, std::span<float> statics,
                                        std::span<float> dynamicAmplify,
                                        std::span<float> staticAmplify) override
    {
        return Record("QV_GetVerticesFrictionsTotal", dynamic, statics, dynamicAmplify, staticAmplify);
    }

    // The four arrays are logged in the order of the parameters but by size alone, so two equally
    // long ones that trade places leave the same entry.
    Status QV_SetVerticesFrictionsTotal(std::span<const float> dynamic, std::span<const float> statics,
                                        std::span<const float> dynamicAmplify,
                                        std::span<const float> staticAmplify) override
    {
        return Record("QV_SetVerticesFrictionsTotal", dynamic, statics, dynamicAmplify, staticAmplify);
    }

    Status QV_GetSnappingsTotal(std::span<float> distances, std::span<float> coefficients) override
    {
        return Record("QV_GetSnappingsTotal", distances, coefficients);
    }

    Status QV_SetSnappingsTotal(std::span<const float> distances,
                                std::span<const float> coefficients) override
    {
        sentDistances.assign(distances.begin(), distances.end());
        return Record("QV_SetSnappingsTotal", distances, coefficients);
    }

    Status QV_SetVerticesSnapTotal(std::span<const SnapRecord> snaps, std::span<const float> heights) override
    {
        return Record("QV_SetVerticesSnapTotal", snaps, heights);
    }

    // The pointer to a member is not logged, here and in the setter below: the entry tells how
    // many values were passed, but not of which property.
    Status GetPropertyTotal(float MaterialProperties::*, std::span<float> values) override
    {
        return Record("GetPropertyTotal", values);
    }

    Status SetPropertyTotal(float MaterialProperties::*, std::span<const float> values) override
    {
        return Record("SetPropertyTotal", values);
    }

    // The span must have room for all stored connections, since the copy writes each of them
    // without a check: three stored ones need a span of at least three. The parameter hides the
    // field of the same name, hence the this.
    Status QV_GetConnectionsTotal(std::span<Connection> connections) override
    {
        std::ranges::copy(this->connections, connections.begin());
        return Record("QV_GetConnectionsTotal", connections);
    }

    // Replaces what was there, so an empty span brings GetConnectionsNum back to 0.
    Status QV_SetConnectionsTotal(std::span<const Connection> connections) override
    {
        this->connections.assign(connections.begin(), connections.end());
        return Record("QV_SetConnectionsTotal", connections);
    }

    Status QV_UpdateConnectionsStiffness() override { return Record("QV_UpdateConnectionsStiffness"); }

    Status QV_UpdateConnectionsLengths() override { return Record("QV_UpdateConnectionsLengths"); }

    Status QV_UpdateConnectionsBraces() override { return Record("QV_UpdateConnectionsBraces"); }

    Status QV_UpdateConnectionsPleats() override { return Record("QV_UpdateConnectionsPleats"); }

    Status QV_SetButtonsStatesTotal(std::span<const unsigned char> states) override
    {
        return Record("QV_SetButtonsStatesTotal", states);
    }

    Status QV_GetPleatsAnglesTotal(std::span<float> angles) override
    {
        return Record("QV_GetPleatsAnglesTotal", angles);
    }

    Status QV_SetPleatsAnglesTotal(std::span<const float> angles) override
    {
        return Record("QV_SetPleatsAnglesTotal", angles);
    }

    Status QV_SetBonesIndicesTotal(std::span<const numeric::sda::Vector<4, unsigned>> indices) override
    {
        return Record("QV_SetBonesIndicesTotal", indices);
    }

    Status QV_SetBonesWeightsTotal(std::span<const Vector4> weights) override
    {
        return Record("QV_SetBonesWeightsTotal", weights);
    }

    Status QV_SetBonesSourceVerticesTotal(std::span<const Vector3> positions) override
    {
        return Record("QV_SetBonesSourceVerticesTotal", positions);
    }

    Status QV_SetBonesTotal(std::span<const Matrix34> bones) override
    {
        return Record("QV_SetBonesTotal", bones);
    }

    Status QV_EnableSkinning(bool isOn) override { return Record("QV_EnableSkinning", isOn); }

    Status QV_EnableSnapping(bool isOn) override { return Record("QV_EnableSnapping", isOn); }

    Status QV_Simulate() override
    {
        // Counted before the status is looked up, so a step that is set to fail still shows in
        // GetStepsNum.
        ++stepsNum;
        return Record("QV_Simulate");
    }

    // The counters keep whatever the caller had put in them.
    Status QV_GetPerfomanceCounters(unsigned&, unsigned&, unsigned&, unsigned&) override
    {
        return Record("QV_GetPerfomanceCounters");
    }

    Status QV_GetVerticesTotal(std::span<Vector3> positions) override
    {
        return Record("QV_GetVerticesTotal", positions);
    }

    Status QV_GetVelocitiesTotal(std::span<Vector3> velocities) override
    {
        return Record("QV_GetVelocitiesTotal", velocities);
    }

    Status QV_GetVelocitiesOverLimitTotal(std::span<Vector3> velocities) override
    {
        return Record("QV_GetVelocitiesOverLimitTotal", velocities);
    }

    Status QV_GetVerticesTensionAvg(std::span<float> tensions) override
    {
        return Record("QV_GetVerticesTensionAvg", tensions);
    }

    Status QV_GetVerticesPressuresAvg(std::span<float> pressures) override
    {
        return Record("QV_GetVerticesPressuresAvg", pressures);
    }

    // Blurs nothing: the values stay as passed, and only their number, the distance and the
    // iterations are logged.
    Status QV_BlurVerticesMap(std::span<float> values, float distance, unsigned iterations) override
    {
        return Record("QV_BlurVerticesMap", values, distance, iterations);
    }

    Status QV_SetVelocities(unsigned material, std::span<const Vector3> velocities) override
    {
        // Copied, because the span's storage belongs to the caller and may be gone by the time the
        // test looks.
        sentVelocities.assign(velocities.begin(), velocities.end());
        return Record("QV_SetVelocities", material, velocities);
    }

    Status QV_GetPositionWhole(Vector3&) override { return Record("QV_GetPositionWhole"); }

    Status QV_GetLinearVelocityWhole(Vector3&) override { return Record("QV_GetLinearVelocityWhole"); }

    // The numbers are logged without being checked against the runs, so one that is out of range
    // goes through, and the position is left unwritten.
    Status QV_GetVertex(unsigned material, unsigned vertex, Vector3&) override
    {
        return Record("QV_GetVertex", material, vertex);
    }

    Status QV_GetVertexGlobal(unsigned vertex, Vector3&) override
    {
        return Record("QV_GetVertexGlobal", vertex);
    }

    Status QV_GetVertices(unsigned material, std::span<Vector3> positions) override
    {
        return Record("QV_GetVertices", material, positions);
    }

    Status QV_SetVertices(unsigned material, std::span<const Vector3> positions) override
    {
        return Record("QV_SetVertices", material, positions);
    }

    Status QV_MoveVertex(unsigned material, unsigned vertex, const Vector3& displacement) override
    {
        return Record("QV_MoveVertex", material, vertex, displacement);
    }

    Status QV_GetVelocity(unsigned material, unsigned vertex, Vector3&) override
    {
        return Record("QV_GetVelocity", material, vertex);
    }

    Status QV_SetVelocity(unsigned material, unsigned vertex, const Vector3& velocity) override
    {
        return Record("QV_SetVelocity", material, vertex, velocity);
    }

    Status QV_GetFacesReferenced(unsigned material, std::span<Triangle> faces) override
    {
        return Record("QV_GetFacesReferenced", material, faces);
    }

    Status QV_GetFaceGlobal(unsigned face, Triangle&) override { return Record("QV_GetFaceGlobal", face); }

    // The overload below is logged under the same name, so one entry in the failures makes both
    // fail. The number of arguments tells them apart in the log: "QV_GetVertexLayerGlobal 3" here,
    // "QV_GetVertexLayerGlobal 0 3" there.
    Status QV_GetVertexLayerGlobal(unsigned vertex, unsigned&) override
    {
        return Record("QV_GetVertexLayerGlobal", vertex);
    }

    Status QV_GetVertexLayerGlobal(unsigned material, unsigned vertex, unsigned&) override
    {
        return Record("QV_GetVertexLayerGlobal", material, vertex);
    }

    Status GetFaceLayerGlobal(unsigned face, unsigned&) override
    {
        return Record("GetFaceLayerGlobal", face);
    }

    Status QV_GetPosition(unsigned material, Vector3&) override { return Record("QV_GetPosition", material); }

    Status QV_GetLinearVelocity(unsigned material, Vector3&) override
    {
        return Record("QV_GetLinearVelocity", material);
    }

    Status QV_GetAngularVelocity(unsigned material, Vector3&) override
    {
        return Record("QV_GetAngularVelocity", material);
    }

    Status QV_GetAngularMomentum(unsigned material, Vector3&) override
    {
        return Record("QV_GetAngularMomentum", material);
    }

    Status QV_GetInertialMomentum(unsigned material, float&) override
    {
        return Record("QV_GetInertialMomentum", material);
    }

    // The five inputs are logged in order; the two outputs are neither written nor logged.
    Status QV_GetMovementQuotient(unsigned material, float limit, const Vector3& direction,
                                  float directedLimit, unsigned mode, float&, float&) override
    {
        return Record("QV_GetMovementQuotient", material, limit, direction, directedLimit, mode);
    }

    Status QV_GripVertexCatch(unsigned vertex, const GripOptions& options) override
    {
        return Record("QV_GripVertexCatch", vertex, options);
    }

    Status QV_GripVertexMove(const Vector3& position) override
    {
        return Record("QV_GripVertexMove", position);
    }

    Status QV_GripVertexRelease() override { return Record("QV_GripVertexRelease"); }

    // The chunk isn't filled. As GetMaterialsDumpSize answers 0, a caller that sizes its chunk by
    // it is logged with "#0".
    Status QV_DumpMaterials(unsigned material, unsigned count, std::span<char> chunk) override
    {
        return Record("QV_DumpMaterials", material, count, chunk);
    }

    Status QV_Dump(std::span<char> dump) override { return Record("QV_Dump", dump); }

    Status QV_DumpGPU(std::span<char> dump) override { return Record("QV_DumpGPU", dump); }

    // Answers how many messages are left after this one. From {"b", "a"} it gives "a" with 1, then
    // "b" with 0, then an empty text with 0. So 0 alone doesn't mean that there was no message;
    // the text has to be looked at as well.
    unsigned GetNextMessage(std::string& message) override
    {
        message.clear();
        if (messages.empty())
            return 0;
        // Moved out before pop_back destroys the element.
        message = std::move(messages.back());
        messages.pop_back();
        return static_cast<unsigned>(messages.size());
    }

    unsigned GetStepsNum() const override { return stepsNum; }

    unsigned GetMaterialsNum() const override { return static_cast<unsigned>(vertices.size()); }

    unsigned GetVerticesNum() const override { return vertices.back().first + vertices.back().count; }

    unsigned GetFacesNum() const override { return 10; }

    unsigned GetLayersNum() const override { return layersNum; }

    unsigned GetConnectionsNum() const override { return static_cast<unsigned>(connections.size()); }

    unsigned GetButtonsNum() const override { return 3; }

    unsigned GetPleatsNum() const override { return 0; }

    // A material past the last run gets a default Run instead of an access out of range.
    Run GetVertices(unsigned material) const override
    {
        return material < vertices.size() ? vertices[material] : Run();
    }

    // The first material owns all the faces, so that its run agrees with GetFacesNum; the others
    // get a run of length 0.
    Run GetFaces(unsigned material) const override { return {0, material == 0 ? GetFacesNum() : 0}; }

    // Material 2 lies in layer 2 even while layersNum is 1, so a test with several materials
    // should keep the two in step.
    Run GetLayers(unsigned material) const override { return {material, 1}; }

    // The same run of all 3 buttons for whichever material is asked, so with two materials their
    // runs coincide.
    Run GetButtons(unsigned) const override { return {0, 3}; }

    Run GetPleats(unsigned) const override { return {}; }

    // Leaves both spans as they were.
    void GetVerticesSnaps(std::span<SnapRecord>, std::span<float>) const override {}

    void GetButtonsStates(std::span<unsigned char> states) const override { std::ranges::fill(states, 1); }

    // Nothing is ever hit, by this or by FindVertex, so callers are taken down their path for a
    // miss.
    unsigned FindFace(unsigned, const Vector3&, const Vector3&) const override { return kNone; }

    unsigned FindVertex(unsigned, const Vector3&, const Vector3&) const override { return kNone; }

    std::size_t GetMaterialsDumpSize(unsigned, unsigned) const override { return 0; }

    // Differs from the size for the GPU below, so buffers sized by the two can be told apart in
    // the log, as "#5" and "#7".
    std::size_t GetDumpSize() const override { return 5; }

    std::size_t GetGpuDumpSize() const override { return 7; }

    std::span<const Vector3> GetMappedVertices() const override { return mappedVertices; }

    std::span<Matrix34> GetMappedBones(unsigned) override { return mappedBones; }

private:
    // The name is also the key into the failures, so it has to be spelled just as tests spell it
    // there. Arguments are only read here, which is why callers store their data themselves.
    template <typename... Arguments>
    Status Record(const char* name, const Arguments&... arguments)
    {
        // The fold below appends the arguments from left to right, so the words of an entry follow
        // the order in which the method passes them.
        std::string call = name;
        (Describe(call, arguments), ...);
        // Logged before the lookup, so that a failing call is in the log too.
        calls.push_back(std::move(call));
        const auto failure = failures.find(name);
        // Without an entry the answer is 0. An entry holds for each call of that name until the
        // test removes it.
        return failure == failures.end() ? 0 : failure->second;
    }

    // Appends one argument, by the first branch that fits its type: a number or a bool as text, a
    // vector by its components, a collision state by its mode, and whatever has a size as "#4" for
    // four elements.
    template <typename Argument>
    static void Describe(std::string& call, const Argument& argument)
    {
        // Added ahead of the branches, so a structure that fits none of them still leaves a space.
        // An expected entry must then have that space too.
        call += ' ';
        if constexpr (std::is_arithmetic_v<Argument>)
            rt::bits::str::CoerceTo(call, argument);
        else if constexpr (std::is_same_v<Argument, Vector3>)
            for (const float component : {argument.x, argument.y, argument.z})
                rt::bits::str::CoerceTo(call += '/', component);
        else if constexpr (std::is_same_v<Argument, CollisionState>)
            rt::bits::str::CoerceTo(call, argument.mode);
        else if constexpr (requires { argument.size(); })
            rt::bits::str::CoerceTo(call += '#', argument.size());
    }
};

} // namespace orvan::physics::rir
