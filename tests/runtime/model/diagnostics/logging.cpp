/*
 * Checks the path of a log record from a logger through the severity thresholds to the sinks, and
 * what the files hold in the end. A controller starts without sinks, gets a bootstrap file first
 * and the configured sinks with Setup, which replaces the ones before or, when it fails, leaves
 * them alone. Loggers stay usable through these changes. Only one controller can exist at a time,
 * so each test creates its own, directly or within a LogCapture. Many tests write messages of one
 * character, which Messages joins into a short string that shows what arrived and in which order.
 */
#include "runtime/model/diagnostics/logging.hpp"

#include "tests/support/full_disk.hpp"
#include "tests/support/log_capture.hpp"
#include "tests/support/scoped_variable.hpp"
#include "tests/support/temporary_folder.hpp"
#include "tests/support/tree.hpp"

#include <boost/log/sources/record_ostream.hpp>
#include <boost/log/sources/severity_logger.hpp>
#include <gmock/gmock.h>

#include <algorithm>
#include <functional>
#include <sstream>
#include <thread>

namespace orvan::rt::diag::log
{

namespace
{

using ::testing::ElementsAre;
using ::testing::EndsWith;
using testing::LogCapture;
using ::testing::MatchesRegex;
using testing::TemporaryFolder;

/// An argument that tells whether it was written.
struct Witness
{
    // Mutable, because arguments reach CoerceTo as const.
    mutable bool isWritten = false;
};

// Formatting a message gets here for each Witness in it, so the flag stays false as long as no
// text is put together.
std::string& CoerceTo(std::string& target, const Witness& witness)
{
    witness.isWritten = true;
    return target += "written";
}

/// The messages in a log file, one character each.
std::string Messages(const TemporaryFolder& folder, std::string_view file)
{
    std::istringstream lines(folder.Read(file));
    std::string messages;
    // Takes the last character of each line, so a line "... > - 4" counts as "4". No line may be
    // empty, as back() needs a character.
    for (std::string line; std::getline(lines, line);)
        messages += line.back();
    return messages;
}

// The rest follows the directory's value directly, so it has to bring its own comma, or a brace
// that gives the directory settings of its own.
TagTree Configure(const TemporaryFolder& folder, const std::string& rest)
{
    return Tree("Directory='" + folder.Path().string() + "'" + rest);
}

} // namespace

TEST(Logging, WritesOneLineForARecord)
{
    LogCapture log;
    const auto logger = log.Controller().CreateLoggerFor(&log, "Runtime.Test");
    const auto other = log.Controller().CreateLockedLogger("Other", "channel");

    Write(logger, Severity::Info, "Text (Count={}).", 3);
    // Line breaks in the format and in an argument must both come out escaped, or one record would
    // take several lines.
    Write(other, Severity::Critical, "a\r\nb{}", "\n");
    try
    {
        // An int carries no description, which leads to the fixed text expected below.
        throw 1;
    }
    catch (...)
    {
        LogCurrentException(logger);
    }
    LogException(logger, std::runtime_error("given"));

    const std::string start = "20[0-9][0-9]-[01][0-9]-[0-3][0-9] [0-2][0-9]:[0-5][0-9]:[0-5][0-9]"
                              "\\.[0-9][0-9][0-9][0-9][0-9][0-9] \\[[0-9]+\\] ";
    const std::string address = "\\(" + bits::str::Coerce<std::string>(&log) + "\\)";
    EXPECT_THAT(
        log.TakeLines(),
        ElementsAre(MatchesRegex(start + "INFO Runtime.Test " + address + " > - Text \\(Count=3\\)\\."),
                    MatchesRegex(start + "FATAL Other \\(channel\\) > - a\\\\r\\\\nb\\\\n"),
                    MatchesRegex(start + "ERROR Runtime.Test " + address +
                                 " >Exception - No diagnostic information available\\."),
                    MatchesRegex(start + "ERROR Runtime.Test .* >Exception - .*runtime_error.*given.*")));
}

TEST(Logging, MovesFromTheBootstrapLogToTheConfiguredSinks)
{
    const TemporaryFolder folder;
    const auto controller = CreateLoggingController();
    const auto logger = controller->CreateLogger("Test", "");
    // No sink exists yet, so this message is lost, and the bootstrap file doesn't get it later
    // either.
    Write(logger, Severity::Critical, "nowhere");
    controller->Bootstrap(folder.Write("boot", "0\n"), Severity::Debug, args::Open::Append,
                          args::Buffer::Record, 512);
    Write(logger, Severity::Trace, "1");
    Write(logger, Severity::Debug, "2");
    // The "0" was in the file before and is kept by Append; "1" is below the Debug threshold.
    EXPECT_EQ(Messages(folder, "boot"), "02");

    folder.Write("emptied", "0\n");
    // Both sinks take the common thresholds, but the second has its own for Inert. The number 4711
    // fills the braces in the first file name. FileBuffer=x can't be read, which is reported to
    // the bootstrap log and doesn't make Setup fail.
    controller->Setup(
        Configure(folder,
                  ", Severity{Inert=Debug, Impulse=Error}, Sinks{"
                  "TextFile{File='all-{}.log'},"
                  "TextFile{File=emptied, OpenMode=Truncate, FileBuffer=x, Severity{Inert=Warning}}}"),
        4711);
    Write(logger, Severity::Trace, "3");
    Write(logger, Severity::Debug, "4");
    Write(logger, Severity::Warning, "5");

    // Impulse has the threshold Error in both sinks, so "6" is dropped and "7" is written.
    controller->SetWorkload(Workload::Impulse);
    Write(logger, Severity::Warning, "6");
    Write(logger, Severity::Error, "7");
    // The workload of the thread goes before that of the process. Nothing is configured for
    // Reactive, and even a Trace message gets through until the thread's workload is cleared; then
    // Impulse counts again and drops "9".
    controller->SetThreadWorkload(Workload::Reactive);
    Write(logger, Severity::Trace, "8");
    controller->ClearThreadWorkload();
    Write(logger, Severity::Trace, "9");

    EXPECT_THAT(
        folder.Read("boot"),
        EndsWith(" - Setting can't be read, and has its default (Name=FileBuffer,Value=x,Default=512).\n"));
    // The full stop is the end of the report on FileBuffer. Nothing from "3" on is here, as Setup
    // has replaced the bootstrap sink.
    EXPECT_EQ(Messages(folder, "boot"), "02.");
    EXPECT_EQ(Messages(folder, "all-4711.log"), "4578");
    // "4" is missing here because this sink wants at least Warning while the workload is Inert,
    // and the old "0" went with Truncate.
    EXPECT_EQ(Messages(folder, "emptied"), "578");

    // An empty configuration has no sinks, so "A" doesn't reach the file used before.
    controller->Setup(TagTree(), 0);
    Write(logger, Severity::Critical, "A");
    EXPECT_EQ(Messages(folder, "all-4711.log"), "4578");
}

TEST(Logging, KeepsItsSinksWhenTheConfigurationIsWrong)
{
    const TemporaryFolder folder;
    LogCapture log;
    const auto logger = log.Controller().CreateLogger("Test", "");
    folder.Write("old", "content");

    // The brace stays open for the cases to add a wrong setting. All of these would truncate the
    // file, so its content shows at the end that a Setup that fails doesn't touch it.
    const std::string file = "TextFile{File=old, OpenMode=Truncate";
    // Names and values are case-sensitive, so "truncate", "info" and "inert" are wrong. The file
    // name is a format with a single argument, for which "{1}" is out of range.
    for (const auto& [rest, phrase] :
         {std::pair<std::string, std::string>("Sinks{Socket}", "invalid sink type name"),
          {"Sinks{TextFile}", "path resolution failed"},
          {"Sinks{TextFile{File='missing/file'}}", "basic_ios::clear: iostream error"},
          {"Sinks{TextFile{File='{1}'}}", "field index is out of range"},
          {"Sinks{TextFile{File=old, OpenMode=truncate}}", "open mode coercion failed"},
          {"Sinks{" + file + ", BufferMode=Line}}", "buffer mode coercion failed"},
          {"Sinks{" + file + ", Severity{Inert=info}}}", "severity coercion failed"},
          {"Sinks{" + file + "}}, Severity{inert=Info}", "workload coercion failed"}})
    {
        try
        {
            log.Controller().Setup(Configure(folder, ", " + rest), 0);
            ADD_FAILURE() << rest;
        }
        catch (const Error& error)
        {
            EXPECT_EQ(*boost::get_error_info<PhraseInfo>(error), phrase);
        }
    }

    // The sink of the capture must have outlived all the failed attempts.
    Write(logger, Severity::Info, "Still here.");
    EXPECT_THAT(log.Take(), ElementsAre("INFO Test: Still here."));
    EXPECT_EQ(folder.Read("old"), "content");
}

TEST(Logging, PutsAMessageTogetherOnlyForASinkThatWantsIt)
{
    const Witness dropped;
    const Witness written;
    // Declared outside the block, so that the logger outlives the capture and its controller and
    // can be used without them.
    std::unique_ptr<Logger> logger;
    {
        LogCapture log(Severity::Warning);
        logger = log.Controller().CreateLogger("Test", "");
        Write(logger, Severity::Info, "{}", dropped);
        Write(logger, Severity::Warning, "{}", written);
        EXPECT_THAT(log.Take(), ElementsAre("WARN Test: written"));
    }
    // Even the highest severity must not cause any formatting when no sink is left.
    Write(logger, Severity::Critical, "{}", dropped);
    EXPECT_FALSE(dropped.isWritten);
}

TEST(Logging, HasOneControllerAtATime)
{
    const auto controller = CreateLoggingController();
    EXPECT_THROW(CreateLoggingController(), ValueError);
}

TEST(Logging, BootstrapsInTheTemporaryFolderWhenItsFileCannotBeOpened)
{
    const TemporaryFolder folder;
    // Has to be set before Bootstrap looks for another place. It is destroyed before the folder it
    // points to.
    const testing::ScopedVariable variable("TMPDIR", folder.Path().c_str());
    const auto controller = CreateLoggingController();
    controller->Bootstrap(folder / "missing/file", Severity::Debug, args::Open::Append, args::Buffer::Record,
                          512);
    Write(controller->CreateLogger("Test", ""), Severity::Info, "1");
    EXPECT_EQ(Messages(folder, "orvan-domain-runtime-logging-bootstrap.log"), "1");
}

TEST(Logging, HasOnlyWholeRecordsOnceEachAfterAFullDisk)
{
    const TemporaryFolder folder;
    for (const args::Buffer buffer : {args::Buffer::Record, args::Buffer::Stream})
    {
        // Created anew for each buffer mode; the reset below must come before the next round,
        // since two controllers can't exist together.
        auto controller = CreateLoggingController();
        const auto logger = controller->CreateLogger("Test", "");
        controller->Bootstrap(folder / "log", Severity::Info, args::Open::Truncate, buffer, 512);
        {
            const testing::FullDisk disk(1000);
            for (int count = 0; count < 100; ++count)
                Write(logger, Severity::Info, "{}", count);
        }
        // Written when the disk object is gone, so it shows that the sink recovers.
        Write(logger, Severity::Info, "100");
        // Ends the controller before the file is read, as records may still be in a buffer.
        controller.reset();

        std::istringstream lines(folder.Read("log"));
        std::vector<int> messages;
        for (std::string line; std::getline(lines, line);)
        {
            // Excluding ">" from the start rejects a line in which a torn record is followed by
            // another one.
            EXPECT_THAT(line, MatchesRegex("[^>]* INFO Test \\(\\) > - [0-9]+"));
            messages.push_back(std::stoi(line.substr(line.rfind(' '))));
        }
        EXPECT_GT(messages.size(), 10u);
        EXPECT_EQ(messages.back(), 100);
        // Looks for a neighbour that isn't greater, so finding none means that the numbers
        // strictly rise. Gaps are allowed: 12, 13, 100 passes, but 12, 12, 100 doesn't.
        EXPECT_EQ(std::ranges::adjacent_find(messages, std::greater_equal()), messages.end());
    }
}

TEST(Logging, WritesWhatOtherUsersOfTheCoreLog)
{
    LogCapture log;
    // This logger sets only a severity, so the category and channel in the line stay empty.
    boost::log::sources::severity_logger<Severity> bare;
    BOOST_LOG_SEV(bare, Severity::Error) << "Text.";
    // A severity without a name is written as its number.
    BOOST_LOG_SEV(bare, Severity(17)) << "Text.";
    EXPECT_THAT(log.TakeLines(),
                ElementsAre(EndsWith("] ERROR  () > - Text."), EndsWith("] 17  () > - Text.")));
}

TEST(Logging, PurgesWhatNobodyUses)
{
    const TemporaryFolder folder;
    folder.Write("old", "");
    create_directory(folder / "folder");
    folder.Write("folder/kept", "");
    const auto controller = CreateLoggingController();
    const auto logger = controller->CreateLogger("Test", "");
    controller->Bootstrap(folder / "boot", Severity::Info, args::Open::Append, args::Buffer::Record, 512);

    const TagTree purge = Configure(folder, "{Purge=false}, Sinks{TextFile{File=new}}");
    controller->Setup(purge, 0);
    Write(logger, Severity::Info, "1");
    EXPECT_FALSE(exists(folder / "old"));
    // The bootstrap file was still in use when this Setup began, so it goes only with the second
    // one. Folders and what they hold are left alone.
    EXPECT_TRUE(exists(folder / "boot"));
    EXPECT_TRUE(exists(folder / "folder/kept"));

    controller->Setup(purge, 0);
    Write(logger, Severity::Info, "2");
    EXPECT_FALSE(exists(folder / "boot"));
    // The second Setup opens the same file again and must keep the first message.
    EXPECT_EQ(Messages(folder, "new"), "12");
}

TEST(Logging, ServesSeveralThreads)
{
    LogCapture log;
    const auto logger = log.Controller().CreateLockedLogger("Test", "");
    const auto writeMany = [&]
    {
        for (int count = 0; count < 100; ++count)
            Write(logger, Severity::Info, "Text.");
    };
    {
        // Both threads join at the end of the block, so all 200 messages are there when they are
        // taken. Meanwhile the workload changes, which must neither lose nor damage a message.
        const std::jthread first(writeMany);
        const std::jthread second(writeMany);
        log.Controller().SetWorkload(Workload::Reactive);
    }
    EXPECT_THAT(log.Take(), ::testing::AllOf(::testing::SizeIs(200), ::testing::Each("INFO Test: Text.")));
}

} // namespace orvan::rt::diag::log
