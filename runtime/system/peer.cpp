/*
 * Fills the registry of a framework with the components that its configuration asks for. A
 * constant table lists them in order of construction; the peer walks it, looks up the settings of
 * an entry just before its turn, and lets the entry's function make, keep and publish the object.
 * Components stand in a list in the order of their making and are taken down from its back, each
 * withdrawing its own registry entries. Settings that nobody asked for are warned of. For the
 * threads of an executor there is a separate factory, which gives each its own registry,
 * configuration copy and serializer.
 */
#include "runtime/system/peer.hpp"

#include "runtime/model/communication/queueing_gateway.hpp"
#include "runtime/model/communication/router.hpp"
#include "runtime/model/communication/tcp/gateway.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/exception_translator.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "runtime/model/diagnostics/settings.hpp"
#include "runtime/model/execution/compute.hpp"
#include "runtime/model/execution/executor.hpp"
#include "runtime/model/execution/host.hpp"
#include "runtime/model/execution/proactor.hpp"
#include "runtime/model/execution/process.hpp"
#include "runtime/model/execution/sequencer.hpp"
#include "runtime/model/execution/tbb.hpp"
#include "runtime/model/execution/thread.hpp"

#include <atomic>
#include <list>
#include <ranges>
#include <vector>

namespace orvan::rt
{

namespace log = diag::log;

namespace
{

/// What the tasks of one worker find: their own copies, but for the logging and the executor.
class PeerExecutionContext : public exec::ExecutionContext
{
public:
    /// The logger is for what there is to say of the settings.
    PeerExecutionContext(const TagTree& configuration, log::LoggingController& logging,
                         exec::Executor& executor, const std::unique_ptr<log::Logger>& logger)
        : configuration_(configuration),
          serializer_(CreateDocSerializer(logging.CreateLoggerFor(this, "Runtime.Serialization.Document")))
    {
        // Reads from the context's own copy, like the lookup below, so workers share no
        // configuration tree.
        serializer_->Setup(FindOr(configuration_, Tag("Runtime") / "Serialization" / "Document"));
        if (const TagTree* const settings =
                Find(configuration_, Tag("Runtime") / "Execution" / "Thread" / "Executor"))
        {
            const bits::ttree::LookupRecord asked;
            // Acts on the calling thread, so the context has to be made on the worker it is for,
            // and destroyed there too. As the last member, thread_ is given back first.
            thread_ = exec::CreateThreadController(*settings, logger);
            log::WarnOfUnknown(logger, asked, *settings, "Runtime.Execution.Thread.Executor");
        }
        Register(objects_, &configuration_);
        Register(objects_, &logging);
        Register(objects_, serializer_.get());
        Register(objects_, &executor);
    }

    ObjectTree& Objects() override { return objects_; }

private:
    ObjectTree objects_;
    TagTree configuration_;
    const std::unique_ptr<DocSerializer> serializer_;
    std::unique_ptr<exec::ThreadController> thread_;
};

/// The factory that an executor calls on each of its threads.
exec::ExecutionContextFactory MakeContextFactory(const TagTree& configuration,
                                                 log::LoggingController& logging)
{
    // A copy, as threads may still be starting when the configuration changes again.
    return [configuration, &logging,
            hasWarned = std::make_shared<std::atomic<bool>>(false)](exec::Executor& executor)
    {
        // Made on demand: for the first worker, and for one that fails. The logging controller is
        // captured by reference and has to outlive the executor's threads.
        const auto makeLogger = [&]
        { return logging.CreateLoggerFor(&executor, "Runtime.Execution.Worker"); };
        try
        {
            // The exchange is atomic, so just one thread sees false and gets a logger for the
            // settings. With four workers, one may warn of an unknown setting and three get null,
            // which avoids the same warning four times. The flag is behind a shared_ptr so that
            // copies of the factory share it.
            return std::make_unique<PeerExecutionContext>(configuration, logging, executor,
                                                          hasWarned->exchange(true) ? nullptr : makeLogger());
        }
        catch (...)
        {
            // A worker that fails here has no logger yet.
            LogCurrentException(makeLogger());
            throw;
        }
    };
}

// Component refers to a blueprint, and a blueprint's functions take a Component, so one of them
// has to be declared ahead.
struct Blueprint;

/// A component with its entries in the registry, which go with it.
class Component
{
public:
    // Starts out empty. The create function of the blueprint fills it, or leaves it empty if it
    // has nothing to keep.
    Component(const Blueprint& blueprint, ObjectTree& objects) : blueprint_(blueprint), objects_(objects) {}

