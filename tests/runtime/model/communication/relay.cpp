#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/communication/queueing_gateway.hpp"
#include "runtime/model/communication/switch.hpp"
#include "runtime/model/data/document.hpp"
#include "tests/support/router.hpp"

#include <gmock/gmock.h>

namespace orvan::rt::comm
{

namespace
{

using ::testing::ElementsAre;
using testing::Receiver;
using testing::RouterFixture;

/// Two gateways in a process where everything else is a plain receiver.
class RelayTest : public ::testing::Test
{
protected:
    std::string Dequeue(QueueingGateway& gateway)
    {
        process_.router->Dispatch();
        return ToText(gateway.Dequeue());
    }

    RouterFixture process_;
    std::unique_ptr<QueueingGateway> gateway_ =
        CreateQueueingGateway(process_.objects, *process_.router, "Gate");
};

} // namespace

TEST_F(RelayTest, WrapsAndUnwrapsTheReceiver)
{
    gateway_->Route(Tree("LocalEndpoint=A, RemoteEndpoint=B{Slot=s}, Content=1"), Tree("Port=7"));
    EXPECT_EQ(Dequeue(*gateway_), "LocalEndpoint=A, RemoteEndpoint=B{Slot=s}, Content=1");
    EXPECT_EQ(Dequeue(*gateway_), "");

    // Each of two relays takes one address off.
    const auto second = CreateQueueingGateway(process_.objects, *process_.router, "Second");
    second->Route(Tree("LocalEndpoint=A, RemoteEndpoint=Gate{Port=7, Relay=B}"), TagTree());
    EXPECT_EQ(Dequeue(*second), "LocalEndpoint=A, RemoteEndpoint=Gate{Port=7, Relay=B}");

    // The routing may name another relay.
    second->Route(Tree("LocalEndpoint=A, RemoteEndpoint=B"), Tree("x=Gate").at(0).tree);
    EXPECT_EQ(Dequeue(*gateway_), "LocalEndpoint=A, RemoteEndpoint=B");

    EXPECT_THROW(gateway_->Route(Tree("LocalEndpoint=A"), TagTree()), bits::ttree::NavigationError);
    EXPECT_THROW(gateway_->Route(Tree("LocalEndpoint=A, RemoteEndpoint=B"), Tree("Relay")),
                 bits::ttree::NavigationError);

    // A message that leads no further is refused, and its sender is behind the other relay.
    process_.Send("LocalEndpoint=Second{Relay=A}, RemoteEndpoint=Gate");
    EXPECT_EQ(Dequeue(*gateway_), "");
    const TagTree refusal = second->Dequeue();
    EXPECT_EQ(Fetch<const_string>(refusal, "RemoteEndpoint"), "A");
    EXPECT_TRUE(HasException(refusal));
}

TEST_F(RelayTest, WrapsTheSenderSoThatRepliesComeBack)
{
    const struct
    {
        const char* sender;
        const char* routing;
        const char* wrapped;
    } cases[] = {
        {"A{Slot=s}", "", "Gate{Relay=A{Slot=s}}"},
        {"A", "Port=7, Relay=old", "Gate{Port=7, Relay=A}"},
        {"A{Slot=s, Forward{Port=8, Host=h}}", "Port=7", "Gate{Port=8, Host=h, Relay=A{Slot=s}}"},
        {"A{Forward=Other}", "", "Other{Relay=A}"},
    };

    Receiver receiver;
    process_.router->Connect("B", receiver);
    for (const auto& [sender, routing, wrapped] : cases)
    {
        gateway_->Forward(Tree(std::string("RemoteEndpoint=B, LocalEndpoint=") + sender), Tree(routing));
        process_.router->Dispatch();
        EXPECT_THAT(receiver.Take(), ElementsAre(std::string("RemoteEndpoint=B, LocalEndpoint=") + wrapped));
    }
    EXPECT_THROW(gateway_->Inject(Tree("LocalEndpoint=A{Forward{x, x}}, RemoteEndpoint=B")),
                 bits::ttree::CombinationError);
    EXPECT_THROW(gateway_->Inject(Tree("RemoteEndpoint=B")), bits::ttree::NavigationError);
}

TEST_F(RelayTest, RepliesToWhatWasInjectedComeBack)
{
    const auto receiver = CreateSwitch(process_.objects, *process_.router, "B");
    receiver->Bind("Run", [&](const TagTree& request) { receiver->Respond(request, Tree("Done")); });
    gateway_->Inject(Tree("LocalEndpoint=A{Slot=Reply}, RemoteEndpoint=B{Slot=Run}"));
    EXPECT_EQ(Dequeue(*gateway_), "LocalEndpoint=B{Slot=Run}, RemoteEndpoint=A{Slot=Reply}, Content{Done}");
    EXPECT_EQ(Dequeue(*gateway_), "");

    // The relay itself replies to what is behind it.
    EXPECT_EQ(gateway_->CreateResponse(Tree("LocalEndpoint=Gate{Port=7, Relay=A}")),
              Tree("LocalEndpoint=Gate, RemoteEndpoint=A"));
    EXPECT_EQ(gateway_->CreateResponse(Tree("LocalEndpoint=A{Slot=s}")),
              Tree("LocalEndpoint=Gate, RemoteEndpoint=A{Slot=s}"));
}

TEST_F(RelayTest, TellsWhatNobodyTook)
{
    for (int count = 0; count < 2; ++count)
        gateway_->Traverse(Tree("LocalEndpoint=A, RemoteEndpoint=B"), TagTree());
    process_.log.Take();
    gateway_.reset();
    EXPECT_THAT(process_.log.Take(),
                ElementsAre("WARN Runtime.Communication.QueueingGateway: Outbound Queue is not empty "
                            "(MessagesNum=2).",
                            "INFO Runtime.Communication.Router: Connection closed (Endpoint=Gate)."));
}

} // namespace orvan::rt::comm
