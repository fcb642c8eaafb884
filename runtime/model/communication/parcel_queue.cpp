#include "runtime/model/communication/parcel_queue.hpp"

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

std::string_view TextOf(const TagTree& message, std::string_view tag)
{
    const auto* const child = message.FindUnique(tag);
    return child ? Text(child->tree) : std::string_view();
}

Parcel::Clock::time_point DeadlineOf(const TagTree& schedule)
{
    const TagTree* const deadline = Find(schedule, "Deadline");
    return deadline ? bits::time::After(FetchDuration<std::chrono::nanoseconds>(*deadline))
                    : Parcel::Clock::time_point::max();
}

} // namespace

Parcel::Parcel(TagTree content, std::uint32_t replies)
    : message(std::move(content)),
      localEndpoint(TextOf(message, "LocalEndpoint")),
      remoteEndpoint(TextOf(message, "RemoteEndpoint")),
      token(TextOf(message, "Token")),
      repliesRemaining(replies)
{
    if (localEndpoint.empty() || remoteEndpoint.empty())
        ORVAN_RAISE(bits::ttree::NavigationError, "ill-formed message");
    const TagTree& schedule = FindOr(message, "Schedule");
    priority = FetchNameOr(schedule, "Priority", kPriorities, "priority coercion failed", Priority::Normal);
    deadline = DeadlineOf(schedule);
}

ParcelQueue::ParcelQueue(const TagTree& scheduling)
    : ageingFrequency_(FetchOr<std::uint32_t>(scheduling, "AgeingFrequency", 0)),
      ageingThreshold_(FetchOr<std::uint32_t>(scheduling, "AgeingThreshold", 50)),
      ageingBlock_(FetchOr<std::uint32_t>(scheduling, "AgeingBlock", 3))
{
}

void ParcelQueue::Push(Parcel&& parcel)
{
    parcel.epoch = epoch_;
    parcels_.insert(std::move(parcel));
}

Parcel ParcelQueue::Pop(std::uint32_t& aged)
{
    auto first = parcels_.extract(parcels_.begin());
    ++epoch_;
    if (ageingFrequency_ > 0 && epoch_ % ageingFrequency_ == 0)
        aged += Age();
    return std::move(first.value());
}

std::size_t ParcelQueue::Cancel(std::string_view token)
{
    return parcels_.get<1>().erase(token);
}

std::uint32_t ParcelQueue::Age()
{
    std::uint32_t total = 0;
    for (const Priority priority : {Priority::Lowest, Priority::Low, Priority::Normal, Priority::High})
    {
        // The walk goes on behind the new place of each promoted parcel. If younger ones of the higher
        // priority follow there, they end it.
        std::uint32_t count = 0;
        for (auto parcel = parcels_.lower_bound(priority);
             parcel != parcels_.end() && parcel->priority == priority && count < ageingBlock_ &&
             epoch_ - parcel->epoch >= ageingThreshold_;
             ++parcel)
        {
            parcels_.modify(parcel, [priority](Parcel& promoted)
                            { promoted.priority = Priority(int(priority) - 1); });
            ++count;
        }
        total += count;
    }
    return total;
}

} // namespace orvan::rt::comm
