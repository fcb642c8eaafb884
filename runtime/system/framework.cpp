/*
 * Boots a process in stages and then drives its peers. A root framework logs to a provisional
 * target, merges the configuration file into the bootstrap document, and sets up logging and the
 * serializer from the result; a sub framework borrows the logging of its parent through the copied
 * registry. Peers are created against the registry, polled in order of registration, and taken
 * down in two steps: first they are told to deconstruct, last one first, then they are destroyed.
 * The registry holds pointers to members of the framework, so the order of those members is part
 * of the design.
 */
#include "runtime/system/framework.hpp"

#include "runtime/bits/os/scoped_change.hpp"
#include "runtime/bits/os/sleep.hpp"
#include "runtime/bits/storage/filesystem/error.hpp"
#include "runtime/bits/storage/filesystem/file_stream.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"
#include "runtime/bits/time/stopwatch.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "runtime/model/diagnostics/settings.hpp"

#include <iostream>
#include <random>
#include <ranges>
#include <utility>
#include <vector>

namespace orvan::rt
{

namespace log = diag::log;
using exec::PollStatus;

namespace
{

constexpr auto kBootstrap = Tag("Runtime") / "Bootstrap";

class FrameworkImpl : public Framework
{
public:
    // The initializers depend on each other in the order in which the members are declared: the
    // serializer needs a logger from logging_, and the bootstrap document is loaded with the
    // serializer. Reordering the members would break this.
    explicit FrameworkImpl(const std::function<TagTree(DocSerializer&)>& loadBootstrap)
        : logging_(log::CreateLoggingController()),
          serializer_(CreateDocSerializer(logging_->CreateLoggerFor(this, "Runtime.Serialization.Document"))),
          configuration_(loadBootstrap(*serializer_))
    {
        Register(objects_, serializer_.get());
        Register(objects_, &configuration_);
        Register(objects_, logging_.get());

        // Keeps the log files of processes apart.
        const std::uint32_t runNumber = std::random_device()() % 999999;
        // Has to come before the first message is written. It can read its setting already, as the
        // bootstrap document is in configuration_ by now.
        diag::Annotate([&] { BootstrapLogging(runNumber, log::Severity::Debug); },
                       diag::SettingsInfo("Runtime.Bootstrap.Logging"));
        logger_ = logging_->CreateLoggerFor(this, "Runtime.System.RootFramework");
        // Programs that read logs know this word as it is spelled here.
        log::Write(logger_, log::Severity::Info, "Bootstraping System.");
        // Needs logger_, which is why the steps above are outside of it.
        LogFailure(
            [&]
            {
                // Comes before both setups below, since they read their sections from the merged
                // configuration.
                LoadConfiguration();
                log::Write(logger_, log::Severity::Info, "Logging Controller setup.");
                WithSettings("Runtime.Diagnostics.Logging",
                             [&](const TagTree& settings)
                             {
                                 // Replaces the provisional logging. The same run number is passed
                                 // on, so both stages of one process can carry it.
                                 logging_->Setup(settings, runNumber);
                                 // Else a misspelt section would silence even the warning about it.
                                 if (FindOr(settings, "Sinks").Size() == 0)
                                     BootstrapLogging(runNumber, log::Severity::Warning);
                             });
                log::Write(logger_, log::Severity::Info, "Document Serializer setup.");
                WithSettings("Runtime.Serialization.Document",
                             [&](const TagTree& settings) { serializer_->Setup(settings, logger_); });
            });
        log::Write(logger_, log::Severity::Info, "Bootstraping complete.");
    }

    // logging_ and serializer_ stay null here. The registry starts as a copy of the parent's, so
    // the logging controller that is fetched below is the one the parent knows.
    FrameworkImpl(ObjectTree& parent, TagTree configuration)
        : configuration_(std::move(configuration)), objects_(parent)
    {
        Register(objects_, &parent);
        Register(objects_, &configuration_);
        logger_ =
            Fetch<log::LoggingController>(objects_).CreateLoggerFor(this, "Runtime.System.SubFramework");
        log::Write(logger_, log::Severity::Info, "Bootstraping complete.");
    }

