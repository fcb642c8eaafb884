#pragma once

#include "runtime/model/data/object.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <boost/filesystem/path.hpp>

#include <cstdint>
#include <iosfwd>
#include <memory>

namespace orvan::rt::diag::log
{

namespace args
{

enum class Open
{
    Append,
    Truncate,
};

enum class Buffer
{
    Record, ///< flushed after every record
    Stream,
};

} // namespace args

/// What a process or thread is doing while it logs. Filters have a threshold for each.
enum class Workload
{
    Inert,
    Reactive,
    Impulse,
};

/// The logging of a process: its sinks, its filters and the makers of its loggers. There is one at a time.
///
/// Loggers may be made, and workloads set, on any thread. All else belongs to the thread that boots the
/// process.
class LoggingController
{
public:
    virtual ~LoggingController() = default;

    /// Logs to one file and nowhere else. If it can't be opened, a file in the temporary folder takes its
    /// place, or else the standard log stream.
    virtual void Bootstrap(const boost::filesystem::path& file, Severity severity, args::Open open,
                           args::Buffer buffer, std::int64_t fileBuffer) = 0;
    /// Logs to one stream, which must outlive the sink, and nowhere else.
    virtual void Bootstrap(std::ostream& stream, Severity severity, args::Buffer buffer) = 0;

    /// Replaces all sinks and filters by the configured ones. What was there stays if that fails.
    virtual void Setup(const TagTree& configuration, std::uint32_t runNumber) = 0;

    virtual std::unique_ptr<Logger> CreateLogger(const const_string& category,
                                                 const const_string& channel) = 0;
    virtual std::unique_ptr<Logger> CreateLockedLogger(const const_string& category,
                                                       const const_string& channel) = 0;
    /// A logger for a component that strangers can make write. Those of a category write a thousand records
    /// of the severity and above at once, and then one every ten seconds. What is more becomes Debug, and
    /// what is long is cut.
    virtual std::unique_ptr<Logger> CreateLimitedLogger(const const_string& category,
                                                        const const_string& channel,
                                                        Severity lowest = Severity::Warning) = 0;

    virtual void SetWorkload(Workload workload) = 0;
    /// Takes precedence over the process's workload on the calling thread.
    virtual void SetThreadWorkload(Workload workload) = 0;
    virtual void ClearThreadWorkload() = 0;

    /// A logger whose channel is its owner's address, which tells components of one kind apart.
    std::unique_ptr<Logger> CreateLoggerFor(const void* owner, const const_string& category)
    {
        return CreateLogger(category, bits::str::Coerce<const_string>(owner));
    }

    std::unique_ptr<Logger> CreateLimitedLoggerFor(const void* owner, const const_string& category,
                                                   Severity lowest = Severity::Warning)
    {
        return CreateLimitedLogger(category, bits::str::Coerce<const_string>(owner), lowest);
    }

    std::unique_ptr<Logger> CreateLockedLoggerFor(const void* owner, const const_string& category)
    {
        return CreateLockedLogger(category, bits::str::Coerce<const_string>(owner));
    }
};

std::unique_ptr<LoggingController> CreateLoggingController();

/// Writes the exception being handled, if there is a logger.
void LogCurrentException(const std::unique_ptr<Logger>& logger,
                         diag::args::Propagation propagation = diag::args::Propagation::Suppress);
/// The same of a given error.
void LogException(const std::unique_ptr<Logger>& logger, const boost::exception& error,
                  diag::args::Propagation propagation = diag::args::Propagation::Suppress);
void LogException(const std::unique_ptr<Logger>& logger, const std::exception& error,
                  diag::args::Propagation propagation = diag::args::Propagation::Suppress);

} // namespace orvan::rt::diag::log

namespace orvan::rt::bits::ttree
{

template <>
struct RegistryPath<diag::log::LoggingController>
{
    static constexpr auto kPath = Tag("Runtime") / "Diagnostics" / "Logging" / "Controller";
};

} // namespace orvan::rt::bits::ttree
