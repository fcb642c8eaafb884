#pragma once

#include "runtime/model/communication/endpoint.hpp"
#include "tests/support/log_capture.hpp"
#include "tests/support/tree.hpp"

#include <functional>
#include <string>
#include <vector>

namespace orvan::testing
{

/// An endpoint that keeps what it receives, as texts, and then does what a test wants.
class Receiver : public rt::comm::Endpoint
{
public:
    explicit Receiver(std::function<void(TagTree message)> action = {}) : action_(std::move(action)) {}

    void Deliver(TagTree message, rt::comm::Router&, const const_string&) override
    {
        messages_.push_back(ToText(message));
        if (action_)
            action_(std::move(message));
    }

    /// The messages since the last call.
    std::vector<std::string> Take() { return std::exchange(messages_, {}); }

private:
    std::function<void(TagTree message)> action_;
    std::vector<std::string> messages_;
};

/// A router with its log.
class RouterFixture
{
public:
    explicit RouterFixture(std::string_view configuration = "",
                           rt::diag::log::Severity lowest = rt::diag::log::Severity::Trace)
        : log(lowest)
    {
        Register(objects, &log.Controller());
        router = rt::comm::CreateRouter(objects, Tree(configuration));
        log.Take();
    }

    void Send(std::string_view message) { router->Send(Tree(message)); }

    LogCapture log;
    ObjectTree objects;
    std::unique_ptr<rt::comm::Router> router;
};

} // namespace orvan::testing
