#include "samples/physics/server.hpp"

#include "physics/engine/engine.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/communication/error.hpp"
#include "runtime/model/communication/switch.hpp"
#include "runtime/model/communication/tcp/gateway.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "samples/physics/advance.hpp"

#include <deque>
#include <map>

namespace orvan::simulator
{

namespace comm = rt::comm;
namespace log = rt::diag::log;

namespace
{

class Server : public rt::Peer
{
public:
    explicit Server(const ObjectTree& objects)
        : objects_(objects),
          logger_(Fetch<log::LoggingController>(objects).CreateLoggerFor(this, "Physics.Simulator")),
          router_(Fetch<comm::Router>(objects)),
          endpoint_(comm::CreateSwitch(objects, router_, "Physics.Remote.Peer"))
    {
        endpoint_->Bind(comm::TrapTag(), [this](TagTree request) { Enqueue(std::move(request)); });
        endpoint_->Bind(comm::ExceptionTag(), [this](const TagTree& message) { HandleException(message); });
        if (auto* const gateway = TryFetch<comm::tcp::TcpGateway>(objects))
            disconnection_ =
                gateway->PeerDisconnected().connect([this](const const_string&) { AskModules(); });
    }

    void Deconstruct() override
    {
        disconnection_.disconnect();
        endpoint_.reset();
        modules_.clear();
        waitingNum_ = 0;
    }

    rt::exec::PollStatus Poll() override
    {
        if (waitingNum_ == 0)
            return rt::exec::PollStatus::Idle;
        // They take turns, so that nobody waits until another one has made a thousand steps.
        auto next = modules_.upper_bound(lastServed_);
        while (next == modules_.end() || next->second.requests.empty())
            next = next == modules_.end() ? modules_.begin() : std::next(next);
        lastServed_ = next->first;

        Module& module = next->second;
        if (Serve(module))
        {
            module.advance.reset();
            module.requests.pop_front();
            --waitingNum_;
            if (module.requests.empty() && !module.scene)
                modules_.erase(next);
        }
        return rt::exec::PollStatus::MoreWork;
    }

private:
    /// One of those that want something simulated, each of which has a scene.
    struct Module
    {
        std::unique_ptr<Scene> scene;
        /// Where the module's scene is.
        TagTree owner;
        /// The first one is being dealt with.
        std::deque<TagTree> requests;
        /// What the first request has asked for.
        std::unique_ptr<Advance> advance;
    };

    void Enqueue(TagTree request)
    {
        constexpr std::size_t kMostWaiting = 10000;
        const std::string name = SenderOf(request);
        // Nobody waits any more for what was asked before a goodbye.
        if (CommandOf(request) == "SetScene" && !Find(request, "Content"))
            return Forget(name);
        // Whoever has less than its share isn't locked out by the others.
        const auto found = modules_.find(name);
        const std::size_t own = found == modules_.end() ? 0 : found->second.requests.size();
        if (waitingNum_ >= kMostWaiting && own >= kMostWaiting / (modules_.size() + 1))
            ORVAN_RAISE(comm::QueueingError, "queue size limit reached", rt::diag::SizeInfo(own));
        modules_[name].requests.push_back(std::move(request));
        ++waitingNum_;
    }

    void Forget(const std::string& name)
    {
        const auto found = modules_.find(name);
        if (found == modules_.end())
            return;
        waitingNum_ -= found->second.requests.size();
        modules_.erase(found);
    }

    /// Goes on with the first request. Returns whether that is done.
    bool Serve(Module& module)
    {
        const TagTree& request = module.requests.front();
        try
        {
            if (!module.advance)
                Begin(module, request);
            return !module.advance || GoOn(*module.advance, request);
        }
        catch (...)
        {
            endpoint_->Refuse(request);
            return true;
        }
    }

    /// Deals with a request, except for the steps that it may ask for.
    void Begin(Module& module, const TagTree& request)
    {
        const std::string_view command = CommandOf(request);
        if (command == "SetScene")
            return SetScene(module, request);
        if (!module.scene)
            ORVAN_RAISE(physics::EngineError, "scene does not exist");
        Scene& scene = *module.scene;
        const TagTree& content = Resolve(request, "Content");
        if (command == "Advance")
            module.advance = std::make_unique<Advance>(scene, content);
        else if (command == "SetParameters")
            scene.SetParameters(Resolve(content, "Parameters"));
        else if (command == "CastRay")
            Reply(request, scene.CastRay(content));
        else
            scene.Perform(command, content);
    }

    /// Makes the next step. Returns whether that was the last one, and answers the request then.
    bool GoOn(Advance& advance, const TagTree& request)
    {
        if (!advance.IsDone())
            advance.Step();
        if (!advance.IsDone())
            return false;
        Reply(request, advance.Report());
        return true;
    }

    void SetScene(Module& module, const TagTree& request)
    {
        module.scene.reset();
        module.scene = std::make_unique<Scene>(objects_, Resolve(request, "Content"));
        module.owner = Resolve(request, "LocalEndpoint");
        Reply(request, module.scene->TakeDescription());
    }

    static std::string_view CommandOf(const TagTree& request)
    {
        return Text(FindOr(request, Tag("RemoteEndpoint") / "Slot"));
    }

    static std::string SenderOf(const TagTree& request)
    {
        return std::string(Text(comm::InnermostEndpoint(Resolve(request, "LocalEndpoint"))));
    }

    /// The module knows an answer by the slot of its own question.
    void Reply(const TagTree& request, TagTree content)
    {
        TagTree reply = endpoint_->CreateResponse(request);
        MergeAssign(comm::InnermostEndpoint(Resolve(reply, "RemoteEndpoint")), "Slot", CommandOf(request));
        reply.Append("Content", std::move(content));
        router_.Reply(std::move(reply));
    }

    // A module that dies says no goodbye. When a connection has ended, a message goes to every scene's owner.
    // It means nothing there and is refused, but if there is nobody any more, somebody else refuses it.

    void AskModules()
    {
        for (const auto& [name, module] : modules_)
        {
            if (!module.scene)
                continue;
            TagTree question;
            DocComposer{question}("LocalEndpoint", endpoint_->Name())("RemoteEndpoint", module.owner)("Token",
                                                                                                      name);
            router_.Send(std::move(question));
        }
    }

    void HandleException(const TagTree& message)
    {
        const auto name = FetchOptional<std::string>(message, "Token");
        if (!name)
            log::Write(logger_, log::Severity::Warning, "Exception received ({}).",
                       comm::DescribeException(message));
        else if (SenderOf(message) != *name && modules_.contains(*name))
        {
            log::Write(logger_, log::Severity::Info, "Scene abandoned (Name={}).", *name);
            Forget(*name);
        }
    }

    const ObjectTree& objects_;
    const std::unique_ptr<log::Logger> logger_;
    comm::Router& router_;
    std::unique_ptr<comm::Switch> endpoint_;
    boost::signals2::connection disconnection_;
    /// By the names of the modules' scenes.
    std::map<std::string, Module, std::less<>> modules_;
    std::string lastServed_;
    /// Of the requests of all modules.
    std::size_t waitingNum_ = 0;
};

} // namespace

std::unique_ptr<rt::Peer> CreateServer(const ObjectTree& objects)
{
    return std::make_unique<Server>(objects);
}

} // namespace orvan::simulator
