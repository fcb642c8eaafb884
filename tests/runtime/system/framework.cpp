/*
 * Boots root frameworks from small documents in a temporary folder and checks what they log, what
 * they hold and how they run their peers. Boot turns a tree into the binary document that
 * CreateRootFramework takes; Bootstrap names a log file and a configuration file in the folder,
 * and BootWith writes the latter before it boots. Scripted peers append their polls and teardown
 * steps to the fixture's events_, so that one list shows the order across several peers. Records
 * reads a log file back, so that whole records can be compared.
 */
#include "runtime/system/framework.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "runtime/system/peer.hpp"
#include "tests/support/log_capture.hpp"
#include "tests/support/temporary_folder.hpp"
#include "tests/support/tree.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>
#include <stdexcept>

namespace orvan::rt
{

using exec::PollStatus;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

namespace
{

std::unique_ptr<Framework> Boot(const TagTree& bootstrap)
{
    return CreateRootFramework(CreateDocSerializer()->Save(bootstrap, DocFormat::Binary));
}

/// Returns each status once, and writes down what happens to it.
class ScriptedPeer : public Peer
{
public:
    ScriptedPeer(std::string name, std::vector<PollStatus> script, std::vector<std::string>& events)
        : name_(std::move(name)), script_(std::move(script)), events_(events)
    {
    }

    // Three marks tell the stages apart: the bare name is a poll, "-" is Deconstruct and "~" is
    // the destruction.
    ~ScriptedPeer() override { events_.push_back("~" + name_); }

    void Deconstruct() override { events_.push_back("-" + name_); }

    PollStatus Poll() override
    {
        events_.push_back(name_);
        // Throws std::out_of_range once the script is used up, so a peer that is polled too often
        // makes the test fail. The name is written first, so even that poll shows in the events.
        return script_.at(next_++);
    }

private:
    const std::string name_;
    const std::vector<PollStatus> script_;
    std::size_t next_ = 0;
    // Refers to the fixture's list, which has to outlive the peer because the destructor still
    // writes to it.
    std::vector<std::string>& events_;
};

/// Boots from files in a folder, and logs to another one there.
class FrameworkTest : public ::testing::Test
{
protected:
    /// Boots with a configuration that is written as YAML.
    std::unique_ptr<Framework> BootWith(std::string_view configuration)
    {
        // Has to come before the boot, since the bootstrap tree holds only the path and the
        // framework reads the file while it boots.
        folder_.Write("configuration.yaml", configuration);
        return Boot(Bootstrap());
    }

    TagTree Bootstrap() const
    {
        TagTree tree;
        DocComposer{tree}(Dotted("Runtime.Bootstrap.Logging"), (folder_ / "boot.log").string())(
            Dotted("Runtime.Bootstrap.Configuration"), (folder_ / "configuration.yaml").string());
        return tree;
    }

    void Add(Framework& framework, const char* name, std::vector<PollStatus> script)
    {
        // The factory captures the script by reference and moves it out, so it can run only once,
        // and only before Add returns.
        framework.RegisterPeer([&](ObjectTree&)
                               { return std::make_unique<ScriptedPeer>(name, std::move(script), events_); });
    }

    // Reads the whole file again on each call, also while a framework still logs to it. Nothing is
    // used up, so tests look at back() for the newest record.
    std::vector<std::string> Records(std::string_view file) const
    {
        std::istringstream lines(folder_.Read(file));
        std::vector<std::string> records;
        for (std::string line; std::getline(lines, line);)
            records.push_back(testing::RecordOf(line));
        return records;
    }

    /// The settings that send all further records to "run.log".
    std::string LoggingTo() const
    {
        // The single quotes keep YAML from reading backslashes in a path as escapes. The text ends
        // in a line break so that a caller can append more top-level keys, such as "Other: 1".
        return "Runtime: {Diagnostics: {Logging: {Directory: '" + folder_.Path().string() +
               "', Sinks: {TextFile: {File: run.log}}}}}\n";
    }

