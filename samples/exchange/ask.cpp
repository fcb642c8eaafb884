// Sends a message to every process that its configuration connects to, and prints the first answer. Fails if
// that reports an error.

#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/communication/tcp/gateway.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"
#include "runtime/model/execution/proactor.hpp"
#include "runtime/system/peer.hpp"

#include <csignal>
#include <iostream>

namespace orvan::rt
{

namespace
{

// Keeps what the router delivers, so that Ask can look for it after each round of dispatching.
class Asker : public comm::Endpoint
{
public:
    void Deliver(TagTree message, comm::Router&, const const_string&) override
    {
        answer = std::move(message);
    }

    // Empty until a message has been delivered, which is what ends the loop in Ask.
    std::optional<TagTree> answer;
};

// Posts the message over each connection that comes up, then polls and dispatches until the asker
// holds an answer. Raises if no process can be reached, or if the answer describes an error.
void Ask(const char* bootstrapFile, const char* messageFile)
{
    const std::unique_ptr<Framework> framework = CreateRootFrameworkFrom(bootstrapFile);
    framework->RegisterPeer(CreatePeer);
    const ObjectTree& objects = framework->Objects();
    auto& router = Fetch<comm::Router>(objects);
    auto& proactor = Fetch<exec::Proactor>(objects);
    auto& gateway = Fetch<comm::tcp::TcpGateway>(objects);

    const TagTree message = SeekDocument(messageFile);
    Resolve(message, "RemoteEndpoint"); // Else it would only be missed once there is a connection.
    Asker asker;
    comm::ConnectionManager connections;
    router.Connect(connections, Fetch<const_string>(message, "LocalEndpoint"), asker);
    int connectionsNum = 0;
    gateway.PeerConnected().connect(
        [&](const const_string& name)
        {
            // Counted so that the loop below can tell a slow answer from having nobody to wait
            // for.
            ++connectionsNum;
            gateway.Post(message, name);
        });
    gateway.PeerDisconnected().connect([&](const const_string&) { --connectionsNum; });

    using std::chrono::steady_clock;
    constexpr std::chrono::seconds kPatience(5);
    // Time runs out only while nobody is connected, as each pass with a connection sets
    // lastContact anew. A connected process may take as long as it likes; once the last one has
    // gone, another has 5 seconds to appear.
    for (auto lastContact = steady_clock::now(); !asker.answer;)
    {
        const exec::PollStatus status = proactor.Poll(exec::PollMode::Blocking, 1, kPatience);
        router.Dispatch();
        if (connectionsNum > 0)
            lastContact = steady_clock::now();
        else if (status == exec::PollStatus::Stopped || steady_clock::now() - lastContact > kPatience)
            ORVAN_RAISE(diag::RuntimeError, "no process to talk to");
    }
    // Printed before the check for an error, so that an answer that reports one is still seen in
    // full before the program fails.
    Fetch<DocSerializer>(objects).Save(std::cout, *asker.answer, DocFormat::Yaml);
    if (!std::cout.flush())
        ORVAN_RAISE(diag::IoError, "standard output failed");
    if (comm::HasException(*asker.answer))
        ORVAN_RAISE(diag::RuntimeError, "the answer is an error",
                    diag::MakeNameInfo(comm::DescribeException(*asker.answer)));
}

} // namespace

} // namespace orvan::rt

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 3)
    {
        std::cerr << "usage: ask BOOTSTRAP-DOCUMENT MESSAGE\n";
        return 2;
    }
    std::signal(SIGPIPE, SIG_IGN); // Whoever reads the log may go away.
    try
    {
        orvan::rt::Ask(arguments[1], arguments[2]);
        return 0;
    }
    catch (...)
    {
        std::cerr << "ask: " << orvan::rt::diag::SummarizeException() << '\n';
        return 1;
    }
}
