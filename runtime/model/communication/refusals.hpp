#pragma once

#include "runtime/bits/container/ttree/core.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <set>

namespace orvan::rt::comm
{

/// Tells the log of whoever refuses a request: once for each sender and slot.
class Refusals
{
public:
    /// Warns of the exception being handled, which is the answer to the request. A message without a slot is
    /// no request but a question, which may well be refused.
    void Tell(const std::unique_ptr<diag::log::Logger>& logger, const TagTree& request);

private:
    std::set<std::pair<std::string, std::string>> told_; ///< senders and slots
};

} // namespace orvan::rt::comm
