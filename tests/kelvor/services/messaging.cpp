/*
 * Checks that the messaging service delivers a router's messages and runs the proactor's handlers
 * when the engine runs a frame, and not before. The fixture boots a project, roots the service and
 * sets it up with the project. Tests then connect the counting endpoint, send to it and advance
 * frames by hand. Pumping goes on after a handler throws, and ends with the service's release, the
 * framework's release or a missing router.
 */
#include "Source/Kelvor/services/messaging.hpp"

#include "runtime/model/execution/proactor.hpp"
#include "tests/kelvor/system/project.hpp"
#include "tests/support/router.hpp"

#include <gtest/gtest.h>

namespace orvan
{

namespace
{

class Messaging : public ::testing::Test
{
protected:
    explicit Messaging(const char* components = "Communication: {Router: {}}, Execution: {Proactor: {}}")
        : project(std::string("Runtime: {Diagnostics: {Logging: {}}, ") + components + '}')
    {
        EXPECT_EQ(project.Boot(), EKelvorResult::then) << project.messages;
        service->AddToRoot();
        EKelvorResult result{};
        CallFunction(service, "Setup", result, project.tarsk.Get());
        EXPECT_EQ(result, EKelvorResult::then) << project.messages;
    }

    ~Messaging() override { service->RemoveFromRoot(); }

    template <typename Component>
    Component& Get()
    {
        return Fetch<Component>(project.tarsk->GetFramework()->Objects());
    }

    void Send() { Get<rt::comm::Router>().Send(Tree("LocalEndpoint=Test, RemoteEndpoint=Test")); }

    testing::Project project;
    UKelvorMessagingService* const service = NewObject<UKelvorMessagingService>();
    std::function<void()> onMessage;
    int count = 0;
    testing::Receiver endpoint{[this](TagTree)
                               {
                                   // Counted before the callback runs, so a message whose callback
                                   // throws or releases the framework still counts.
                                   ++count;
                                   if (onMessage)
                                       onMessage();
                               }};
};

TEST_F(Messaging, PumpsOncePerFrame)
{
    Get<rt::comm::Router>().Connect("Test", endpoint);
    int handlers = 0;
    RunFrame(0.01); // with nothing to do, which must not end it
    Send();
    Send();
    Get<rt::exec::Proactor>().Schedule(std::chrono::nanoseconds(0), [&] { ++handlers; });
    // Sending merely queues the message: nothing arrives until a frame runs.
    EXPECT_EQ(count, 0);
    RunFrame(0.01);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(handlers, 1);

    // The thrown value is no exception with a text, so the report has a general message. Both
    // messages still arrive, with one report for each.
    onMessage = [] { throw 1; };
    Send();
    Send();
    RunFrame(0.01);
    RunFrame(0.01);
    EXPECT_EQ(count, 4);
    EXPECT_EQ(project.TakeMessages(), "Error message is not available.|Error message is not available.|");

    CallFunction(service, "Release");
    Send();
    RunFrame(0.01);
    EXPECT_EQ(count, 4);
}

TEST_F(Messaging, EndsWithTheFrameworkInsideAMessage)
{
    Get<rt::comm::Router>().Connect("Test", endpoint);
    // Releases the framework while its own router is delivering. The second message is already
    // queued and must be dropped, so the count stays at 1.
    onMessage = [&] { CallFunction(project.tarsk.Get(), "Release"); };
    Send();
    Send();
    RunFrame(0.01);
    RunFrame(0.01);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(project.TakeMessages(), "");
}

class MessagingWithoutRouter : public Messaging
{
protected:
    MessagingWithoutRouter() : Messaging("Execution: {Proactor: {}}") {}
};

// The configuration has a proactor but no router. Two frames give a single report, as the service
// stops pumping after the first failure instead of repeating it each frame.
TEST_F(MessagingWithoutRouter, EndsAfterOneReport)
{
    RunFrame(0.01);
    RunFrame(0.01);
    EXPECT_EQ(project.TakeMessages(),
              "Error occurred: path resolution failed. (Runtime.Communication.Router)|");
}

} // namespace

} // namespace orvan