    // A copy would withdraw the same entries a second time.
    Component(const Component&) = delete;

    ~Component()
    {
        // The object goes while its entries are still there, so its destructor can still look
        // things up. The withdrawals that follow work by path and must not touch the object.
        object_.reset();
        for (const Withdrawal withdraw : entries_ | std::views::reverse)
            withdraw(objects_);
    }

    const Blueprint& GetBlueprint() const { return blueprint_; }

    // Stays true for a create function that only edits the configuration; Construct then drops the
    // component.
    bool IsEmpty() const { return !object_; }

    // The object must not be null, as it is dereferenced. The shared_ptr<void> takes over the
    // deleter of the unique_ptr, so the object is destroyed properly although its type is
    // forgotten.
    template <typename T>
    T& Keep(std::unique_ptr<T> object)
    {
        T& kept = *object;
        object_ = std::move(object);
        return kept;
    }

    /// What it keeps, as the type that it was given as.
    template <typename T>
    T& Get() const
    {
        // Nothing checks this cast. T has to be exactly the type that Keep was called with, not a
        // base or derived class of it.
        return *static_cast<T*>(object_.get());
    }

    // Adds an entry for an object that the component keeps, or for one that belongs to it. The
    // object is not owned through the entry.
    template <typename T>
    void Publish(T& object)
    {
        Register(objects_, &object);
        // Noted after the registration has succeeded, so a failed one is not withdrawn. The lambda
        // captures nothing and thus converts to a plain function pointer, with T fixed in its
        // code.
        entries_.push_back(
            [](ObjectTree& objects)
            {
                // Somebody else may have removed it.
                if (Find(objects, bits::ttree::RegistryPath<T>::kPath))
                    bits::ttree::Unregister<T>(objects);
            });
    }

    template <typename T>
    T& KeepAndPublish(std::unique_ptr<T> object)
    {
        T& kept = Keep(std::move(object));
        Publish(kept);
        return kept;
    }

private:
    using Withdrawal = void (*)(ObjectTree&);

