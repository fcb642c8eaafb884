/*
 * Remembers refused pairs of sender and slot, so that a repeated refusal isn't logged again. Both
 * texts come from the message, so their length and the number of pairs are bounded.
 */
#include "runtime/model/communication/refusals.hpp"

#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"

namespace orvan::rt::comm
{

namespace log = diag::log;

void Refusals::Tell(const std::unique_ptr<log::Logger>& logger, const TagTree& request)
{
    // A stranger may have any number of names, of any length.
    constexpr std::size_t kMostTold = 1000;
    constexpr std::size_t kLongest = 200;
    const TagTree* const slot = Find(request, Tag("RemoteEndpoint") / "Slot");
    if (!slot)
        return;
    const TagTree& sender = InnermostEndpoint(FindOr(request, "LocalEndpoint"));
    const auto [place, isNew] =
        told_.emplace(Text(sender).substr(0, kLongest), Text(*slot).substr(0, kLongest));
    if (!isNew)
        return;
    log::Write(logger, log::Severity::Warning, "Request refused (Sender={},Slot={},Reason=\"{}\").",
               place->first, place->second, diag::SummarizeException());
    // Must follow the warning, which still reads `place`. After the clearing, pairs that were
    // known are told once more.
    if (told_.size() == kMostTold)
        told_.clear();
}

} // namespace orvan::rt::comm
