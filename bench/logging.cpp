/*
 * Times what a log call costs: turning an integer into text, a record that the severity drops, a
 * record that is written, and the same message through Boost.Log as a yardstick. The record
 * benchmarks set up their logging ahead of the loop, log one short message with a number per
 * iteration, and remove their file at the end. They share one path in the temporary folder, so
 * they must not run at the same time.
 */
#include "runtime/model/diagnostics/logging.hpp"

#include <benchmark/benchmark.h>
#include <boost/filesystem/operations.hpp>
#include <boost/log/attributes/clock.hpp>
#include <boost/log/attributes/current_thread_id.hpp>
#include <boost/log/core.hpp>
#include <boost/log/expressions.hpp>
#include <boost/log/sinks/sync_frontend.hpp>
#include <boost/log/sinks/text_file_backend.hpp>
#include <boost/log/sources/record_ostream.hpp>
#include <boost/log/sources/severity_channel_logger.hpp>
#include <boost/log/support/date_time.hpp>

using namespace orvan;
using namespace orvan::rt::diag::log;

namespace
{

const boost::filesystem::path kFile = boost::filesystem::temp_directory_path() / "kelvor-bench.log";

void FormatInteger(benchmark::State& state)
{
    int value = 123456;
    std::string text;
    for (auto _ : state)
    {
        // Makes the compiler take the value as unknown, as it could otherwise prepare the text
        // once for all iterations.
        benchmark::DoNotOptimize(value);
        text.clear();
        benchmark::DoNotOptimize(rt::bits::str::CoerceTo(text, value).data());
    }
}

void WriteRecord(benchmark::State& state, Severity severity)
{
    const auto controller = CreateLoggingController();
    // The threshold is what parts the two captures below: Debug lies under Info and is dropped,
    // while Info passes and is written.
    controller->Bootstrap(kFile, Severity::Info, args::Open::Truncate, args::Buffer::Record, 512);
    const auto logger = controller->CreateLogger("Runtime.Bench", "0x0000000000000000");
    int value = 123456;
    for (auto _ : state)
    {
        benchmark::DoNotOptimize(value);
        Write(logger, severity, "Message enqueued (Count={}).", value);
    }
    boost::filesystem::remove(kFile);
}

void WriteRecordWithBoost(benchmark::State& state)
{
    namespace expr = boost::log::expressions;
    using Backend = boost::log::sinks::text_file_backend;

    // The core is shared by the whole process, so what is added to it here stays until it is taken
    // away after the loop.
    const auto core = boost::log::core::get();
    // The formatter looks up "Timestamp" and "Thread" by these names and types. "Severity" and
    // "Channel" come from the logger.
    core->add_global_attribute("Timestamp", boost::log::attributes::local_clock());
    core->add_global_attribute("Thread", boost::log::attributes::current_thread_id());
    // Flushing after each record keeps the cost of reaching the file within the time, instead of
    // letting records gather in a buffer.
    const auto backend = boost::make_shared<Backend>(boost::log::keywords::file_name = kFile,
                                                     boost::log::keywords::auto_flush = true);
    const auto sink = boost::make_shared<boost::log::sinks::synchronous_sink<Backend>>(backend);
    sink->set_formatter(
        expr::stream << expr::format_date_time<boost::posix_time::ptime>("Timestamp", "%Y-%m-%d %H:%M:%S.%f")
                     << " [" << expr::attr<boost::log::attributes::current_thread_id::value_type>("Thread")
                     << "] " << expr::attr<int>("Severity") << " " << expr::attr<std::string>("Channel")
                     << " (0x0000000000000000) > - " << expr::smessage);
    core->add_sink(sink);

    boost::log::sources::severity_channel_logger<int> logger(boost::log::keywords::channel = "Runtime.Bench");
    int value = 123456;
    for (auto _ : state)
    {
        benchmark::DoNotOptimize(value);
        BOOST_LOG_SEV(logger, 2) << "Message enqueued (Count=" << value << ").";
    }
    // Takes the sink and the attributes out of the shared core again, so that a repeated run does
    // not write each record twice.
    core->remove_sink(sink);
    core->set_global_attributes({});
    boost::filesystem::remove(kFile);
}

BENCHMARK(FormatInteger);
BENCHMARK_CAPTURE(WriteRecord, dropped, Severity::Debug);
BENCHMARK_CAPTURE(WriteRecord, written, Severity::Info);
BENCHMARK(WriteRecordWithBoost);

} // namespace
