/*
 * Orders parcels by priority, then by epoch, the number of pops before they came. Push stamps the
 * epoch; Pop takes the first parcel, advances the count and at intervals runs Age, which raises
 * the priority of parcels that have waited. Cancel goes through the second index, by token.
 */
#include "runtime/model/communication/parcel_queue.hpp"

#include "runtime/model/diagnostics/settings.hpp"

#include <cassert>

namespace orvan::rt::comm
{

ParcelQueue::ParcelQueue(const TagTree& scheduling, const std::unique_ptr<diag::log::Logger>& logger)
    : ageingFrequency_(diag::log::FetchOr<std::uint32_t>(logger, scheduling, "AgeingFrequency", 0)),
      ageingThreshold_(diag::log::FetchOr<std::uint32_t>(logger, scheduling, "AgeingThreshold", 50)),
      ageingBlock_(diag::log::FetchOr<std::uint32_t>(logger, scheduling, "AgeingBlock", 3))
{
}

void ParcelQueue::Push(Parcel&& parcel)
{
    parcel.epoch = epoch_;
    parcels_.insert(std::move(parcel));
}

Parcel ParcelQueue::Pop(std::uint32_t& aged)
{
    assert(!parcels_.empty());
    auto first = parcels_.extract(parcels_.begin());
    ++epoch_;
    // With a frequency of 10, a pass runs when the epoch reaches 10, 20 and so on.
    if (ageingFrequency_ > 0 && epoch_ % ageingFrequency_ == 0)
        aged += Age();
    return std::move(first.value());
}

std::vector<Parcel> ParcelQueue::Cancel(std::string_view token)
{
    auto& byToken = parcels_.get<1>();
    std::vector<Parcel> cancelled;
    // The iterator must step on before extract unlinks its node.
    for (auto parcel = byToken.lower_bound(token); parcel != byToken.end() && parcel->token == token;)
        cancelled.push_back(std::move(byToken.extract(parcel++).value()));
    return cancelled;
}

std::uint32_t ParcelQueue::Age()
{
    std::uint32_t total = 0;
    // Going upwards, one pass can raise the same parcel through several priorities, and the total
    // counts each step.
    for (const Priority priority : {Priority::Lowest, Priority::Low, Priority::Normal, Priority::High})
    {
        // The walk goes on behind the new place of each promoted parcel. If younger ones of the higher
        // priority follow there, they end it.
        std::uint32_t count = 0;
        // Within a priority the oldest comes first, so one that is too young ends the walk. With a
        // threshold of 50, a parcel of epoch 7 is ready from epoch 57 on.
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
