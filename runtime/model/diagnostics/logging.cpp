/*
 * Writes log records through the Boost.Log core to files, the console or a given stream. A logger
 * first checks the severity against `wanted`, then opens a record with the core, which asks the
 * sinks whether they take it; a Sink decides by its own thresholds, makes one line of the record
 * and writes or gathers it. The controller creates the loggers, sets the workload that selects the
 * threshold, and swaps whole sets of sinks, keeping `wanted` in step with them. Workloads,
 * `wanted` and the core's attributes belong to the process and are shared by its threads, except
 * for a thread's own workload.
 */
#include "runtime/model/diagnostics/logging.hpp"

#include "runtime/bits/os/thread.hpp"
#include "runtime/bits/storage/filesystem/file_hold.hpp"
#include "runtime/bits/storage/filesystem/file_stream.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"
#include "runtime/model/diagnostics/settings.hpp"

#include <boost/date_time/posix_time/posix_time_types.hpp>
#include <boost/filesystem/directory.hpp>
#include <boost/filesystem/operations.hpp>
#include <boost/log/attributes/clock.hpp>
#include <boost/log/attributes/constant.hpp>
#include <boost/log/attributes/function.hpp>
#include <boost/log/attributes/named_scope.hpp>
#include <boost/log/attributes/value_extraction.hpp>
#include <boost/log/core/core.hpp>
#include <boost/log/sinks/sink.hpp>
#include <boost/log/sources/severity_logger.hpp>
#include <boost/smart_ptr/make_shared_object.hpp>

#include <algorithm>
#include <array>
#include <atomic>
#include <cassert>
#include <cstdio>
#include <iostream>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