    const testing::TemporaryFolder folder_;
    std::vector<std::string> events_;
};

} // namespace

TEST_F(FrameworkTest, BootsFromItsDocumentsAndLogsWhereTheySay)
{
    std::unique_ptr<Framework> framework = BootWith(LoggingTo() + "Other: 1\n");
    const auto& configuration = Fetch<TagTree>(framework->Objects());
    // The registry holds one tree merged from both documents: this path comes from the bootstrap
    // tree, the sinks and Other come from the configuration file.
    EXPECT_TRUE(Find(configuration, Dotted("Runtime.Bootstrap.Logging")));
    EXPECT_TRUE(Find(configuration, Dotted("Runtime.Diagnostics.Logging.Sinks")));
    EXPECT_EQ(Fetch<int>(configuration, "Other"), 1);
    EXPECT_NO_THROW(Fetch<DocSerializer>(framework->Objects()));
    // Destroyed here so that the Shutdown record is written before the files are read.
    framework.reset();

    // The boot log gets the records up to the setup of the configured sinks. From then on run.log
    // gets them, and no record stands in both.
    EXPECT_THAT(Records("boot.log"),
                ElementsAre("INFO Runtime.System.RootFramework: Bootstraping System.",
                            "INFO Runtime.System.RootFramework: Configuration setup.",
                            "INFO Runtime.System.RootFramework: Logging Controller setup."));
    EXPECT_THAT(Records("run.log"),
                ElementsAre("INFO Runtime.System.RootFramework: Document Serializer setup.",
                            "INFO Runtime.System.RootFramework: Bootstraping complete.",
                            "INFO Runtime.System.RootFramework: Shutdown."));
}

TEST_F(FrameworkTest, NumbersItsLogFilesAndWarnsOfAnEmptyConfiguration)
{
    TagTree bootstrap;
    MergeAssign(bootstrap, Dotted("Runtime.Bootstrap.Logging"), (folder_ / "boot-{}.log").string());
    // The framework is a temporary that is gone at the end of this statement. A bootstrap tree
    // that names no configuration is accepted.
    Boot(bootstrap);
    // Has to be fatal: the next statement dereferences the first entry of the folder, which an
    // empty folder doesn't have.
    ASSERT_EQ(std::distance(boost::filesystem::directory_iterator(folder_.Path()), {}), 1);
    const std::string name =
        boost::filesystem::directory_iterator(folder_.Path())->path().filename().string();
    EXPECT_THAT(name, ::testing::MatchesRegex("boot-[0-9]{1,6}.log"));

    // Without a file, the standard log stream gets it all.
    ::testing::internal::CaptureStderr();
    Boot(TagTree());
    EXPECT_THAT(::testing::internal::GetCapturedStderr(), HasSubstr("Configuration is empty."));
}

TEST_F(FrameworkTest, WarnsWhereItHasBootedIfItHasNoSinks)
{
    // Each text misses Runtime.Diagnostics.Logging.Sinks.Console by one step: a misspelt key on
    // each of three levels, and at last a plain text where Sinks needs a child.
    for (const std::string settings :
         {"{Diagnostic: {Logging: {Sinks: {Console: }}}}", "{Diagnostics: {Loging: {Sinks: {Console: }}}}",
          "{Diagnostics: {Logging: {Sink: {Console: }}}}", "{Diagnostics: {Logging: {Sinks: Console}}}"})
    {
        const std::unique_ptr<Framework> framework = BootWith("Runtime: " + settings);
        // Creates the runtime's real peer, not a scripted one. No sink has taken over, so boot.log
        // is still being written and its last record is the warning.
        framework->RegisterPeer(CreatePeer);
        EXPECT_THAT(Records("boot.log").back(), ::testing::MatchesRegex("WARN .* has no effect.*"))
            << settings;
    }
}

TEST_F(FrameworkTest, LogsWhyItCannotBoot)
{
    // The three texts fail at different stages: a key given twice, text that is no valid YAML, and
    // a valid document that names an unknown sink.
    const struct
    {
        const char* configuration;
        const char* reason;
    } cases[] = {
        {"Runtime: {}\nRuntime: {}", "fail to combine trees"},
        {"Runtime: [", "yaml"},
        {"Runtime: {Diagnostics: {Logging: {Sinks: {Radio: {}}}}}", "invalid sink type name"},
    };

    for (const auto& [configuration, reason] : cases)
    {
        // The exception leaves the boot, yet its reason is on file, because the boot log is set up
        // before the configuration is read.
        EXPECT_ANY_THROW(BootWith(configuration)) << reason;
        EXPECT_THAT(Records("boot.log").back(),
                    AllOf(StartsWith("ERROR Runtime.System.RootFramework: "), HasSubstr(reason)));
    }

    // The bootstrap tree still names the file. A named file that is missing is an error, unlike a
    // bootstrap tree that names none.
    boost::filesystem::remove(folder_ / "configuration.yaml");
    EXPECT_THROW(Boot(Bootstrap()), diag::IoError);
    EXPECT_THAT(Records("boot.log").back(), HasSubstr("configuration.yaml"));
}

TEST_F(FrameworkTest, PollsItsPeersUntilOneHasStopped)
{
    const std::unique_ptr<Framework> framework = BootWith("{}");
    Add(*framework, "a", {PollStatus::MoreWork, PollStatus::Idle});
    Add(*framework, "b", {PollStatus::Idle, PollStatus::Stopped});
    Add(*framework, "c", {PollStatus::Idle});
    framework->Run();
    // The first round polls all three. In the second, "b" returns Stopped and "c" isn't polled
    // again, so one entry is enough for its script. Peers are then deconstructed in reverse order
    // of registration and destroyed in the order of registration, all before Run returns.
    EXPECT_THAT(events_, ElementsAre("a", "b", "c", "a", "b", "-c", "-b", "-a", "~a", "~b", "~c"));

    // The peers are gone already, so this call finds nothing to do and the count stays at the 11
    // events above.
    framework->DeconstructPeers();
    EXPECT_EQ(events_.size(), 11u);
}

TEST_F(FrameworkTest, MayBeAskedToTakeItsPeersDownByOneOfThem)
{
    /// Wants everything to end, as who loses a connection may, also when it ends already.
    struct Ender : Peer
    {
        explicit Ender(Framework& owner) : framework(owner) {}

        // Calls back into the framework that is calling this very method, so DeconstructPeers has
        // to bear being entered again without endless recursion.
        void Deconstruct() override { framework.DeconstructPeers(); }

        PollStatus Poll() override
        {
            framework.DeconstructPeers();
            // The status doesn't ask for a stop. Run has to end because the peers were taken down;
            // another poll of "a" would run past its script.
            return PollStatus::Idle;
        }

        Framework& framework;
    };

    const std::unique_ptr<Framework> framework = BootWith("{}");
    Add(*framework, "a", {PollStatus::Idle});
    framework->RegisterPeer([&](ObjectTree&) { return std::make_unique<Ender>(*framework); });
    framework->Run();
    EXPECT_THAT(events_, ElementsAre("a", "-a", "~a"));
}

TEST_F(FrameworkTest, SleepsOnlyWhenThereIsNothingToDo)
{
    const auto run = [&](std::vector<PollStatus> script)
    {
        const std::unique_ptr<Framework> framework =
            BootWith("Runtime: {System: {PollingPeriod: {Milliseconds: 20}}}");
        Add(*framework, "", std::move(script));
        // The clock starts after booting and registering, so only Run is measured.
        const auto start = std::chrono::steady_clock::now();
        framework->Run();
        return std::chrono::steady_clock::now() - start;
    };
    using std::chrono::milliseconds;
    // Two Idle polls put Run to sleep for 20 ms each, which makes at least 40 ms.
    EXPECT_GE(run({PollStatus::MoreWork, PollStatus::Idle, PollStatus::Idle, PollStatus::Stopped}),
              milliseconds(40));
    // A sleep after each of the 1000 MoreWork polls would take 1000 * 20 ms = 20 s. Staying below
    // that shows that busy rounds don't all sleep, and leaves a slow machine plenty of time.
    std::vector<PollStatus> busy(1000, PollStatus::MoreWork);
    busy.push_back(PollStatus::Stopped);
    EXPECT_LT(run(busy), milliseconds(20'000));
}

TEST_F(FrameworkTest, LogsAndPassesOnTheFailuresOfItsPeers)
{
    const std::unique_ptr<Framework> framework = BootWith(LoggingTo());
    // A null factory is an empty std::function, which throws when it is called. A factory that
    // runs but returns null is another error, with a record of its own.
    EXPECT_THROW(framework->RegisterPeer(nullptr), std::bad_function_call);
    EXPECT_THROW(framework->RegisterPeer([](ObjectTree&) { return nullptr; }), diag::ValueError);
    EXPECT_THAT(Records("run.log").back(), HasSubstr("peer factory returned no peer"));

    Add(*framework, "a", {});
    EXPECT_THROW(framework->Run(), std::out_of_range);
    EXPECT_THAT(Records("run.log").back(), StartsWith("ERROR Runtime.System.RootFramework: "));
    // The poll is the only event: Run lets the exception out without deconstructing or destroying
    // the peer.
    EXPECT_THAT(events_, ElementsAre("a"));
}

TEST_F(FrameworkTest, ASubFrameworkFindsWhatItsParentHas)
{
    const std::unique_ptr<Framework> root = BootWith(LoggingTo());
    std::unique_ptr<Framework> sub = CreateSubFramework(root->Objects(), Tree("own=1"));
    // Compares addresses, not contents: what the sub-framework lacks is found in its parent, and
    // isn't created a second time.
    EXPECT_EQ(&Fetch<DocSerializer>(sub->Objects()), &Fetch<DocSerializer>(root->Objects()));
    EXPECT_EQ(&Fetch<ObjectTree>(sub->Objects()), &root->Objects());
    EXPECT_EQ(Fetch<TagTree>(sub->Objects()), Tree("own=1"));
    EXPECT_NE(Fetch<TagTree>(root->Objects()), Tree("own=1"));
    // Ends before the root does, so its last record still reaches the log that the root has set
    // up.
    sub.reset();
    EXPECT_EQ(Records("run.log").back(), "INFO Runtime.System.SubFramework: Shutdown.");
}

} // namespace orvan::rt
