#pragma once

#include "runtime/model/diagnostics/logging.hpp"

#include <algorithm>
#include <mutex>
#include <ostream>
#include <streambuf>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace orvan::testing
{

/// A record without what differs between runs:
///
///     INFO Runtime.Communication.Router: Constructing Router.
inline std::string RecordOf(std::string_view line)
{
    const std::size_t severity = line.find("] ") + 2;
    const std::size_t channel = line.find(" (", severity);
    const std::size_t message = line.find(" - ", channel) + 3;
    return std::string(line.substr(severity, channel - severity)).append(": ").append(line.substr(message));
}

/// A logging controller whose records a test reads. There can be one at a time, and no other controller.
class LogCapture : private std::streambuf
{
public:
    explicit LogCapture(rt::diag::log::Severity lowest = rt::diag::log::Severity::Trace)
    {
        controller_->Bootstrap(stream_, lowest, rt::diag::log::args::Buffer::Record);
    }

    rt::diag::log::LoggingController& Controller() { return *controller_; }

    /// The lines since the last call, as they would stand in a file.
    std::vector<std::string> TakeLines()
    {
        const std::lock_guard lock(mutex_);
        return std::exchange(lines_, {});
    }

    /// The records since the last call.
    std::vector<std::string> Take()
    {
        std::vector<std::string> records = TakeLines();
        std::ranges::transform(records, records.begin(), RecordOf);
        return records;
    }

private:
    /// A record comes as one line.
    std::streamsize xsputn(const char* text, std::streamsize size) override
    {
        const std::lock_guard lock(mutex_);
        lines_.emplace_back(text, size - 1);
        return size;
    }

    std::mutex mutex_;
    std::vector<std::string> lines_;
    std::ostream stream_{this};
    const std::unique_ptr<rt::diag::log::LoggingController> controller_ =
        rt::diag::log::CreateLoggingController();
};

} // namespace orvan::testing