namespace orvan::rt::diag::log
{

namespace
{

namespace attributes = boost::log::attributes;
namespace fs = bits::fs;

// Loggers and the controller store values under these names, and the sinks look them up again. The
// type extracted there must be the one stored, or the value counts as absent.
const boost::log::attribute_name kTimestamp("Timestamp");
const boost::log::attribute_name kThread("Thread");
const boost::log::attribute_name kScope("Scope");
const boost::log::attribute_name kSeverity("Severity");
const boost::log::attribute_name kCategory("Category");
const boost::log::attribute_name kChannel("Channel");
const boost::log::attribute_name kMessage("Message");

/// A threshold above all severities.
constexpr auto kDisable = Severity(6);

// "Disable" is a threshold for the configuration, not a severity to log with: it shuts out a
// workload altogether.
constexpr NamedValue<Severity> kSeverities[] = {{"Trace", Severity::Trace}, {"Debug", Severity::Debug},
                                                {"Info", Severity::Info},   {"Warning", Severity::Warning},
                                                {"Error", Severity::Error}, {"Critical", Severity::Critical},
                                                {"Disable", kDisable}};
constexpr NamedValue<Workload> kWorkloads[] = {
    {"Inert", Workload::Inert}, {"Reactive", Workload::Reactive}, {"Impulse", Workload::Impulse}};
constexpr NamedValue<args::Open> kOpenModes[] = {{"Append", args::Open::Append},
                                                 {"Truncate", args::Open::Truncate}};
constexpr NamedValue<args::Buffer> kBufferModes[] = {{"Record", args::Buffer::Record},
                                                     {"Stream", args::Buffer::Stream}};

/// The lowest severity that passes, for each workload.
using Thresholds = std::array<Severity, std::size(kWorkloads)>;

// A workload that isn't named keeps the zero value, Trace, and lets everything pass. With only
// "Reactive" set to "Warning", Reactive starts at Warning and the other two at Trace. An unknown
// workload or severity raises an error.
Thresholds ReadThresholds(const TagTree& settings)
{
    Thresholds thresholds{};
    for (const auto& [tag, setting] : settings)
    {
        const Severity severity = CoerceName(Text(setting), kSeverities, "severity coercion failed");
        const Workload workload = CoerceName(tag, kWorkloads, "workload coercion failed");
        thresholds[static_cast<std::size_t>(workload)] = severity;
    }
    return thresholds;
}

// Holds for threads that have set no workload of their own.
std::atomic<Workload> processWorkload = Workload::Inert;
thread_local std::optional<Workload> threadWorkload;

std::size_t CurrentWorkload()
{
    // Relaxed order is enough, as no other data is published through the workload. The result
    // indexes Thresholds and `wanted`, so the values of Workload must run from zero without gaps.
    const auto workload =
        static_cast<std::size_t>(threadWorkload.value_or(processWorkload.load(std::memory_order_relaxed)));
    assert(workload < std::size(kWorkloads));
    return workload;
}

/// What passes at least one sink. Loggers ask here first, as opening a record only to drop it is slow.
std::array<std::atomic<Severity>, std::size(kWorkloads)> wanted = {kDisable, kDisable, kDisable};

// If the lowest threshold among the sinks is Warning (3) for this workload, Info (2) is turned
// down here and Error (4) goes on. With kDisable (6) none of the named severities passes.
bool IsWanted(Severity severity)
{
    return severity >= wanted[CurrentWorkload()].load(std::memory_order_relaxed);
}

void Append(std::string& line, const boost::posix_time::ptime& time)
{
    const boost::gregorian::date::ymd_type date = time.date().year_month_day();
    const boost::posix_time::time_duration clock = time.time_of_day();
    char text[64];
    // snprintf returns the full length even if it had to cut the text, so the buffer must have
    // room for the whole; the usual form takes 26 characters. Taking the microseconds from the
    // total makes the fraction independent of the clock's tick: 1.00025 seconds end in
    // "01.000250".
    line.append(text, std::snprintf(text, sizeof(text), "%04d-%02d-%02d %02d:%02d:%02d.%06d", int(date.year),
                                    int(date.month), int(date.day), int(clock.hours()), int(clock.minutes()),
                                    int(clock.seconds()), int(clock.total_microseconds() % 1'000'000)));
}

void Append(std::string& line, const attributes::named_scope_list& scopes)
{
    // Empty before the first scope only, so two scopes give "A->B" and none gives nothing.
    const char* separator = "";
    for (const attributes::named_scope_entry& scope : scopes)
    {
        line.append(separator).append(scope.scope_name.c_str());
        separator = "->";
    }
}

/// Keeps a message of several lines on one.
void Append(std::string& line, const std::string& message)
{
    for (const char character : message)
    {
        if (character == '\r')
            line += "\\r";
        else if (character == '\n')
            line += "\\n";
        else
            line += character;
    }
}

// The names stand in the order of Severity, and Critical is shown as FATAL. A value outside them
// is written as its number, so a stray 9 gives "9".
void Append(std::string& line, Severity severity)
{
    constexpr const char* kNames[] = {"TRACE", "DEBUG", "INFO", "WARN", "ERROR", "FATAL"};
    const int number = static_cast<int>(severity);
    if (number >= 0 && number < std::ssize(kNames))
        line += kNames[number];
    else
        bits::str::CoerceTo(line, number);
}

void Append(std::string& line, std::uint32_t thread)
{
    bits::str::CoerceTo(line, thread);
}

void Append(std::string& line, const const_string& name)
{
    line += name;
}

/// Other users of the core may have made the record without the value.
template <typename Value>
void AppendValue(std::string& line, const boost::log::record_view& record,
                 const boost::log::attribute_name& name)
{
    if (const auto value = record[name].extract<Value>())
        Append(line, *value);
}

// Makes a line such as "(time) [17] WARN Runtime (Tcp) >A->B - text". The punctuation is written
// even where a value is absent, so the fields keep their places.
void AppendRecord(std::string& line, const boost::log::record_view& record)
{
    AppendValue<boost::posix_time::ptime>(line, record, kTimestamp);
    line += " [";
    AppendValue<std::uint32_t>(line, record, kThread);
    line += "] ";
    AppendValue<Severity>(line, record, kSeverity);
    line += ' ';
    AppendValue<const_string>(line, record, kCategory);
    line += " (";
    AppendValue<const_string>(line, record, kChannel);
    line += ") >";
    AppendValue<attributes::named_scope_list>(line, record, kScope);
    line += " - ";
    AppendValue<std::string>(line, record, kMessage);
    line += '\n';
}

/// Writes the records that reach its thresholds to a stream, one line each.
///
/// What the stream doesn't take, as on a full disk, is no matter of the code that logs. The rest of the line
/// is written as soon as there is room again, and records are lost as a whole until then.
class Sink final : public boost::log::sinks::sink
{
public:
    /// With Buffer::Stream it writes whenever it has gathered more than `bufferSize` bytes.
    Sink(std::shared_ptr<std::ostream> stream, args::Buffer buffer, std::int64_t bufferSize,
         const Thresholds& thresholds)
        : sink(false),
          stream_(std::move(stream)),
          buffer_(buffer),
          bufferSize_(bufferSize),
          thresholds_(thresholds)
    {
    }