    const Blueprint& blueprint_;
    ObjectTree& objects_;
    // Void, so that one list can hold components of unrelated types.
    std::shared_ptr<void> object_;
    std::vector<Withdrawal> entries_;
};

/// What there is to make a component of.
struct Site
{
    // Refers to the registry of the framework, where a component finds what earlier ones have
    // published.
    ObjectTree& objects;
    TagTree& configuration;
    // Points into configuration. Code that changes the configuration should look its settings up
    // again by path rather than rely on this.
    TagTree& settings; ///< the component's part of the configuration
    const void* peer;
    const std::unique_ptr<log::Logger>& logger;
};

// Tells where a component may be made. Asking for a root component in a sub framework is an error,
// not something to be skipped.
enum class Place
{
    AnyFramework,
    RootFramework,
};

// One row of the table below. The functions are plain pointers, so the table can be constexpr and
// outlives the components that refer to it.
struct Blueprint
{
    const char* name;
    const char* settings; ///< The component exists if they do. Null for what every root framework has.
    Place place;
    void (*create)(Component& component, const Site& site);
    // For work that has to happen while the object is still whole. It runs on the orderly path
    // through Deconstruct, not when components are merely released.
    void (*close)(const Component& component) = nullptr; ///< called before the component goes
};

// Fills gaps in the settings and keeps no object, so no component remains. If the main directory
// is "/a" and only the store has its own, "/b", the local store becomes "/a" and the store stays
// "/b".
void CompleteAssetsDirectories(Component&, const Site& site)
{
    const auto assets = Fetch<const_string>(site.settings);
    const auto store = FetchOr(site.settings, "StoreParentDirectory", assets);
    const auto localStore = FetchOr(site.settings, "LocalStoreParentDirectory", assets);
    // Written back into the configuration, so that later readers find both directories without
    // knowing the fallback.
    MergeAssign(site.settings, "StoreParentDirectory", store);
    MergeAssign(site.settings, "LocalStoreParentDirectory", localStore);
    log::Ignore(site.settings, {"StoreParentDirectory", "LocalStoreParentDirectory"}); // what was put there
    log::Write(site.logger, log::Severity::Info,
               "Assets Directories configured (AssetsDirectory={}, StoreParentDirectory={}, "
               "LocalStoreParentDirectory={}).",
               assets, store, localStore);
}

void CreateSequencer(Component& component, const Site& site)
{
    // Kept before Apply is called: if that raises, the component is already complete enough to be
    // withdrawn and destroyed.
    exec::Sequencer& sequencer = component.KeepAndPublish(exec::CreateSequencer(site.settings, site.logger));
    // Changes the configuration that the following blueprints are looked up in, so it can affect
    // whether and how they are made.
    sequencer.Apply(site.configuration);
    log::Write(site.logger, log::Severity::Debug, "Sequencer created (Ordinal = {}).",
               sequencer.GetOrdinal());
}

void CreateExecutor(Component& component, const Site& site)
{
    // The factory copies the configuration as it is now, after the assets directories and the
    // sequencer have worked on it. Changes by later components do not reach the workers.
    auto makeContext = MakeContextFactory(site.configuration, Fetch<log::LoggingController>(site.objects));
    component.KeepAndPublish(exec::CreateExecutor(std::move(makeContext), site.settings,
                                                  diag::args::Propagation::Rethrow, site.logger));
}

void CreateComputeController(Component& component, const Site& site)
{
    exec::ComputeController& controller = component.KeepAndPublish(exec::CreateComputeController(
        site.settings, Fetch<log::LoggingController>(site.objects)
                           .CreateLoggerFor(site.peer, "Runtime.Execution.ComputeController")));
    // These three belong to the controller. They are withdrawn after it is destroyed, in reverse:
    // queue, context, device, and then the controller's own entry.
    component.Publish(controller.GetDevice());
    component.Publish(controller.GetContext());
    component.Publish(controller.GetQueue());
}

void CreateTbbController(Component& component, const Site& site)
{
    // Has to be kept even if nobody looks it up, because the thread limit ends with the object.
    const exec::TbbController& controller =
        component.KeepAndPublish(exec::CreateTbbController(site.settings, site.logger));
    log::Write(site.logger, log::Severity::Debug, "Tbb created (Concurrency = {}).",
               controller.GetConcurrency());
}

/// In the order of construction: a component may use earlier ones, and those behind the sequencer read what
/// it has made of the configuration. They are taken down in reverse.
constexpr Blueprint kBlueprints[] = {
    {"Exception Translator", nullptr, Place::RootFramework,
     [](Component& component, const Site&) { component.Keep(diag::CreateProcessExceptionTranslator()); }},
    {"Process Controller", "Runtime.Execution.Process", Place::RootFramework,
     [](Component& component, const Site& site)
     { component.Keep(exec::CreateProcessController(site.settings, site.logger)); }},
    {"Thread Controller", "Runtime.Execution.Thread.Main", Place::RootFramework,
     [](Component& component, const Site& site)
     { component.Keep(exec::CreateThreadController(site.settings, site.logger)); }},
    {"Assets Directories", "Runtime.Filesystem.AssetsDirectory", Place::AnyFramework,
     CompleteAssetsDirectories},
    {"Sequencer", "Runtime.Execution.Sequencer", Place::AnyFramework, CreateSequencer},
    {"Executor", "Runtime.Execution.Executor", Place::AnyFramework, CreateExecutor},
    {"Proactor", "Runtime.Execution.Proactor", Place::AnyFramework,
     [](Component& component, const Site&) { component.KeepAndPublish(exec::CreateProactor()); },
     [](const Component& component) { component.Get<exec::Proactor>().Close(); }},
    {"Compute", "Runtime.Execution.Compute", Place::AnyFramework, CreateComputeController},
    {"Tbb", "Runtime.Execution.Tbb", Place::RootFramework, CreateTbbController},
    {"Host", "Runtime.Execution.Host", Place::AnyFramework,
     [](Component& component, const Site& site)
     { component.Keep(exec::CreateHostController(site.settings)); }},
    {"Router", "Runtime.Communication.Router", Place::AnyFramework,
     [](Component& component, const Site& site)
     { component.KeepAndPublish(comm::CreateRouter(site.objects, site.settings)); }},
    {"Queueing Gateway", "Runtime.Communication.QueueingGateway", Place::AnyFramework,
     [](Component& component, const Site& site)
     {
         // Needs a router in the registry: the one from the row above or, in a sub framework, one
         // that came with the parent's registry. Moving this row ahead of the router would break
         // the first case.
         component.KeepAndPublish(comm::CreateQueueingGateway(site.objects, Fetch<comm::Router>(site.objects),
                                                              Fetch<const_string>(site.settings)));
     }},
    {"Tcp Gateway", "Runtime.Communication.Tcp.Gateway", Place::AnyFramework,
     [](Component& component, const Site& site)
     {
         // Depends on the router in the same way, and is taken down before it.
         component.KeepAndPublish(comm::tcp::CreateTcpGateway(
             site.objects, site.settings, Fetch<comm::Router>(site.objects), "System.TcpGateway"));
     }},
};

// Builds its components in the constructor and does nothing when polled, as it keeps the default
// Poll. The null state of logger_ marks a peer that has been deconstructed.
class PeerImpl : public Peer
{
public:
    explicit PeerImpl(ObjectTree& objects)
        : objects_(objects),
          logger_(Fetch<log::LoggingController>(objects).CreateLoggerFor(this, "Runtime.System.Peer"))
    {
        try
        {
            // Covers the construction of the components too, so what they look up is noted before
            // the leftovers are judged.
            const bits::ttree::LookupRecord asked;
            for (const Blueprint& blueprint : kBlueprints)
                Construct(blueprint);
            // Looked up after the components are made, as the sequencer may have changed the
            // configuration.
            const TagTree& settings = FindOr(Fetch<TagTree>(objects), "Runtime");
            // What the framework and the workers read.
            log::Ignore(settings,
                        {"Bootstrap", "System", Tag("Diagnostics") / "Logging",
                         Tag("Serialization") / "Document", Tag("Execution") / "Thread" / "Executor"});
            // Components have told of their own.
            for (const Blueprint& blueprint : kBlueprints)
            {
                // The whole section is ignored here, whether or not its component was made. A
                // misspelt "Runtime.Execution.Sequencr" matches no row and is left for the warning
                // below.
                if (blueprint.settings)
                    log::Ignore(Fetch<TagTree>(objects), {Dotted(blueprint.settings)});
            }
            log::WarnOfUnknown(logger_, asked, settings, "Runtime");
        }
        catch (...)
        {
            // The destructor does not run for an object whose constructor throws, and the list by
            // itself would not promise to go from the back.
            ReleaseComponents();
            throw;
        }
    }

