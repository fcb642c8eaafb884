/*
 * Saves chosen messages, each in a numbered file of its own. The constructor turns the settings
 * into a directory, a format and a list of filters; Write asks the filters and saves the message
 * as soon as one matches. The file number is the state that changes from call to call, and nothing
 * guards it, so calls must not overlap.
 */
#include "runtime/model/communication/message_log.hpp"

#include "runtime/bits/container/string/format.hpp"
#include "runtime/bits/storage/filesystem/file_stream.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/diagnostics/settings.hpp"

#include <boost/filesystem/operations.hpp>

#include <algorithm>

namespace orvan::rt::comm
{

MessageLog::Filter::Filter(const TagTree& settings, const std::unique_ptr<diag::log::Logger>& logger)
    : route(FetchOr<const_string>(settings, "Route", "")),
      inbound(diag::log::FetchOr(logger, settings, "Inbound", false)),
      outbound(diag::log::FetchOr(logger, settings, "Outbound", false)),
      expired(diag::log::FetchOr(logger, settings, "Expired", true)),
      exceptional(diag::log::FetchOr(logger, settings, "Exceptional", false)),
      contentful(diag::log::FetchOr(logger, settings, "Contentful", false)),
      empty(diag::log::FetchOr(logger, settings, "Empty", false))
{
}

bool MessageLog::Filter::Matches(const Parcel& parcel, bool isExpired) const
{
    // Whole names are compared, so a route "a" doesn't match "a.b". An empty route matches
    // nothing, as a parcel has two non-empty endpoints.
    if (!(inbound && route == parcel.remoteEndpoint) && !(outbound && route == parcel.localEndpoint))
        return false;
    if (isExpired && !expired)
        return false;
    // `empty` accepts whatever got this far, with or without content. If all three flags are
    // false, as by default, the filter matches nothing.
    return empty || (exceptional && HasException(parcel.message)) ||
           (contentful && HasContent(parcel.message));
}

MessageLog::MessageLog(const TagTree& settings, const std::unique_ptr<diag::log::Logger>& logger)
    : directory_(bits::fs::CoercePath(FetchOr<const_string>(settings, "Directory", "log"))),
      format_(CoerceDocFormat(FetchOr<const_string>(settings, "Format", "Yaml")))
{
    for (const auto& filter : FindOr(settings, "Filters"))
        filters_.emplace_back(filter.tree, logger);
}

void MessageLog::Write(const Parcel& parcel, bool isExpired, const ObjectTree& objects)
{
    if (std::none_of(filters_.begin(), filters_.end(),
                     [&](const Filter& filter) { return filter.Matches(parcel, isExpired); }))
        return;
    // Numbers start at 1 in each MessageLog, so a new log with the same directory and format
    // overwrites the files of an earlier one.
    const std::string name = bits::str::CoerceFmt("router-{}.{}", ++fileNumber_, CoerceDocExtension(format_));
    if (!directory_.empty())
        boost::filesystem::create_directories(directory_);
    // In place, and without waiting for the disk: the log isn't worth a pause of the process.
    const std::string& document = Fetch<DocSerializer>(objects).Save(parcel.message, format_);
    // Opened after the serializer is done, so a message that can't be serialized leaves no empty
    // file.
    bits::fs::filebuf file(directory_ / name,
                           std::ios_base::out | std::ios_base::trunc | std::ios_base::binary);
    file.write(document);
    file.flush();
}

} // namespace orvan::rt::comm
