#pragma once

#include "runtime/model/communication/switch.hpp"
#include "runtime/model/diagnostics/logging.hpp"

#include <cstdint>
#include <memory>
#include <unordered_map>

namespace orvan::rt::comm
{

/// Answers what is addressed to the router itself.
class RouterService
{
public:
    RouterService(const ObjectTree& objects, Router& router, const const_string& name);

    const TagTree& ResolveEndpoint(const TagTree& endpoint) const;

private:
    using Command = void (RouterService::*)(TagTree message);

    /// A batch or chain under way. Its messages are sent by the service itself, to which all replies come.
    struct Aggregation
    {
        /// A chain sends each message after the reply to the one before, a batch all of them at once.
        bool isChain;
        /// See ReplyScope.
        std::uint32_t repliesRemaining;
        /// Its "Content" holds the messages until they are sent.
        TagTree request;
        /// Its "Content" has a node for each message, which takes the reply.
        TagTree response;
        std::uint32_t replyNumber = 0;
    };

    /// By the "Channel" to which the replies come.
    using Aggregations = std::unordered_map<const_string, Aggregation>;

    void Batch(TagTree request) { Open(std::move(request), false); }

    void Chain(TagTree request) { Open(std::move(request), true); }

    void Echo(TagTree request);
    void Cancel(TagTree request);
    void GetQueueStatus(TagTree request);
    void Shutdown(TagTree request);
    void Aggregate(TagTree reply);

    bool MayAnswer(const TagTree& request) const;
    void Open(TagTree request, bool isChain);
    void SendNested(const const_string& channel, Aggregation& aggregation, std::uint32_t position);
    bool TakeReply(const const_string& channel, Aggregation& aggregation, TagTree reply);
    void Finish(const const_string& channel);

    Router& router_;
    const std::unique_ptr<diag::log::Logger> logger_;
    std::uint64_t nextChannel_ = 0;
    Aggregations aggregations_;
    const std::unique_ptr<Switch> switch_;
};

} // namespace orvan::rt::comm