    // Lines still gathered under Buffer::Stream go out here. No lock is taken, as nobody else may
    // use the sink once it is being destroyed.
    ~Sink() override { WriteOut(); }

    const Thresholds& GetThresholds() const { return thresholds_; }

    // The core asks this while the record is being opened, on the thread that logs, so that
    // thread's workload applies.
    bool will_consume(const boost::log::attribute_value_set& values) override
    {
        // Records of other users of the core may have no severity.
        const auto severity = values[kSeverity].extract<Severity>();
        return severity && *severity >= thresholds_[CurrentWorkload()];
    }

    // Several threads may log at once, so the lock covers the shared buffers and the stream, and
    // lines don't mix.
    void consume(const boost::log::record_view& record) override
    {
        const std::lock_guard lock(mutex_);
        // The rest of an earlier line must go out first. If it still can't, this record is dropped
        // as a whole, so that no line starts in the middle of another.
        if (isStuck_ && !WriteOut())
            return;
        // The line is put together apart from gathered_, so an exception on the way leaves no half
        // line there. As a member it keeps its memory from record to record.
        line_.clear();
        AppendRecord(line_, record);
        gathered_ += line_;
        // With a bufferSize_ of 4096, 4000 gathered bytes and a line of 100 make 4100, and all of
        // them are written at once. A size of 0 writes after each record.
        if (buffer_ == args::Buffer::Record || std::ssize(gathered_) > bufferSize_)
            WriteOut();
        // Passes on what the stream buffer itself may hold, so that each record gets out before
        // the next one. Buffer::Stream leaves this to flush.
        if (buffer_ == args::Buffer::Record)
            stream_->rdbuf()->pubsync();
    }

    void flush() override
    {
        const std::lock_guard lock(mutex_);
        WriteOut();
        stream_->rdbuf()->pubsync();
    }

private:
    /// Writes past the stream's state, so that one failure isn't the end.
    bool WriteOut()
    {
        // sputn tells how many characters were taken, and just those are erased. If 60 of 100 go
        // out, the other 40 stay at the front for the next try and the sink is stuck until they
        // are gone. Except in the destructor, callers hold mutex_.
        if (!gathered_.empty())
            gathered_.erase(0, stream_->rdbuf()->sputn(gathered_.data(), std::ssize(gathered_)));
        isStuck_ = !gathered_.empty();
        return !isStuck_;
    }

