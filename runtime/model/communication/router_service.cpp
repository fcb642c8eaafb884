/*
 * Answers the requests sent to the router itself, and collects the replies to batches and chains.
 * The constructor binds a method to each slot of a switch. Open turns the nested messages of a
 * request into an aggregation with a channel number and sends them with that channel as their
 * sender. The replies come to Aggregate, which files each in its place, and after the last one
 * Finish sends the response to the requester. The table of aggregations and the total of their
 * sizes change together, in Open and Close.
 */
#include "runtime/model/communication/router_service.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/data/document.hpp"

#include <algorithm>
#include <limits>
#include <unordered_set>
#include <vector>

namespace orvan::rt::comm
{

namespace log = diag::log;

namespace
{

// SendNested puts this slot into the sender's address of a nested message, so that the reply comes
// to Aggregate.
constexpr const_string kAggregate = "Aggregate";

/// The most that the copies of the requester's address may take in one reply, in bytes.
constexpr std::size_t kMostCopied = std::size_t{64} << 20;
/// The most that all batches and chains may take that wait for replies.
constexpr std::size_t kMostWaiting = std::size_t{1} << 30;

bool IsAggregate(const TagTree& endpoint)
{
    const TagTree* const slot = Find(endpoint, "Slot");
    return slot && Text(*slot) == kAggregate;
}

// A text that isn't a number gives the highest value. Channels count up from 0, so such an address
// finds no aggregation.
std::uint64_t ChannelOf(const TagTree& endpoint)
{
    return bits::str::CoerceOr(Text(Resolve(endpoint, "Channel")), std::numeric_limits<std::uint64_t>::max());
}

/// About what a document takes in memory.
std::size_t MemoryOf(const TagTree& tree)
{
    std::size_t size = 0;
    // Nodes wait in a list rather than in recursive calls, so a deeply nested document can't use
    // up the stack. A root with a payload of 3 bytes, and a child with a tag of 4 and a payload of
    // 5, come to two nodes plus 12 bytes.
    for (std::vector<const TagTree*> rest{&tree}; !rest.empty();)
    {
        const TagTree& node = *rest.back();
        rest.pop_back();
        size += sizeof(TagTree::Tagged) + node.payload.size();
        for (const auto& child : node)
        {
            size += child.tag.size();
            rest.push_back(&child.tree);
        }
    }
    return size;
}

} // namespace

RouterService::RouterService(const ObjectTree& objects, RouterInternals& router, const const_string& name)
    : router_(router),
      logger_(Fetch<log::LoggingController>(objects).CreateLimitedLoggerFor(
          this, "Runtime.Communication.Router.Service")),
      switch_(CreateSwitch(objects, router, name))
{
    // Commands that reply have to pass MayAnswer first. Aggregate must not, since what it takes
    // are replies, which MayAnswer turns away.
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

// Goes from each aggregation to whoever asked for it. If channel 7 was asked for by channel 3, and
// that one by Client, the address of channel 7 gives Client's. An ended channel or a circle stops
// the walk at the address reached so far. The result may lie inside an aggregation and is then
// valid only until that is closed.
const TagTree& RouterService::ResolveEndpoint(const TagTree& endpoint) const
{
    const TagTree* resolved = &endpoint;
    // A batch may have been asked for in the name of another one, or of itself.
    std::unordered_set<const Aggregation*> visited;
    while (IsAggregate(*resolved))
    {
        const auto found = aggregations_.find(ChannelOf(*resolved));
        if (found == aggregations_.end() || !visited.insert(&found->second).second)
            break;
        resolved = &Resolve(found->second.response, "RemoteEndpoint");
    }
    return *resolved;
}

bool RouterService::AwaitsReply(const TagTree& message)
{
    return IsAggregate(InnermostEndpoint(Resolve(message, "LocalEndpoint")));
}

/// Two errors would answer each other for ever, and so would the service and whoever answers its replies.
bool RouterService::MayAnswer(const TagTree& request) const
{
    // Errors get as far as this because the constructor has removed the switch's exception
    // handler.
    if (HasException(request))
    {
        log::Write(logger_, log::Severity::Warning, "Exception received ({}).", DescribeException(request));
        return false;
    }
    if (!router_.IsDeliveringReply())
        return true;
    log::Write(logger_, log::Severity::Warning,
               "Reply dropped, as the router only answers requests (LocalEndpoint={}).",
               Text(Resolve(request, "LocalEndpoint")));
    return false;
}

// Checks all nested messages before the first is sent, so an ill-formed one raises an error with
// nothing under way. Each gets a node in the response, and its position there ties the reply to
// the message.
void RouterService::Open(TagTree request, bool isChain)
{
    Aggregation opened{isChain, switch_->CreateResponse(request), std::move(Resolve(request, "Content"))};
    TagTree& replies = Merge(opened.response, "Content", ExtendEmptySource());
    std::size_t addressNumber = 0;
    for (auto& nested : opened.messages)
    {
        const TagTree* const receiver = Find(nested.tree, "RemoteEndpoint");
        if (!receiver || receiver->payload.empty())
            ORVAN_RAISE(bits::ttree::NavigationError, "ill-formed nested message",
                        diag::OrdinalInfo(replies.Size()));
        TagTree& reply = replies.Append(nested.tag).tree;
        if (TagTree* const sender = Find(nested.tree, "LocalEndpoint"))
            reply.Append("RemoteEndpoint", std::move(*sender));
        else
            ++addressNumber; // Finish adds the requester's.
    }
    const std::size_t messageNumber = replies.Size();
    // Finish copies the requester's address into each reply counted here. An address of 1 KiB
    // passes with 65,536 of them, which is just the limit, and is refused with one more.
    if (addressNumber * MemoryOf(Resolve(opened.response, "RemoteEndpoint")) > kMostCopied)
        ORVAN_RAISE(diag::ValueError, "sender's address is too long for so many nested messages",
                    diag::SizeInfo(messageNumber));

    // A batch drops its messages once they are sent, so they count only for a chain.
    opened.size = MemoryOf(opened.response) + (isChain ? MemoryOf(opened.messages) : 0);
    size_ += opened.size;
    const auto place = aggregations_.emplace(nextChannel_++, std::move(opened)).first;
    // No reply would ever come to end an empty one, so it is answered at once.
    if (messageNumber == 0)
        return Finish(place);
    try
    {
        for (std::size_t position = 0; position < (isChain ? 1 : messageNumber); ++position)
            SendNested(*place, position);
    }
    catch (...)
    {
        // The requester hears of the error, and would wait in vain for the replies.
        Close(place);
        // The switch makes the error reply of this. Replies to messages of a batch that were sent
        // before the failure find no channel any more.
        throw;
    }
    if (!isChain)
        place->second.messages = {};
    GiveUpOldest();
}

/// Ends those that have waited for longest when all that wait take too much.
void RouterService::GiveUpOldest()
{
    // Channels count up, so the first entry is the oldest. The last one left may stay even if it
    // is too large by itself.
    while (size_ > kMostWaiting && aggregations_.size() > 1)
    {
        const auto oldest = aggregations_.begin();
        log::Write(logger_, log::Severity::Warning, "Replies to nested messages are missing (Channel={}).",
                   oldest->first);
        Fail(oldest->second, "Nested messages were given up, as too much waited for replies.");
        Finish(oldest);
    }
}

void RouterService::SendNested(Aggregations::value_type& place, std::size_t position)
{
    // With channel 5 and position 2, the reply comes back with Channel 5 and MessageId 2, and
    // TakeReply files it in the third node. Open has already moved the original sender's address
    // to that node, so it can be replaced here.
    TagTree sender;
    Assign(sender, switch_->Name());
    DocComposer{sender}("Slot", kAggregate)("Channel", place.first)("MessageId", position);
    TagTree message = std::move(Resolve(place.second.messages, Nth(position)));
    Merge(message, "LocalEndpoint", std::move(sender), Combiner::ReplaceRoot);
    switch_->Transmit(std::move(message));
}

void RouterService::Aggregate(TagTree reply)
{
    const TagTree& receiver = Resolve(reply, "RemoteEndpoint");
    const auto place = aggregations_.find(ChannelOf(receiver));
    if (place == aggregations_.end())
    {
        log::Write(logger_, log::Severity::Warning,
                   "Invalid aggregator channel (LocalEndpoint={}, Channel={}).",
                   Fetch<const_string>(reply, "LocalEndpoint"), Text(Resolve(receiver, "Channel")));
        return;
    }
    // Stays true if TakeReply throws, so that the aggregation ends with that error instead of
    // waiting for the rest.
    bool isComplete = true;
    try
    {
        isComplete = TakeReply(*place, std::move(reply));
    }
    catch (...)
    {
        log::LogCurrentException(logger_);
        place->second.response = SetException(std::move(place->second.response));
    }
    if (isComplete)
        Finish(place);
}

/// Files a reply, goes on with a chain, and tells whether that was the last one.
bool RouterService::TakeReply(Aggregations::value_type& place, TagTree reply)
{
    Aggregation& aggregation = place.second;
    const auto position = Fetch<std::uint32_t>(reply, Tag("RemoteEndpoint") / "MessageId");
    TagTree& replies = Resolve(aggregation.response, "Content");
    const std::size_t messageNumber = replies.Size();
    TagTree& filed = Resolve(replies, Nth(position));
    // The sender's name marks a node as filled. If a second reply to message 0 were counted, a
    // batch of two would end before message 1 was answered.
    if (Find(filed, "LocalEndpoint"))
        return false; // Several receivers of one message may have answered it.
    Erase(reply, "RemoteEndpoint");
    Combine(filed, std::move(reply), Combiner::KeepChildren);

    if (aggregation.isChain && HasException(filed))
    {
        Fail(aggregation,
             bits::str::CoerceFmt("Chain message has beeen interrupted at {} out of {} nested messages.",
                                  position, messageNumber));
        // If message 1 of 4 fails, nodes 2 and 3 go, and replies 0 and 1 remain.
        while (replies.Size() > position + 1)
            Erase(replies, Nth(-1));
        return true;
    }
    // In a chain the number of replies is also the position of the next message: after the reply
    // to message 0 it is 1.
    if (++aggregation.replyNumber < messageNumber)
    {
        if (aggregation.isChain)
            SendNested(place, aggregation.replyNumber);
        return false;
    }
    const std::size_t errorNumber = std::count_if(
        replies.begin(), replies.end(), [](const auto& filedReply) { return HasException(filedReply.tree); });
    if (errorNumber > 0)
        Fail(aggregation, bits::str::CoerceFmt("Batch message failed with {} out of {} nested errors.",
                                               errorNumber, messageNumber));
    return true;
}

// Only writes the error into the response. The caller still has to end the aggregation.
void RouterService::Fail(Aggregation& aggregation, const std::string& details)
{
    const bool isChain = aggregation.isChain;
    DocComposer{Merge(aggregation.response, "Exception", ExtendEmptySource())}(
        "Name", isChain ? "orvan::rt::comm::ChainError" : "orvan::rt::comm::BatchError")(
        "Message", isChain
                       ? "Error occurred: chain message interrupted."
                       : "Error occurred: batch message failed.")("Details", details)("Category", "Runtime");
}

void RouterService::Finish(Aggregations::iterator place)
{
    // The entry is gone before the response is sent, so a late reply can't end it twice.
    TagTree response = Close(place);
    const TagTree& requester = Resolve(response, "RemoteEndpoint");
    for (auto& reply : Resolve(response, "Content"))
    {
        if (!Find(reply.tree, "RemoteEndpoint"))
            reply.tree.Emplace(0, "RemoteEndpoint", requester);
    }
    router_.Reply(std::move(response));
}

/// Ends a batch or a chain without a word, and returns the response as far as it has come.
TagTree RouterService::Close(Aggregations::iterator place)
{
    // Both the response and the size must be taken before erase destroys them, and the iterator is
    // invalid afterwards.
    TagTree response = std::move(place->second.response);
    size_ -= place->second.size;
    aggregations_.erase(place);
    return response;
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
    // An error that the router raises, as for an empty token, reaches the requester through the
    // switch, while success isn't answered.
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
