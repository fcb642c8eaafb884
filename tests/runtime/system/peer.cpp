/*
 * Creates the runtime's peer from configurations written as tree text, and checks what it builds,
 * registers and logs, in which order, and what is left after it is taken down. The fixture puts a
 * configuration tree and a log capture into a registry; Create replaces the content of that tree
 * and hands the registry to CreatePeer. The tests then look at two things: the records taken from
 * the capture, and the registry paths that Entries lists, in some tests both before creation and
 * after the takedown. Taking records empties the capture, so a check sees only what was logged
 * since the one before.
 */
#include "runtime/system/peer.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/execution/callable_task.hpp"
#include "runtime/model/execution/proactor.hpp"
#include "runtime/model/execution/sequencer.hpp"
#include "tests/support/failure.hpp"
#include "tests/support/log_capture.hpp"
#include "tests/support/opencl_cache.hpp"
#include "tests/support/tree.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

namespace orvan::rt
{

using ::testing::ElementsAre;

namespace
{

/// A registry as a framework has it.
class PeerTest : public ::testing::Test
{
protected:
    // Both objects are registered by address, so they have to outlive the registry. That is why
    // objects_ is the last member: it is destroyed first.
    PeerTest()
    {
        Register(objects_, &configuration_);
        Register(objects_, &log_.Controller());
    }

    std::unique_ptr<Peer> Create(std::string_view configuration)
    {
        // The registry refers to this very member, so assigning a new tree is enough for
        // CreatePeer to find it, without another registration.
        configuration_ = Tree(configuration);
        return CreatePeer(objects_);
    }

    /// What the peer itself has logged since the last call.
    std::vector<std::string> Records()
    {
        constexpr std::string_view kPrefix = "INFO Runtime.System.Peer: ";
        // This also takes the warnings, the errors and the records of other loggers, which are
        // then dropped. A test that wants those has to call log_.Take() itself.
        std::vector<std::string> records = log_.Take();
        std::erase_if(records, [&](const std::string& record) { return !record.starts_with(kPrefix); });
        for (std::string& record : records)
            record.erase(0, kPrefix.size());
        return records;
    }