    const std::shared_ptr<std::ostream> stream_;
    const args::Buffer buffer_;
    const std::int64_t bufferSize_;
    const Thresholds thresholds_;
    std::mutex mutex_;
    std::string line_;
    // Whole lines that wait to be written or, when stuck, the rest of a line that was cut off and
    // what follows it.
    std::string gathered_;
    bool isStuck_ = false;
};

/// A stream that somebody else owns.
std::shared_ptr<std::ostream> Borrow(std::ostream& stream)
{
    // The aliasing constructor with an empty owner gives a pointer that deletes nothing. The
    // stream must therefore outlive the sinks that use it.
    return {std::shared_ptr<void>(), &stream};
}

/// The stream has no buffer: the standard one writes its content a second time after a failure.
std::shared_ptr<std::ostream> OpenFile(const boost::filesystem::path& path, std::ios_base::iostate exceptions,
                                       args::Open open)
{
    struct File
    {
        // Held before it is opened, so that no purge comes in between.
        bits::os::FileDescriptor hold;
        // Declared after the hold and so destroyed before it: the file is closed while it is still
        // held.
        fs::ofstream stream;
    };

    const auto mode = open == args::Open::Append ? std::ios_base::app : std::ios_base::trunc;
    const std::shared_ptr<File> file(
        new File{fs::HoldFile(path), {path, exceptions, mode | std::ios_base::binary, 0}});
    // Points to the stream but owns the whole File, so the hold lasts as long as anybody keeps the
    // stream.
    return {file, &file->stream};
}

/// A path in the configuration, which may name the run.
boost::filesystem::path MakePath(const const_string& format, std::uint32_t runNumber)
{
    // The number of the run takes the place of "{}": "run-{}" and 7 give "run-7".
    return fs::CoercePath(bits::str::CoerceFmt(format, runNumber));
}

// Looks at the directory itself and not below it. A missing directory raises an error from the
// iterator, while an entry whose kind can't be found out is passed over.
void Purge(const boost::filesystem::path& directory)
{
    for (const boost::filesystem::directory_entry& entry : boost::filesystem::directory_iterator(directory))
    {
        boost::system::error_code ignored;
        if (boost::filesystem::is_regular_file(entry.path(), ignored))
            fs::RemoveUnlessHeld(entry.path());
    }
}

/// An attribute of all records, as long as it lives.
class GlobalAttribute
{
public:
    GlobalAttribute(const boost::log::attribute_name& name, const boost::log::attribute& attribute)
    {
        // The core doesn't replace an attribute that is already there but reports it. Throwing
        // from the constructor also means that the destructor doesn't run, so the attribute of the
        // other owner stays.
        const auto [place, isNew] = boost::log::core::get()->add_global_attribute(name, attribute);
        if (!isNew)
            ORVAN_RAISE(ValueError, "attribute is already registered", MakeNameInfo(name.string()));
        place_ = place;
    }

    // A copy would remove the same attribute a second time.
    GlobalAttribute(const GlobalAttribute&) = delete;

    ~GlobalAttribute() { boost::log::core::get()->remove_global_attribute(place_); }

private:
    boost::log::attribute_set::iterator place_;
};

// BoostLogger decides about threads: severity_logger does no locking, severity_logger_mt does.
// Category and channel are attached once, as constants that go into each record.
template <typename BoostLogger>
class LoggerImpl final : public Logger
{
public:
    LoggerImpl(const const_string& category, const const_string& channel)
    {
        logger_.add_attribute(kCategory, attributes::constant<const_string>(category));
        logger_.add_attribute(kChannel, attributes::constant<const_string>(channel));
    }

    void Write(Severity severity, std::string_view format,
               std::initializer_list<bits::str::FormatArgument> arguments) override
    {
        if (!IsWanted(severity))
            return;
        // The record is empty if no sink takes it. The core has the last word, as `wanted` may
        // change between the check above and this line.
        boost::log::record record = logger_.open_record(boost::log::keywords::severity = severity);
        if (!record)
            return;
        // The text is formatted only now that a sink wants it. It is added after the record was
        // opened, so the sinks' filters can't see it.
        const attributes::constant<std::string> message(bits::str::Format(format, arguments));
        record.attribute_values().insert(kMessage, message.get_value());
        logger_.push_record(std::move(record));
    }

private:
    BoostLogger logger_;
};

/// Bounds how much strangers can make a process write. Any thread may ask.
class RecordBudget
{
public:
    enum class Answer
    {
        Write,
        WriteAsLast, ///< before others are left out
        Omit,
    };

