/*
 * Builds a parcel from a message tree: endpoints and token become views into the tree, while the
 * schedule gives priority and deadline.
 */
#include "runtime/model/communication/parcel.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/time/after.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::rt::comm
{

namespace
{

constexpr NamedValue<Priority> kPriorities[] = {
    {"Lowest", Priority::Lowest}, {"Low", Priority::Low},         {"Normal", Priority::Normal},
    {"High", Priority::High},     {"Highest", Priority::Highest},
};

// A missing tag gives an empty text, which the constructor refuses for an endpoint and accepts for
// the token.
std::string_view TextOf(const TagTree& message, std::string_view tag)
{
    const auto* const child = message.FindUnique(tag);
    return child ? Text(child->tree) : std::string_view();
}

Parcel::Clock::time_point DeadlineOf(const TagTree& schedule)
{
    const TagTree* const deadline = Find(schedule, "Deadline");
    // The setting is a duration that starts when the parcel is built, so waiting in the queue uses
    // it up.
    return deadline ? bits::time::After(FetchDuration<std::chrono::nanoseconds>(*deadline))
                    : Parcel::Clock::time_point::max();
}

} // namespace

// The views must point into the member `message`, as `content` is already moved from. This needs
// `message` to be declared first.
Parcel::Parcel(TagTree content, std::uint32_t replies)
    : message(std::move(content)),
      localEndpoint(TextOf(message, "LocalEndpoint")),
      remoteEndpoint(TextOf(message, "RemoteEndpoint")),
      token(TextOf(message, "Token")),
      repliesLeft(replies)
{
    if (localEndpoint.empty() || remoteEndpoint.empty())
        ORVAN_RAISE(bits::ttree::NavigationError, "ill-formed message");
    const TagTree& schedule = FindOr(message, "Schedule");
    priority = FetchNameOr(schedule, "Priority", kPriorities, "priority coercion failed", Priority::Normal);
    deadline = DeadlineOf(schedule);
}

} // namespace orvan::rt::comm