    testing::LogCapture log_;
    TagTree configuration_;
    ObjectTree objects_;
};

/// The paths of all entries.
std::vector<std::string> Entries(const ObjectTree& objects)
{
    std::vector<std::string> entries;
    for (const auto& [tag, child] : objects)
    {
        // A node without a payload is only a step on the way: it gives no entry, but its tag is
        // part of the paths below it.
        if (child.payload)
            entries.emplace_back(tag);
        // The inner call returns paths relative to the child, so "Configuration" found below
        // "Runtime" becomes "Runtime.Configuration".
        for (const std::string& entry : Entries(child))
            entries.push_back(std::string(tag) + "." + entry);
    }
    // Makes the result independent of the order in which things were registered, so that two lists
    // can be compared directly.
    std::ranges::sort(entries);
    return entries;
}

} // namespace

TEST_F(PeerTest, BuildsWhatIsConfiguredAndTakesItDownInReverse)
{
    const testing::OpenClCache cache;
    const std::vector<std::string> before = Entries(objects_);
    // A bare name asks for a component with its defaults. The order of the text isn't the order of
    // the build: Filesystem stands after Execution here, yet the assets directories are set up
    // before the sequencer.
    const std::unique_ptr<Peer> peer = Create(R"(
        Runtime{
            Execution{Process, Thread{Main}, Sequencer=Configuration{Ordinal=3}, Executor{Threads=2},
                      Proactor, Compute, Tbb{Threads=1}, Host},
            Filesystem{AssetsDirectory='/assets'{LocalStoreParentDirectory='/local'}},
            Communication{Router, QueueingGateway=Gateway, Tcp{Gateway}}})");

    EXPECT_THAT(Records(), ElementsAre("Exception Translator setup.", "Process Controller setup.",
                                       "Thread Controller setup.", "Assets Directories setup.",
                                       "Assets Directories configured (AssetsDirectory=/assets, "
                                       "StoreParentDirectory=/assets, LocalStoreParentDirectory=/local).",
                                       "Sequencer setup.", "Executor setup.", "Proactor setup.",
                                       "Compute setup.", "Tbb setup.", "Host setup.", "Router setup.",
                                       "Queueing Gateway setup.", "Tcp Gateway setup."));
    // Not every component has an entry. The exception translator, the process and thread
    // controllers, the host and the assets directories leave none, while Compute has four.
    // Runtime.Configuration and the logging controller come from the fixture.
    EXPECT_THAT(Entries(objects_),
                ElementsAre("Runtime.Communication.QueueingGateway", "Runtime.Communication.Router",
                            "Runtime.Communication.Tcp.Gateway", "Runtime.Configuration",
                            "Runtime.Diagnostics.Logging.Controller", "Runtime.Execution.Compute.Context",
                            "Runtime.Execution.Compute.Controller", "Runtime.Execution.Compute.Device",
                            "Runtime.Execution.Compute.Queue", "Runtime.Execution.Executor",
                            "Runtime.Execution.Proactor", "Runtime.Execution.Sequencer",
                            "Runtime.Execution.Tbb.Controller"));
    EXPECT_EQ(Fetch<exec::Sequencer>(objects_).GetOrdinal(), 3);
    // The peer writes into the configuration: StoreParentDirectory wasn't given and gets the value
    // of AssetsDirectory, while the given LocalStoreParentDirectory is kept.
    EXPECT_EQ(ToText(*Find(configuration_, Dotted("Runtime.Filesystem.AssetsDirectory"))),
              "=/assets{LocalStoreParentDirectory=/local, StoreParentDirectory=/assets}");

    peer->Deconstruct();
    // The setup in reverse, with two differences: the assets directories have no record here, and
    // the proactor is closed before it is destroyed. The gateways go first, ahead of the router
    // and the proactor.
    EXPECT_THAT(Records(), ElementsAre("Tcp Gateway destruction.", "Queueing Gateway destruction.",
                                       "Router destruction.", "Host destruction.", "Tbb destruction.",
                                       "Compute destruction.", "Proactor is closed.", "Proactor destruction.",
                                       "Executor destruction.", "Sequencer destruction.",
                                       "Thread Controller destruction.", "Process Controller destruction.",
                                       "Exception Translator destruction.", "Deconstruction complete."));
    EXPECT_EQ(Entries(objects_), before);
    // A second call is allowed, and logs nothing, not even that it is complete.
    peer->Deconstruct();
    EXPECT_THAT(Records(), ElementsAre());
}

TEST_F(PeerTest, TakesDownWhatSomebodyElseHasRemovedFromTheRegistry)
{
    const std::vector<std::string> before = Entries(objects_);
    const std::unique_ptr<Peer> peer = Create("Runtime{Execution{Proactor}, Communication{Router}}");
    // Takes away an entry that the peer has registered. Deconstruct has to accept that it is gone
    // and still remove the others, such as the router's.
    bits::ttree::Unregister<exec::Proactor>(objects_);
    peer->Deconstruct();
    EXPECT_EQ(Entries(objects_), before);
}

TEST_F(PeerTest, TellsOfSettingsThatItsComponentsCannotRead)
{
    // None of these values can be read as the type of its setting. That is no error: the peer is
    // created, and a warning names the value and the default used instead. "3x" counts as
    // unreadable as a whole, it isn't taken as 3 with a rest.
    const std::unique_ptr<Peer> peer = Create(R"(
        Runtime{
            Execution{Executor{Threads=two}, Tbb{Threads=all}},
            Communication{Router{Scheduling{AgeingBlock=3x}, Logging{Filters{{Inbound=yes}}}}}})");
    // Taken directly, because Records would drop the warnings.
    std::vector<std::string> records = log_.Take();
    std::erase_if(records, [](const std::string& record) { return !record.starts_with("WARN"); });
    // Leaves only the part from the first parenthesis on. A warning without one becomes an empty
    // string, so it still fails the comparison below.
    for (std::string& record : records)
        record.erase(0, record.find('('));
    EXPECT_THAT(records,
                ElementsAre("(Name=Threads,Value=two,Default=0).", "(Name=Threads,Value=all,Default=0).",
                            "(Name=AgeingBlock,Value=3x,Default=3).",
                            "(Name=Inbound,Value=yes,Default=false)."));
}

TEST_F(PeerTest, WarnsOfSettingsThatNobodyKnows)
{
    // Mixes known names with misspelt ones. Threads is a proper name, but not one that Proactor
    // has. The free parts, which are the Args of a host's peer and whatever stands beside Runtime,
    // must give no warning.
    const std::unique_ptr<Peer> peer = Create(R"(
        Runtime{
            System, Diagnostics{Logging}, Comunication{Router},
            Execution{Sequencer=Configuration{Ordinal=3, File=x, Operatoins}, Thread{Main{PriorityBoost}, Executer},
                      Executor{Threads=0, Pools=1}, Proactor{Threads=4},
                      Host{Peers{{Exe='/bin/true', Hidden, Args{free{form}}, Cdw='/'}}}},
            Communication{Router{Service=R}, Tcp{Gateway{
                Connection{Handshake{Timeout{Milliseconds=1}}},
                Peers{{Resolver{Address=127.0.0.1, Port=1}, Reconector,
                       Connection{Authority=a, ResourceName='/', Socket{Nodelay=true}}}},
                Aceptor{Port=12998}}}}},
        Own{free{form}})");
    std::vector<std::string> records;
    for (const std::string& record : log_.Take())
    {
        // The text after the first "=" is the path with the closing characters:
        // "(Name=Runtime.Comunication)." gives "Runtime.Comunication).".
        if (record.starts_with("WARN Runtime.System.Peer: Setting is"))
            records.push_back(record.substr(record.find('=') + 1));
    }
    // An unknown name is reported once, at its top: Comunication has a warning, the Router below
    // it has none. Entries of a list have no name and are shown by index, as in Peers[0].
    EXPECT_THAT(records,
                ::testing::UnorderedElementsAre(
                    "Runtime.Comunication).", "Runtime.Execution.Sequencer.Operatoins).",
                    "Runtime.Execution.Thread.Executer).", "Runtime.Execution.Proactor.Threads).",
                    "Runtime.Execution.Host.Peers[0].Cdw).", "Runtime.Communication.Tcp.Gateway.Aceptor).",
                    "Runtime.Communication.Tcp.Gateway.Peers[0].Reconector).",
                    "Runtime.Communication.Tcp.Gateway.Peers[0].Connection.Socket.Nodelay)."));
}

TEST_F(PeerTest, WarnsOfTextsThatNobodyReads)
{
    // The settings are put inside Runtime{...}. The warnings are given without the leading
    // "Runtime." and without the end of the record.
    const struct
    {
        const char* settings;
        std::vector<const char*> warnings;
    } cases[] = {
        {"Execution{Proactor=1, Tbb=4, Executor=2{Threads=1}}, Communication{Router, "
         "Tcp{Gateway{Acceptor='127.0.0.1:0'{Port=0}, Peers='127.0.0.1:1'}}}",
         {"Execution.Proactor,Text=1", "Execution.Tbb,Text=4", "Execution.Executor,Text=2",
          "Communication.Tcp.Gateway.Acceptor,Text=127.0.0.1:0",
          "Communication.Tcp.Gateway.Peers,Text=127.0.0.1:1"}},
        {"Execution=Proactor, Diagnostics=Console{Loging}, Serialization{Documents}",
         {"Diagnostics,Text=Console", "Diagnostics.Loging", "Execution,Text=Proactor",
          "Serialization.Documents"}},
        // These count, beside their children or with those that have no effect at present.
        {"Diagnostics{Logging=x}, System=x, Filesystem{AssetsDirectory='/a'}, Execution{Proactor, "
         "Thread{Executor=x}, Sequencer=Configuration{Ordinal=1, File=x, Operations{=Add{Query=x, "
         "Optional}}}}, "
         "Communication{Router{Service=R}, QueueingGateway=G, Tcp{Gateway{Connection=Guests{Authority=a}, "
         "Peers{{Resolver{Address=127.0.0.1, Port=1}, Reconnector{Delay{Hours=1}}, "
         "Connection=Next{Authority=a, ResourceName='/', Handshake{Timeout{Seconds=1}}}}}}}}",
         {}},
    };

    for (const auto& [settings, warnings] : cases)
    {
        // Creates and takes down the peer in one statement, so each case starts from the registry
        // that the fixture has set up. The records of the takedown are captured too, but the
        // filter below keeps only warnings.
        Create("Runtime{" + std::string(settings) + "}")->Deconstruct();
        std::vector<std::string> records;
        for (const std::string& record : log_.Take())
        {
            // The searched text has 14 characters and each record ends in the two characters ").",
            // hence 14 + 2 = 16 in the length. "(Name=Runtime.Execution.Proactor,Text=1)." is cut
            // to "Execution.Proactor,Text=1".
            const std::size_t name = record.find("(Name=Runtime.");
            if (record.starts_with("WARN") && name != record.npos)
                records.push_back(record.substr(name + 14, record.size() - name - 16));
        }
        EXPECT_THAT(records, ::testing::UnorderedElementsAreArray(warnings)) << settings;
    }
}

TEST_F(PeerTest, LeavesNothingBehindWhenAComponentFails)
{
    const std::vector<std::string> before = Entries(objects_);
    // Gives the message of the error that the creation throws, for a comparison of the whole text.
    const auto create = [this](const char* configuration)
    { return testing::FailureOf<diag::Error>([&] { Create(configuration); }); };

    // The entry of the host has no Exe. This shows only after the proactor is in place, so there
    // is something to undo.
    EXPECT_EQ(create("Runtime{Execution{Proactor, Host{Peers{''}}}}"), "path resolution failed: Exe");
    EXPECT_EQ(Entries(objects_), before);
    // "Host setup." is written before the host's peers are read, so it doesn't mean that the host
    // is complete. The cleanup after a failure writes no destruction records.
    EXPECT_THAT(Records(), ElementsAre("Exception Translator setup.", "Proactor setup.", "Host setup."));
    // A setting that is given twice makes the creation fail, instead of one of the two being
    // chosen.
    EXPECT_EQ(create("Runtime{Filesystem{AssetsDirectory{StoreParentDirectory, StoreParentDirectory}}}"),
              "fail to merge path: StoreParentDirectory");
}

TEST_F(PeerTest, RefusesSettingsOfTheProcessInASubFramework)
{
    ObjectTree parent;
    // A registry that holds another ObjectTree counts as one of a sub-framework. The parent may be
    // empty; its presence is enough for the refusals below.
    Register(objects_, &parent);
    // Process stands below a second Execution and isn't acted on: the creation succeeds. No
    // component is set up, not even the exception translator that a root has.
    const std::unique_ptr<Peer> peer = Create("Runtime{Execution, Execution{Process}}");
    peer->Deconstruct();
    EXPECT_THAT(Records(), ElementsAre("Deconstruction complete."));

    const struct
    {
        const char* configuration;
        const char* failure;
    } cases[] = {
        {"Process", "Process Controller shall be created in root context"},
        {"Thread{Main}", "Thread Controller shall be created in root context"},
        {"Tbb", "Tbb shall be created in root context"},
    };

    for (const auto& [configuration, failure] : cases)
    {
        const std::string text = "Runtime{Execution{" + std::string(configuration) + "}}";
        EXPECT_EQ(testing::FailureOf<diag::LogicError>([&] { Create(text); }), failure);
        // The refusal comes before any setup is logged.
        EXPECT_THAT(Records(), ElementsAre());
    }
}

TEST_F(PeerTest, GivesEachWorkerItsOwnComponents)
{
    const std::unique_ptr<Peer> peer =
        Create("Runtime{Execution{Executor{Threads=1}, Thread{Executor{Priority=Normal}}}}");
    auto& executor = Fetch<exec::Executor>(objects_);
    // The task gets the registry of the worker that runs it, not objects_. Its lambda refers to
    // locals of this test, so the test must not end before the task has run.
    auto task = std::make_unique<exec::CallableExecutionTask>(
        [&](ObjectTree& objects)
        {
            EXPECT_THAT(Entries(objects),
                        ElementsAre("Runtime.Configuration", "Runtime.Diagnostics.Logging.Controller",
                                    "Runtime.Execution.Executor", "Runtime.Serialization.Document"));
            // The worker has a copy of the configuration, with equal content at another address.
            // The executor is the shared one, at the same address as in objects_.
            EXPECT_EQ(Fetch<TagTree>(objects), configuration_);
            EXPECT_NE(&Fetch<TagTree>(objects), &configuration_);
            EXPECT_EQ(&Fetch<exec::Executor>(objects), &executor);
        });
    // Has to be fetched before Submit, which takes over the task.
    std::future<void> outcome = task->GetFuture();
    executor.Submit(std::move(task));
    // Waits until the task is done, which keeps the captured references valid, and rethrows an
    // exception that the future holds.
    outcome.get();
}

TEST_F(PeerTest, WarnsOnceOfWhatAllWorkersRead)
{
    // Three workers meet the same unreadable value. The records are taken after the takedown, so
    // that they include what the workers log until then.
    Create("Runtime{Execution{Executor{Threads=3}, Thread{Executor{IdealProcessor=x}}}}")->Deconstruct();
    const std::vector<std::string> records = log_.Take();
    // Counts instead of searching, because a search would also succeed with one warning from each
    // of the three workers.
    EXPECT_EQ(std::ranges::count(records, "WARN Runtime.Execution.Worker: Setting can't be read, and has its "
                                          "default (Name=IdealProcessor,Value=x,Default=0)."),
              1);
}

TEST_F(PeerTest, LogsWhyAWorkerCannotStart)
{
    // The creation doesn't throw although the priority is wrong: the failure happens in the
    // worker, and the log is where it shows.
    const std::unique_ptr<Peer> peer =
        Create("Runtime{Execution{Executor{Threads=1}, Thread{Executor{Priority=wrong}}}}");
    // The worker may fail at any time after its start, so its record is looked for only after the
    // takedown.
    peer->Deconstruct();
    EXPECT_THAT(log_.Take(), ::testing::Contains(
                                 ::testing::AllOf(::testing::StartsWith("ERROR Runtime.Execution.Worker: "),
                                                  ::testing::HasSubstr("priority coercion failed"))));
}

} // namespace orvan::rt