    // Each record costs ten seconds, and the debt may reach 1000 times that. From a clean start
    // 1000 records pass at the same moment, the last of them as WriteAsLast, and the next is
    // omitted; after that, one more passes for every ten seconds gone by.
    Answer Ask()
    {
        constexpr std::chrono::seconds kEach(10);
        constexpr auto kAtOnce = 1000 * kEach;
        const auto now = std::chrono::steady_clock::now();
        const std::lock_guard lock(mutex_);
        // The mark is dropped only when the whole debt is paid off, so a steady flood gets one
        // WriteAsLast and not one whenever a little room appears.
        isExceeded_ = isExceeded_ && paidOff_ > now;
        // Starting from now at the earliest keeps a long silence from saving up more than the
        // usual allowance.
        const auto paidOff = std::max(paidOff_, now) + kEach;
        if (paidOff > now + kAtOnce)
            return Answer::Omit;
        paidOff_ = paidOff;
        // True if one more record at this moment would be over the limit. At the 1000th, the debt
        // of 10000 seconds plus ten exceeds 10000; at the 999th, it just reaches it.
        const bool isLast = paidOff + kEach > now + kAtOnce;
        return isLast && !std::exchange(isExceeded_, true) ? Answer::WriteAsLast : Answer::Write;
    }

private:
    std::mutex mutex_;
    /// When all that has been written is paid off.
    std::chrono::steady_clock::time_point paidOff_;
    bool isExceeded_ = false; ///< since all was paid off last
};

class LimitedLogger final : public Logger
{
public:
    LimitedLogger(const const_string& category, const const_string& channel, Severity lowest,
                  std::shared_ptr<RecordBudget> budget)
        : logger_(category, channel), lowest_(lowest), budget_(std::move(budget))
    {
    }

    void Write(Severity severity, std::string_view format,
               std::initializer_list<bits::str::FormatArgument> arguments) override
    {
        constexpr std::size_t kLongest = 4000;
        using Answer = RecordBudget::Answer;
        // Records below lowest_ aren't limited, and those that no sink wants must not use up the
        // budget. Both go to the inner logger, which drops the unwanted ones.
        if (severity < lowest_ || !IsWanted(severity))
            return logger_.Write(severity, format, arguments);
        const Answer answer = budget_->Ask();
        // An omitted record isn't lost where sinks take Debug: it is written there under that
        // severity, in full length.
        if (answer == Answer::Omit)
            return logger_.Write(Severity::Debug, format, arguments);
        std::string message = bits::str::Format(format, arguments);
        // Counted in bytes: a message of 5000 keeps its first 4000 and ends in " ...", which makes
        // 4004.
        if (message.size() > kLongest)
            message.replace(kLongest, message.npos, " ...");
        // The finished message goes in as an argument, since braces in it would otherwise be read
        // as a format.
        logger_.Write(severity, "{}", {bits::str::FormatArgument(message)});
        if (answer == Answer::WriteAsLast)
            logger_.Write(severity, "There are too many records, and most of the next ones are left out.",
                          {});
    }

private:
    // This logger does no locking, so a LimitedLogger serves one thread at a time. The budget is
    // shared with other loggers and has its own lock.
    LoggerImpl<boost::log::sources::severity_logger<Severity>> logger_;
    const Severity lowest_;
    const std::shared_ptr<RecordBudget> budget_;
};

class LoggingControllerImpl final : public LoggingController
{
public:
    LoggingControllerImpl() { processWorkload = Workload::Inert; }

    // Without sinks `wanted` goes to kDisable for each workload, so loggers that outlive the
    // controller stop at their first check. This runs before the attributes are removed from the
    // core.
    ~LoggingControllerImpl() override { Install({}); }

    void Bootstrap(const boost::filesystem::path& file, Severity severity, args::Open open,
                   args::Buffer buffer, std::int64_t fileBuffer) override
    {
        std::shared_ptr<std::ostream> stream = OpenFile(file, std::ios_base::goodbit, open);
        if (!*stream)
        {
            // The second choice if the given file can't be opened; std::clog is the third.
            stream = OpenFile(boost::filesystem::temp_directory_path() /
                                  "orvan-domain-runtime-logging-bootstrap.log",
                              std::ios_base::goodbit, open);
        }
        Bootstrap(*stream ? stream : Borrow(std::clog), severity, buffer, fileBuffer);
    }