    ~FrameworkImpl() override
    {
        // The flag stays set for good, so a peer that calls DeconstructPeers from its destructor
        // gets an immediate return.
        isDeconstructing_ = true;
        // One by one from the back, because a vector does not promise to destroy its elements last
        // one first. Deconstruct is not called on this path.
        while (!peers_.empty())
            peers_.pop_back();
        log::Write(logger_, log::Severity::Info, "Shutdown.");
    }

    ObjectTree& Objects() override { return objects_; }

    void RegisterPeer(const PeerFactory& createPeer) override
    {
        LogFailure(
            [&]
            {
                // Nothing is added to peers_ until the factory has returned a peer, so a failed
                // registration leaves the list as it was.
                std::unique_ptr<Peer> peer = createPeer(objects_);
                if (!peer)
                    ORVAN_RAISE(diag::ValueError, "peer factory returned no peer");
                const std::string typeName = diag::TypeName(typeid(*peer));
                log::Write(logger_, log::Severity::Info, "Peer registration (PeerTypeName={}).", typeName);
                peers_.push_back({std::move(peer), typeName});
            });
    }

    void DeconstructPeers() override
    {
        // A nested call leaves before the guard below exists, and so cannot clear the flag of the
        // outer call.
        if (std::exchange(isDeconstructing_, true))
            return;
        // Clears the flag on failure as well. The peers are still in the list then, and a later
        // call starts again with the last of them.
        const bits::os::ScopedChange deconstructing([this] { isDeconstructing_ = false; });
        LogFailure(
            [&]
            {
                // Two passes: while one peer deconstructs, the others still exist and may be used.
                for (const auto& [peer, typeName] : peers_ | std::views::reverse)
                {
                    log::Write(logger_, log::Severity::Info, "Peer deconstruction (PeerTypeName={}).",
                               typeName);
                    peer->Deconstruct();
                }
                peers_.clear();
            });
    }

    void Run() override
    {
        log::Write(logger_, log::Severity::Info, "System Lifecycle begin.");
        // If polling throws, DeconstructPeers is skipped and the exception goes to the caller,
        // with the peers still registered.
        LogFailure([this] { PollUntilStopped(); });
        DeconstructPeers();
        log::Write(logger_, log::Severity::Info, "System Lifecycle end.");
    }

private:
    struct RegisteredPeer
    {
        std::unique_ptr<Peer> peer;
        std::string typeName;
    };

    // Rethrows with a bare throw, which keeps the type of the exception and what has been attached
    // to it.
    template <typename Action>
    void LogFailure(Action action)
    {
        try
        {
            action();
        }
        catch (...)
        {
            LogCurrentException(logger_);
            throw;
        }
    }

    // Runs the action even if the section is missing, so defaults are applied in one place.
    // Callers may rely on the action having run once this returns.
    template <typename Action>
    void WithSettings(const char* path, Action action)
    {
        const TagTree& settings = FindOr(configuration_, Dotted(path));
        // Has to exist before the action runs: what the action looks up counts as known, and the
        // rest of the section is warned of.
        const bits::ttree::LookupRecord asked;
        diag::Annotate([&] { action(settings); }, diag::SettingsInfo(const_string::View(path)));
        log::WarnOfUnknown(logger_, asked, settings, path);
    }

    // Called a second time, with Warning in place of Debug, when the configured logging has no
    // sinks. Without a file name the messages go to std::clog.
    void BootstrapLogging(std::uint32_t runNumber, log::Severity severity)
    {
        const auto file = FetchOptional<const_string>(configuration_, kBootstrap / "Logging");
        if (file)
            logging_->Bootstrap(bits::fs::CoercePath(bits::str::CoerceFmt(*file, runNumber)), severity,
                                log::args::Open::Append, log::args::Buffer::Record,
                                bits::fs::kDefaultFileBuffer);
        else
            logging_->Bootstrap(std::clog, severity, log::args::Buffer::Record);
    }