    ~PeerImpl() override
    {
        // Finds nothing left to do if Deconstruct has succeeded before.
        ReleaseComponents();
        log::Write(logger_, log::Severity::Info, "Destruction complete.");
    }

    void Deconstruct() override
    {
        // A repeated call ends here.
        if (!logger_)
            return;
        try
        {
            // A component is removed from the list after its close function has returned. If that
            // raises, logger_ stays set, and another call resumes with the same component.
            while (!components_.empty())
                DeconstructLast();
        }
        catch (...)
        {
            LogCurrentException(logger_);
            throw;
        }
        log::Write(logger_, log::Severity::Info, "Deconstruction complete.");
        // Comes last, since the components were given a reference to this pointer.
        logger_.reset();
    }

private:
    void Construct(const Blueprint& blueprint)
    {
        // A sub framework registers its parent's registry under this path, a root framework has no
        // such entry.
        const bool isInRoot = !Find(objects_, bits::ttree::RegistryPath<ObjectTree>::kPath);
        TagTree& configuration = Fetch<TagTree>(objects_);
        // A blueprint without settings gets the whole configuration in a root framework and null
        // in a sub framework, where it is thus skipped.
        TagTree* settings = isInRoot ? &configuration : nullptr;
        // Looked up at the entry's turn, not for the whole table in advance, so that the
        // sequencer's changes count.
        if (blueprint.settings)
            settings = Find(configuration, Dotted(blueprint.settings));
        if (!settings)
            return;
        // Checked after the settings: a sub framework without a "Runtime.Execution.Tbb" section
        // passes over that row quietly, one with the section raises.
        if (blueprint.place == Place::RootFramework && !isInRoot)
            ORVAN_RAISE(
                diag::LogicError,
                const_string::Copy(blueprint.name + std::string(" shall be created in root context")));

        log::Write(logger_, log::Severity::Info, "{} setup.", blueprint.name);
        // In the list before it is filled. If create raises halfway, the constructor's handler
        // finds the component there and withdraws what it has published.
        Component& component = components_.emplace_back(blueprint, objects_);
        const Site site{objects_, configuration, *settings, this, logger_};
        const char* const place = blueprint.settings ? blueprint.settings : "";
        const bits::ttree::LookupRecord asked;
        diag::Annotate([&] { blueprint.create(component, site); },
                       diag::SettingsInfo(const_string::View(place)));
        // The sequencer may have put something else there.
        if (blueprint.settings)
            log::WarnOfUnknown(logger_, asked, FindOr(configuration, Dotted(blueprint.settings)), place);
        // The case of the assets directories, which leave their result in the configuration.
        if (component.IsEmpty())
            components_.pop_back();
    }