    // The caller keeps the stream and must leave it alive until Setup has replaced the sink or the
    // controller is gone.
    void Bootstrap(std::ostream& stream, Severity severity, args::Buffer buffer) override
    {
        Bootstrap(Borrow(stream), severity, buffer, 0);
    }

    void Setup(const TagTree& configuration, std::uint32_t runNumber) override
    {
        const boost::filesystem::path directory =
            MakePath(FetchOr<const_string>(configuration, "Directory", "."), runNumber);
        const Thresholds common = ReadThresholds(FindOr(configuration, "Severity"));
        // This comes before the new files are opened, and files in use by a sink are held, so the
        // purge is meant for what earlier runs left.
        if (Find(configuration, Tag("Directory") / "Purge"))
            Purge(directory);
        // It still writes where everything went until now.
        const std::unique_ptr<Logger> logger = CreateLoggerFor(this, "Runtime.Diagnostics.Logging");

        // The new sinks are gathered here and installed only at the end. If a setting raises an
        // error, the old ones stay in place, though a purge has been done by then.
        Sinks sinks;
        for (const auto& [type, settings] : FindOr(configuration, "Sinks"))
        {
            // Everything is read before the file is opened: a wrong setting must not cost its content.
            const args::Buffer buffer = FetchNameOr(settings, "BufferMode", kBufferModes,
                                                    "buffer mode coercion failed", args::Buffer::Record);
            Thresholds thresholds = ReadThresholds(FindOr(settings, "Severity"));
            // The common thresholds are a floor that a sink can raise but not lower: common
            // Warning and the sink's Info give Warning, common Info and the sink's Error give
            // Error.
            std::ranges::transform(thresholds, common, thresholds.begin(), std::ranges::max);

            std::shared_ptr<std::ostream> stream;
            // For the console it stays 0, so even Buffer::Stream writes each line at once there,
            // only without the sync.
            std::int64_t bufferSize = 0;
            if (type == "TextFile")
            {
                bufferSize = FetchOr(logger, settings, "FileBuffer", fs::kDefaultFileBuffer);
                const args::Open open = FetchNameOr(settings, "OpenMode", kOpenModes,
                                                    "open mode coercion failed", args::Open::Append);
                // The failbit asks for an exception if the file can't be opened. A configured file
                // has no substitute, unlike that of Bootstrap.
                stream = OpenFile(directory / MakePath(Fetch<const_string>(settings, "File"), runNumber),
                                  std::ios_base::failbit, open);
            }
            else if (type == "Console")
                stream = Borrow(std::clog);
            else
                ORVAN_RAISE(ValueError, "invalid sink type name", NameInfo(type));
            sinks.push_back(boost::make_shared<Sink>(stream, buffer, bufferSize, thresholds));
        }
        Install(std::move(sinks));
    }

    std::unique_ptr<Logger> CreateLogger(const const_string& category, const const_string& channel) override
    {
        using boost::log::sources::severity_logger;
        return std::make_unique<LoggerImpl<severity_logger<Severity>>>(category, channel);
    }

    std::unique_ptr<Logger> CreateLockedLogger(const const_string& category,
                                               const const_string& channel) override
    {
        using boost::log::sources::severity_logger_mt;
        return std::make_unique<LoggerImpl<severity_logger_mt<Severity>>>(category, channel);
    }

    std::unique_ptr<Logger> CreateLimitedLogger(const const_string& category, const const_string& channel,
                                                Severity lowest) override
    {
        // Loggers of one category share one budget, whatever their channel. The map keeps it even
        // when they are gone, so making a new logger for each connection wins no new allowance; a
        // logger that outlives the controller keeps its own share of it.
        const std::lock_guard lock(budgetsMutex_);
        std::shared_ptr<RecordBudget>& budget = budgets_[std::string(category)];
        if (!budget)
            budget = std::make_shared<RecordBudget>();
        return std::make_unique<LimitedLogger>(category, channel, lowest, budget);
    }

