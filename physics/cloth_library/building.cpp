/*
 * Fills the library with bodies and answers questions about hardware as a machine without devices.
 * A caller clears a MaterialsInfo, adds each chunk to it by an estimate, initializes with the sum,
 * restores the chunks and then verifies that none is missing. Initializing comes before restoring,
 * since it makes the solver that bodies are built on and sets how many may follow.
 */
#include "physics/cloth_library/library.hpp"

namespace orvan::physics::rir
{

Status Library::QV_SetSimulationHardware(unsigned type)
{
    return Try([&] { Check(type == 0, "hardware is not supported"); });
}

Status Library::CUDA_GetDeviceCount(int& count)
{
    count = 0;
    return kSuccess;
}

Status Library::CUDA_GetDeviceCompatible(bool&, int)
{
    return FailWithoutDevice();
}

Status Library::CUDA_GetDeviceProperties(DeviceProperties&, int)
{
    return FailWithoutDevice();
}

Status Library::CUDA_SetDevice(int)
{
    return FailWithoutDevice();
}

Status Library::CUDA_SetDeviceFlags(unsigned)
{
    return FailWithoutDevice();
}

// On any hardware, steps are done when they return.

Status Library::CUDA_SetSynchronization(bool)
{
    return kSuccess;
}

Status Library::CUDA_StreamSynchronize()
{
    return kSuccess;
}

Status Library::QV_ClearMaterialsInfo(MaterialsInfo& info)
{
    info = {};
    return kSuccess;
}

// Adds to what the info already holds, so it must be cleared before the first chunk. Chunks with
// 100 and 50 vertices give 2 materials and 150 particles. A chunk that fails to load adds nothing.
Status Library::QV_EstimateDumpMemoryI(std::span<const char> chunk, MaterialsInfo& info)
{
    return Try(
        [&]
        {
            const SavedBody body = LoadBody(chunk);
            const Counts counts = CountParts(body, FindConnections(body));
            ++info.materialsNum;
            info.particlesNum += counts.vertices;
            info.facesNum += counts.faces;
            info.springConnectionsNum += counts.connections;
            info.pleatsNum += counts.pleats;
            info.buttonsNum += counts.buttons;
            info.layersNum += counts.layers;
        });
}

Status Library::QV_Initialize(const MaterialsInfo& info)
{
    return Try(
        [&]
        {
            // The new solver is made and set up before anything is dropped, so a failure here
            // keeps the old bodies.
            auto solver = solver::CreateSolver();
            solver->SetParameters(parameters_);
            // The bodies were built on the old solver, so they go before it is replaced.
            bodies_.clear();
            bonds_.clear();
            numbering_ = {};
            layers_.Reset(0);
            // It pointed to the cloth of a body that is now gone.
            gripped_ = nullptr;
            solver_ = std::move(solver);
            capacity_ = info.materialsNum;
            stepsNum_ = 0;
        });
}

Status Library::QV_RestoreMaterials(std::span<const char> chunk)
{
    return Try(
        [&]
        {
            Check(bodies_.size() < capacity_, "there is no room for another material");
            SavedBody body = LoadBody(chunk);
            Connections connections = FindConnections(body);
            const Counts counts = CountParts(body, connections);
            // This must be read before the new body is counted. With 100 vertices already there, a
            // connection between 3 and 7 becomes one between 103 and 107.
            const unsigned first = GetVerticesNum();
            for (Connection& connection : connections.all)
            {
                connection.vertexA += first;
                connection.vertexB += first;
            }
            // The body is moved from here, so its connections and parts are found beforehand. The
            // same place in bodies_ and bonds_ belongs to one material, so both must grow
            // together.
            bodies_.emplace_back(*solver_, std::move(body));
            bonds_.push_back({connections.all, connections.all, std::move(connections.sides)});
            numbering_.Add(counts);
            layers_.Reset(GetLayersNum());
            blur_.Reset();
        });
}

// Estimates and restored bodies are both counted here, so they agree.
Counts Library::CountParts(const SavedBody& body, const Connections& connections)
{
    const auto count = [](const auto& parts) { return static_cast<unsigned>(parts.size()); };
    return {.vertices = count(body.positions),
            .faces = count(body.triangles),
            .layers = body.IsCloth() ? Layers::kOfCloth : 1,
            .buttons = count(body.fasteners),
            .pleats = count(body.pleats),
            .connections = count(connections.all)};
}

Status Library::QV_SetNumBones(unsigned count)
{
    bonesNum_ = count;
    return kSuccess;
}

Status Library::QV_Verify()
{
    // Restoring never exceeds the capacity, so a difference means too few.
    return Try([&] { Check(bodies_.size() == capacity_, "materials are missing"); });
}

Status Library::QV_Prepare(unsigned)
{
    return Try([&] { UpdateCloths(); });
}

} // namespace orvan::physics::rir
