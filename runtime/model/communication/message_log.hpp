#pragma once

#include "runtime/model/communication/parcel.hpp"
#include "runtime/model/data/serializer.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <boost/filesystem/path.hpp>

#include <cstdint>
#include <vector>

namespace orvan::rt::comm
{

/// Writes messages to files, one for each that a filter chooses.
class MessageLog
{
public:
    /// Reads the settings "Directory", "Format" and "Filters".
    MessageLog(const TagTree& settings, const std::unique_ptr<diag::log::Logger>& logger);

    /// Saves a message with the process's serializer, if a filter wants it. Raises what saving raises.
    void Write(const Parcel& parcel, bool isExpired, const ObjectTree& objects);

private:
    /// Chooses messages to and from one endpoint by what they carry.
    struct Filter
    {
        Filter(const TagTree& settings, const std::unique_ptr<diag::log::Logger>& logger);

        bool Matches(const Parcel& parcel, bool isExpired) const;

        const_string route;
        bool inbound;
        bool outbound;
        bool expired;
        bool exceptional;
        bool contentful;
        bool empty;
    };

    boost::filesystem::path directory_;
    DocFormat format_;
    std::vector<Filter> filters_;
    std::uint32_t fileNumber_ = 0;
};

} // namespace orvan::rt::comm
