#include "Source/Kelvor/services/messaging.hpp"

#include "runtime/model/communication/router.hpp"
#include "runtime/model/execution/proactor.hpp"
#include "tests/kelvor/system/project.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan
{

namespace
{

struct Endpoint : rt::comm::Endpoint
{
    void Deliver(TagTree, rt::comm::Router&, const const_string&) override
    {
        ++count;
        if (onMessage)
            onMessage();
    }

    int count = 0;
    std::function<void()> onMessage;
};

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
    Endpoint endpoint;
};

TEST_F(Messaging, PumpsOncePerFrame)
{
    Get<rt::comm::Router>().Connect("Test", endpoint);
    int handlers = 0;
    RunFrame(0.01); // with nothing to do, which must not end it
    Send();
    Send();
    Get<rt::exec::Proactor>().Schedule(std::chrono::nanoseconds(0), [&] { ++handlers; });
    EXPECT_EQ(endpoint.count, 0);
    RunFrame(0.01);
    EXPECT_EQ(endpoint.count, 2);
    EXPECT_EQ(handlers, 1);

    endpoint.onMessage = [] { throw 1; };
    Send();
    Send();
    RunFrame(0.01);
    RunFrame(0.01);
    EXPECT_EQ(endpoint.count, 4);
    EXPECT_EQ(project.TakeMessages(), "Error message is not available.|Error message is not available.|");

    CallFunction(service, "Release");
    Send();
    RunFrame(0.01);
    EXPECT_EQ(endpoint.count, 4);
}

TEST_F(Messaging, EndsWithTheFrameworkInsideAMessage)
{
    Get<rt::comm::Router>().Connect("Test", endpoint);
    endpoint.onMessage = [&] { CallFunction(project.tarsk.Get(), "Release"); };
    Send();
    Send();
    RunFrame(0.01);
    RunFrame(0.01);
    EXPECT_EQ(endpoint.count, 1);
    EXPECT_EQ(project.TakeMessages(), "");
}

class MessagingWithoutRouter : public Messaging
{
protected:
    MessagingWithoutRouter() : Messaging("Execution: {Proactor: {}}") {}
};

TEST_F(MessagingWithoutRouter, EndsAfterOneReport)
{
    RunFrame(0.01);
    RunFrame(0.01);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: path resolution failed.|");
}

} // namespace

} // namespace orvan
