#include "runtime/model/communication/router_service.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/communication/reply_scope.hpp"
#include "runtime/model/data/document.hpp"

#include <algorithm>
#include <unordered_set>

namespace orvan::rt::comm
{

namespace log = diag::log;

namespace
{

constexpr const_string kAggregate = "Aggregate";

TagTree MakeErrorRecord(const const_string& name, const const_string& message, const std::string& details)
{
    TagTree record;
    DocComposer{record}("Name", name)("Message", message)("Details", details)("Category", "Runtime");
    return record;
}

bool IsAggregate(const TagTree& endpoint)
{
    const TagTree* const slot = Find(endpoint, "Slot");
    return slot && Text(*slot) == kAggregate;
}

} // namespace

RouterService::RouterService(const ObjectTree& objects, Router& router, const const_string& name)
    : router_(router),
      logger_(Fetch<log::LoggingController>(objects).CreateLoggerFor(this,
                                                                     "Runtime.Communication.Router.Service")),
      switch_(CreateSwitch(objects, router, name))
{
    const struct
    {
        const_string slot;
        Command command;
        bool answers;
    } commands[] = {
        {"Batch", &RouterService::Batch, true},
        {"Chain", &RouterService::Chain, true},
        {"Echo", &RouterService::Echo, true},
        {"Cancel", &RouterService::Cancel, false},
        {"GetQueueStatus", &RouterService::GetQueueStatus, true},
        {"Shutdown", &RouterService::Shutdown, false},
        {kAggregate, &RouterService::Aggregate, false},
    };

    for (const auto& [slot, command, answers] : commands)
    {
        switch_->Bind(slot,
                      [this, command, answers](TagTree message)
                      {
                          if (!answers || MayAnswer(message))
                              (this->*command)(std::move(message));
                      });
    }
    // An error is the reply to a nested message like any other.
    switch_->Bind(ExceptionTag(), nullptr);
}

const TagTree& RouterService::ResolveEndpoint(const TagTree& endpoint) const
{
    const TagTree* resolved = &endpoint;
    // A batch may have been asked for in the name of another one, or of itself.
    std::unordered_set<const Aggregation*> visited;
    while (IsAggregate(*resolved))
    {
        const auto found = aggregations_.find(Fetch<const_string>(*resolved, "Channel"));
        if (found == aggregations_.end() || !visited.insert(&found->second).second)
            break;
        resolved = &Resolve(found->second.response, "RemoteEndpoint");
    }
    return *resolved;
}

/// Two errors would answer each other for ever, and so would the service and itself.
bool RouterService::MayAnswer(const TagTree& request) const
{
    if (HasException(request))
    {
        log::Write(logger_, log::Severity::Warning, "Exception received ({}).", DescribeException(request));
        return false;
    }
    const TagTree& sender = Resolve(request, "LocalEndpoint");
    const std::string_view name = switch_->Name();
    const bool isOwn = Text(sender).starts_with(name) &&
                       (Text(sender).size() == name.size() || Text(sender)[name.size()] == '.');
    if (!isOwn || IsAggregate(sender))
        return true;
    log::Write(logger_, log::Severity::Warning,
               "Request dropped, as the router would answer itself (LocalEndpoint={}).", Text(sender));
    return false;
}

void RouterService::Open(TagTree request, bool isChain)
{
    Aggregation opened{isChain, 0, {}, switch_->CreateResponse(request)};
    TagTree& replies = Merge(opened.response, "Content", ExtendEmptySource());
    const TagTree& requester = Resolve(request, "LocalEndpoint");
    for (const auto& nested : Resolve(request, "Content"))
    {
        const TagTree* const receiver = Find(nested.tree, "RemoteEndpoint");
        if (!receiver || receiver->payload.empty())
            ORVAN_RAISE(bits::ttree::NavigationError, "ill-formed nested message",
                        diag::OrdinalInfo(replies.Size()));
        replies.Append(nested.tag)
            .tree.Append("RemoteEndpoint", FindOr(nested.tree, "LocalEndpoint", requester));
    }
    const std::size_t messageNumber = replies.Size();
    opened.request = std::move(request);
    // What goes round between a batch and an endpoint that answers it stops the sooner the more it sends.
    const std::size_t weight = ReplyScope::kFirst + messageNumber;
    opened.repliesRemaining = (ReplyScope::Remaining() * ReplyScope::kFirst + weight - 1) / weight;

    const const_string channel = bits::str::Coerce<const_string>(nextChannel_++);
    Aggregation& aggregation = aggregations_.emplace(channel, std::move(opened)).first->second;
    if (messageNumber == 0)
        return Finish(channel);
    try
    {
        for (std::size_t position = 0; position < (isChain ? 1 : messageNumber); ++position)
            SendNested(channel, aggregation, position);
    }
    catch (...)
    {
        // The requester hears of the error, and would wait in vain for the replies.
        aggregations_.erase(channel);
        throw;
    }
}

void RouterService::SendNested(const const_string& channel, Aggregation& aggregation, std::uint32_t position)
{
    TagTree sender;
    Assign(sender, switch_->Name());
    DocComposer{sender}("Slot", kAggregate)("Channel", channel)("MessageId", position);
    TagTree message = std::move(Resolve(aggregation.request, Tag("Content") / Nth(position)));
    Merge(message, "LocalEndpoint", std::move(sender), Combiner::ReplaceRoot);
    switch_->Transmit(std::move(message));
}

void RouterService::Aggregate(TagTree reply)
{
    const const_string channel = Fetch<const_string>(reply, Tag("RemoteEndpoint") / "Channel");
    const auto found = aggregations_.find(channel);
    if (found == aggregations_.end())
    {
        log::Write(logger_, log::Severity::Warning,
                   "Invalid aggregator channel (LocalEndpoint={}, Channel={}).",
                   Fetch<const_string>(reply, "LocalEndpoint"), channel);
        return;
    }
    bool isComplete = true;
    try
    {
        isComplete = TakeReply(channel, found->second, std::move(reply));
    }
    catch (...)
    {
        log::LogCurrentException(logger_);
        found->second.response = SetException(std::move(found->second.response));
    }
    if (isComplete)
        Finish(channel);
}

/// Files a reply, goes on with a chain, and tells whether that was the last one.
bool RouterService::TakeReply(const const_string& channel, Aggregation& aggregation, TagTree reply)
{
    const auto position = Fetch<std::uint32_t>(reply, Tag("RemoteEndpoint") / "MessageId");
    TagTree& replies = Resolve(aggregation.response, "Content");
    const std::size_t messageNumber = replies.Size();
    TagTree& filed = Resolve(replies, Nth(position));
    if (Find(filed, "LocalEndpoint"))
        return false; // Several receivers of one message may have answered it.
    Combine(filed, std::move(reply), Combiner::KeepChildren);

    if (aggregation.isChain && HasException(filed))
    {
        Merge(aggregation.response, "Exception",
              MakeErrorRecord(
                  "orvan::rt::comm::ChainError", "Error occurred: chain message interrupted.",
                  bits::str::CoerceFmt("Chain message has beeen interrupted at {} out of {} nested messages.",
                                       position, messageNumber)));
        while (replies.Size() > position + 1)
            Erase(replies, Nth(-1));
        return true;
    }
    if (++aggregation.replyNumber < messageNumber)
    {
        if (aggregation.isChain)
            SendNested(channel, aggregation, aggregation.replyNumber);
        return false;
    }
    const std::size_t errorNumber = std::count_if(
        replies.begin(), replies.end(), [](const auto& filedReply) { return HasException(filedReply.tree); });
    if (errorNumber > 0)
    {
        Merge(aggregation.response, "Exception",
              MakeErrorRecord("orvan::rt::comm::BatchError", "Error occurred: batch message failed.",
                              bits::str::CoerceFmt("Batch message failed with {} out of {} nested errors.",
                                                   errorNumber, messageNumber)));
    }
    return true;
}

void RouterService::Finish(const const_string& channel)
{
    const auto aggregation = aggregations_.extract(channel);
    const ReplyScope scope(aggregation.mapped().repliesRemaining);
    router_.Reply(std::move(aggregation.mapped().response));
}

void RouterService::Echo(TagTree request)
{
    std::optional<TagTree> content;
    if (TagTree* const sent = Find(request, "Content"))
        content = std::move(*sent);
    switch_->Respond(request, std::move(content));
}

void RouterService::Cancel(TagTree request)
{
    router_.Cancel(Fetch<const_string>(request, Tag("Content") / "Token"));
}

void RouterService::GetQueueStatus(TagTree request)
{
    switch_->Respond(request, router_.Status());
}

void RouterService::Shutdown(TagTree)
{
    router_.Shutdown();
}

} // namespace orvan::rt::comm
