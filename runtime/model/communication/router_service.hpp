#pragma once

#include "runtime/model/communication/switch.hpp"
#include "runtime/model/diagnostics/logging.hpp"

#include <cstdint>
#include <map>
#include <memory>

namespace orvan::rt::comm
{

/// What the service asks of its router.
class RouterInternals : public Router
{
public:
    /// Whether the message being delivered was sent by Reply.
    virtual bool IsDeliveringReply() const = 0;
};

/// Answers what is addressed to the router itself.
class RouterService
{
public:
    RouterService(const ObjectTree& objects, RouterInternals& router, const const_string& name);

    const TagTree& ResolveEndpoint(const TagTree& endpoint) const;

    /// Whether a message belongs to a batch or a chain, of this process or another one, that can't end
    /// without a reply to it.
    static bool AwaitsReply(const TagTree& message);

private:
    using Command = void (RouterService::*)(TagTree message);

    /// A batch or chain under way. Its messages are sent by the service itself, to which all replies come.
    struct Aggregation
    {
        /// A chain sends each message after the reply to the one before, a batch all of them at once.
        bool isChain;
        /// Its "Content" has a node for each message, which takes the reply.
        TagTree response;
        /// Those that are still to be sent, in their places.
        TagTree messages;
        /// What it holds from the start, in bytes.
        std::size_t size = 0;
        std::uint32_t replyNumber = 0;
    };

    /// By the "Channel" to which the replies come, the oldest first.
    using Aggregations = std::map<std::uint64_t, Aggregation>;

    void Batch(TagTree request) { Open(std::move(request), false); }

    void Chain(TagTree request) { Open(std::move(request), true); }

    void Echo(TagTree request);
    void Cancel(TagTree request);
    void GetQueueStatus(TagTree request);
    void Shutdown(TagTree request);
    void Aggregate(TagTree reply);

    bool MayAnswer(const TagTree& request) const;
    void Open(TagTree request, bool isChain);
    void GiveUpOldest();
    void SendNested(Aggregations::value_type& place, std::size_t position);
    bool TakeReply(Aggregations::value_type& place, TagTree reply);
    static void Fail(Aggregation& aggregation, const std::string& details);
    void Finish(Aggregations::iterator place);
    TagTree Close(Aggregations::iterator place);

    RouterInternals& router_;
    const std::unique_ptr<diag::log::Logger> logger_;
    std::uint64_t nextChannel_ = 0;
    Aggregations aggregations_;
    std::size_t size_ = 0; ///< of all of them
    const std::unique_ptr<Switch> switch_;
};

} // namespace orvan::rt::comm