    void SetWorkload(Workload workload) override { processWorkload = workload; }

    // Affects the calling thread alone and overrides the workload of the process until
    // ClearThreadWorkload is called on the same thread.
    void SetThreadWorkload(Workload workload) override { threadWorkload = workload; }

    void ClearThreadWorkload() override { threadWorkload.reset(); }

private:
    using Sinks = std::vector<boost::shared_ptr<Sink>>;

    void Bootstrap(std::shared_ptr<std::ostream> stream, Severity severity, args::Buffer buffer,
                   std::int64_t bufferSize)
    {
        Thresholds thresholds;
        thresholds.fill(severity);
        Install({boost::make_shared<Sink>(std::move(stream), buffer, bufferSize, thresholds)});
    }

    /// Replaces the sinks. The new ones are there before the old ones go, so that no record is lost.
    void Install(Sinks sinks)
    {
        // While old and new sinks are both in the core, a record may be written by both.
        for (const boost::shared_ptr<Sink>& sink : sinks)
            core_->add_sink(sink);
        for (std::size_t workload = 0; workload < wanted.size(); ++workload)
        {
            // Takes the lowest threshold among the sinks, so Info and Error give Info, and the
            // sink with Error turns the rest down itself. An empty set leaves kDisable.
            Severity lowest = kDisable;
            for (const boost::shared_ptr<Sink>& sink : sinks)
                lowest = std::min(lowest, sink->GetThresholds()[workload]);
            wanted[workload] = lowest;
        }
        // Removes just the sinks that this controller added; others in the core are left alone.
        for (const boost::shared_ptr<Sink>& sink : sinks_)
            core_->remove_sink(sink);
        // The old sinks lose their owner here and write out what they still hold when the last
        // reference to them goes.
        sinks_ = std::move(sinks);
    }

    const boost::log::core_ptr core_ = boost::log::core::get();
    // There is one set of these for each process, and so one controller.
    const GlobalAttribute timestamp_{kTimestamp, attributes::local_clock()};
    // The function is called anew for each record, on the thread that opens it, so the number is
    // that of the thread that logs.
    const GlobalAttribute thread_{kThread, attributes::make_function(&bits::os::GetThreadId)};
    const GlobalAttribute scope_{kScope, attributes::named_scope()};
    Sinks sinks_;
    // Guards budgets_ alone, so that limited loggers may be created on several threads.
    std::mutex budgetsMutex_;
    std::map<std::string, std::shared_ptr<RecordBudget>> budgets_;
};

void WriteDescription(const std::unique_ptr<Logger>& logger, const std::string& description,
                      diag::args::Propagation propagation)
{
    try
    {
        // Lasts to the end of the try block and adds "Exception" to the scopes of this record,
        // which sets it apart in the log.
        BOOST_LOG_NAMED_SCOPE("Exception");
        // The description may contain braces, so it is passed as an argument and not as the
        // format.
        log::Write(logger, Severity::Error, "{}", description);
    }
    catch (...)
    {
        if (propagation == diag::args::Propagation::Rethrow)
            throw;
    }
}

} // namespace

std::unique_ptr<LoggingController> CreateLoggingController()
{
    return std::make_unique<LoggingControllerImpl>();
}

// Must be called while the exception is being handled. The propagation goes both to making the
// description and to writing it, so a failure in either is treated alike.
void LogCurrentException(const std::unique_ptr<Logger>& logger, diag::args::Propagation propagation)
{
    WriteDescription(logger, MakeExceptionDescription(propagation), propagation);
}

void LogException(const std::unique_ptr<Logger>& logger, const boost::exception& error,
                  diag::args::Propagation propagation)
{
    WriteDescription(logger, MakeExceptionDescription(error, propagation), propagation);
}

void LogException(const std::unique_ptr<Logger>& logger, const std::exception& error,
                  diag::args::Propagation propagation)
{
    WriteDescription(logger, MakeExceptionDescription(error, propagation), propagation);
}

} // namespace orvan::rt::diag::log