    void LoadConfiguration()
    {
        if (const auto file = FetchOptional<std::string>(configuration_, kBootstrap / "Configuration"))
        {
            log::Write(logger_, log::Severity::Info, "Configuration setup.");
            const boost::filesystem::path path = bits::fs::CoercePath(*file);
            // Merges in place. The registry already holds the address of configuration_, so those
            // who look it up see the merged settings.
            diag::Annotate([&] { Combine(configuration_, serializer_->Load(path), Combiner::KeepRecursive); },
                           bits::fs::PathInfo(path));
        }
        if (configuration_.Size() == 0)
            log::Write(logger_, log::Severity::Warning, "Configuration is empty.");
    }

    void PollUntilStopped()
    {
        std::chrono::nanoseconds period;
        // This call is what gives period its value, zero by default, which means no sleep between
        // idle passes.
        WithSettings("Runtime.System",
                     [&](const TagTree&)
                     {
                         period = log::FetchDurationOr(logger_, configuration_,
                                                       Dotted("Runtime.System.PollingPeriod"),
                                                       std::chrono::nanoseconds::zero());
                     });
        const std::unique_ptr<bits::time::Stopwatch> stopwatch = bits::time::CreateHighResolutionStopwatch();
        for (;;)
        {
            // Counted before the peers are polled, so that a wake that arrives during the pass can
            // be told from earlier ones and is not slept through.
            const std::uint32_t wakes = bits::os::CountWakes();
            const PollStatus status = PollPeers();
            if (status == PollStatus::Stopped)
                return;
            if (status == PollStatus::Idle)
            {
                // The time since the last idle pass counts towards the period: with a period of 10
                // ms and 4 ms elapsed it sleeps for 6 ms, with 12 ms elapsed not at all.
                if (const std::chrono::nanoseconds elapsed = stopwatch->Elapsed(); elapsed < period)
                    bits::os::Sleep(period - elapsed, wakes);
                // Passes that report more work skip this, so the time they take is part of what
                // has elapsed at the next idle one.
                stopwatch->Restart();
            }
        }
    }

    PollStatus PollPeers()
    {
        // One peer with more work is enough to make the whole pass count as MoreWork. Stopped
        // outranks both and ends the pass at once, so the peers behind are not polled again.
        PollStatus combined = PollStatus::Idle;
        // By index, as a peer may register another one.
        for (std::size_t i = 0; i < peers_.size(); ++i)
        {
            log::Write(logger_, log::Severity::Trace, "Peer polling (PeerTypeName={}).", peers_[i].typeName);
            const PollStatus status = peers_[i].peer->Poll();
            if (status == PollStatus::Stopped)
                return status;
            if (status == PollStatus::MoreWork)
                combined = status;
        }
        // Without peers nothing could ever end the loop, so an empty list counts as stopped.
        return peers_.empty() ? PollStatus::Stopped : combined;
    }

    // What the peers use goes after them.
    const std::unique_ptr<log::LoggingController> logging_; ///< of a root framework
    const std::unique_ptr<DocSerializer> serializer_;       ///< of a root framework
    // Declared before objects_ and peers_, which refer to it, and so destroyed after them.
    TagTree configuration_;
    ObjectTree objects_;
    std::unique_ptr<log::Logger> logger_;
    std::vector<RegisteredPeer> peers_;
    // Set while peers are taken down, to make nested calls of DeconstructPeers harmless.
    bool isDeconstructing_ = false;
};

} // namespace

std::unique_ptr<Framework> CreateRootFramework(std::string_view bootstrap, std::optional<DocFormat> format)
{
    // The lambda may capture by reference, as the constructor calls it before it returns.
    return std::make_unique<FrameworkImpl>([&](DocSerializer& serializer)
                                           { return serializer.Load(bootstrap, format); });
}

std::unique_ptr<Framework> CreateRootFrameworkFrom(const boost::filesystem::path& bootstrapFile)
{
    return std::make_unique<FrameworkImpl>([&](DocSerializer& serializer)
                                           { return serializer.Load(bootstrapFile); });
}

// The parent is kept by address in the new registry; that entry is also how a peer recognizes a
// sub framework.
std::unique_ptr<Framework> CreateSubFramework(ObjectTree& parent, TagTree configuration)
{
    return std::make_unique<FrameworkImpl>(parent, std::move(configuration));
}

} // namespace orvan::rt
