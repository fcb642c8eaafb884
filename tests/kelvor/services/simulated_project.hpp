#pragma once

#include "Source/Kelvor/services/simulation.hpp"
#include "engine/world/frame.hpp"
#include "engine/world/world.hpp"
#include "runtime/model/execution/proactor.hpp"
#include "samples/physics/server.hpp"
#include "tests/kelvor/system/project.hpp"

#include <gtest/gtest.h>

namespace orvan::testing
{

/// A project with a world, whose simulation runs in this process: it gets its time whenever somebody waits.
class SimulatedProject : public Project
{
public:
    static constexpr std::string_view kSimulation =
        "Runtime: {Execution: {Proactor: }, Communication: {Router: }}\n"
        "Physics: {Engine: {Profile: {Backend: Remote}}}\n"
        "Kelvor: {Simulation: {\n"
        "  Rendezvous: {Start: {Timeout: {Seconds: 60}}, Advance: {Timeout: {Seconds: 60}}},\n"
        "  Phases: {Fitting: {StepsLimit: 30, SimulationParameters: {Gravity: {y: -500}}}}}}\n";

    /// The same, simulated by another engine.
    static std::string Configure(std::string_view backend)
    {
        std::string configuration(kSimulation);
        return configuration.replace(configuration.find("Remote"), 6, backend);
    }

    explicit SimulatedProject(std::string_view configuration = kSimulation) : Project(configuration)
    {
        EXPECT_EQ(Boot(), EKelvorResult::then) << messages;
        tarsk->GetFramework()->RegisterPeer(
            [this](ObjectTree& objects)
            {
                auto server = simulator::CreateServer(objects);
                ServeFrom(Fetch<rt::exec::Proactor>(objects), *server);
                return server;
            });
        service->AddToRoot();
        EKelvorResult result{};
        CallFunction(service, "Setup", result, tarsk.Get(), static_cast<UObject*>(&world));
        EXPECT_EQ(result, EKelvorResult::then) << messages;
    }

    ~SimulatedProject()
    {
        if (service)
            service->RemoveFromRoot();
        if (tarsk)
            CallFunction(tarsk.Get(), "Release");
        if (weakWorld)
            world.DestroyWorld();
    }

    /// Calls a function of the service that needs no more than a place for its result.
    EKelvorResult Call(const FName& function)
    {
        EKelvorResult result{};
        CallFunction(service, function, result);
        return result;
    }

    UWorld& world = UWorld::CreateWorld(EWorldType::Editor);
    const TWeakObjectPtr<UWorld> weakWorld = &world; // a test may destroy it and have it collected
    /// Whether the simulating side gets its time.
    bool isServed = true;
    UKelvorSimulationService* service = NewObject<UKelvorSimulationService>();

private:
    void ServeFrom(rt::exec::Proactor& proactor, rt::Peer& server)
    {
        proactor.Schedule(std::chrono::microseconds(20),
                          [this, &proactor, &server]
                          {
                              ServeFrom(proactor, server);
                              if (isServed)
                                  server.Poll();
                          });
    }
};

} // namespace orvan::testing
