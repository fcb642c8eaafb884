#pragma once

#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/communication/tcp/gateway.hpp"
#include "runtime/model/data/serializer.hpp"
#include "runtime/model/execution/proactor.hpp"
#include "tests/support/log_capture.hpp"
#include "tests/support/router.hpp"
#include "tests/support/wait.hpp"

#include <algorithm>
#include <chrono>
#include <string>
#include <vector>

namespace orvan::testing
{

/// What a process needs to exchange messages with others. Several of them may live in one test.
class GatewayProcess
{
public:
    explicit GatewayProcess(LogCapture& log) : log_(log)
    {
        Register(objects, &log.Controller());
        Register(objects, proactor.get());
        Register(objects, serializer.get());
        router = rt::comm::CreateRouter(objects, Tree("Service=System.Router"));
        router->Connect("Service", service);
        // The loop would stop for good as soon as it has nothing to wait for.
        proactor->Schedule(std::chrono::nanoseconds::max(), [] {});
    }

    /// Replaces the gateway. One with an acceptor may listen on port 0.
    void Start(const TagTree& configuration)
    {
        log_.Take();
        gateway.reset();
        gateway = rt::comm::tcp::CreateTcpGateway(objects, configuration, *router, "Gate");
        for (const std::string& record : log_.Take())
        {
            if (record.find("Listening") != std::string::npos)
                port = std::stoi(record.substr(record.rfind(':') + 1));
        }
    }

    /// What a tick of the editor does.
    void Poll()
    {
        router->Dispatch();
        proactor->Poll(rt::exec::PollMode::NonBlocking);
    }

    ObjectTree objects;
    std::unique_ptr<rt::exec::Proactor> proactor = rt::exec::CreateProactor();
    std::unique_ptr<rt::DocSerializer> serializer = rt::CreateDocSerializer();
    std::unique_ptr<rt::comm::Router> router;
    std::unique_ptr<rt::comm::tcp::TcpGateway> gateway;
    int port = 0;

    /// Sends the content of every message back.
    Receiver service{[this](TagTree message)
                     {
                         if (rt::comm::HasException(message))
                             return;
                         TagTree reply = rt::comm::MakeResponse(message, "Service");
                         reply.Append("Content", FindOr(message, "Content"));
                         router->Reply(std::move(reply));
                     }};

private:
    LogCapture& log_;
};

/// Whether the log has a record with the text since it was looked at last.
inline bool HasLogged(LogCapture& log, std::string_view text)
{
    return std::ranges::any_of(log.Take(), [=](const std::string& record)
                               { return record.find(text) != std::string::npos; });
}

/// Lets processes run until something is the case, or fails after a long while.
template <typename Condition>
bool RunUntil(Condition condition, std::initializer_list<GatewayProcess*> processes)
{
    return RepeatUntil(condition,
                       [&]
                       {
                           for (GatewayProcess* const process : processes)
                               process->Poll();
                       });
}

} // namespace orvan::testing