    void DeconstructLast()
    {
        // Refers to the constant table, not to the component, so the name would remain valid after
        // the removal.
        const Blueprint& blueprint = components_.back().GetBlueprint();
        if (blueprint.close)
        {
            log::Write(logger_, log::Severity::Info, "{} is closed.", blueprint.name);
            // Still registered and whole at this point, and so are the components made before it.
            blueprint.close(components_.back());
        }
        log::Write(logger_, log::Severity::Info, "{} destruction.", blueprint.name);
        components_.pop_back();
    }

    // The way out for a failed constructor and for the destructor: same order as DeconstructLast,
    // but without closing or logging.
    void ReleaseComponents()
    {
        while (!components_.empty())
            components_.pop_back();
    }

    ObjectTree& objects_;
    // Declared before components_, so it outlives them when the peer is destroyed without
    // Deconstruct.
    std::unique_ptr<log::Logger> logger_; ///< until the components are taken down
    // A list, as components can be neither copied nor moved and Construct holds a reference to the
    // newest one.
    std::list<Component> components_;
};

} // namespace

// Has the signature of a PeerFactory and can be handed to RegisterPeer as it is. The registry has
// to hold a logging controller and a configuration, and must outlive the peer.
std::unique_ptr<Peer> CreatePeer(ObjectTree& objects)
{
    return std::make_unique<PeerImpl>(objects);
}

} // namespace orvan::rt
