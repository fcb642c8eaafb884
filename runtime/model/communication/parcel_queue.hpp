#pragma once

#include "runtime/model/communication/parcel.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <boost/multi_index/composite_key.hpp>
#include <boost/multi_index/member.hpp>
#include <boost/multi_index/ordered_index.hpp>
#include <boost/multi_index_container.hpp>

#include <string_view>
#include <vector>

namespace orvan::rt::comm
{

/// The parcels by urgency: priority, then age. Those that are equal stay in the order in which they came.
class ParcelQueue
{
public:
    /// Reads the settings "AgeingFrequency", "AgeingThreshold" and "AgeingBlock".
    explicit ParcelQueue(const TagTree& scheduling,
                         const std::unique_ptr<diag::log::Logger>& logger = nullptr);

    std::size_t Size() const { return parcels_.size(); }

    void Push(Parcel&& parcel);

    /// Takes the most urgent parcel out, of which there must be one. Now and then this makes parcels more
    /// urgent that have waited for long; their number is added to `aged`.
    Parcel Pop(std::uint32_t& aged);

    /// Takes out all parcels with the token.
    std::vector<Parcel> Cancel(std::string_view token);

    void Clear() { parcels_.clear(); }

private:
    std::uint32_t Age();

    // Both indices are ordered: getting more urgent takes a parcel past all that share its token in a hashed
    // one.
    using Parcels = boost::multi_index_container<
        Parcel, boost::multi_index::indexed_by<
                    boost::multi_index::ordered_non_unique<boost::multi_index::composite_key<
                        Parcel, boost::multi_index::member<Parcel, Priority, &Parcel::priority>,
                        boost::multi_index::member<Parcel, std::uint64_t, &Parcel::epoch>>>,
                    boost::multi_index::ordered_non_unique<
                        boost::multi_index::member<Parcel, std::string_view, &Parcel::token>>>>;

    Parcels parcels_;
    std::uint64_t epoch_ = 0;
    /// An ageing pass follows every so many parcels; 0 is never.
    std::uint32_t ageingFrequency_;
    /// The number of later parcels that left the queue before one has waited for long.
    std::uint32_t ageingThreshold_;
    /// The most parcels of one priority that a pass makes more urgent.
    std::uint32_t ageingBlock_;
};

} // namespace orvan::rt::comm
