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
        requests_.clear();
        advance_.reset();
        scenes_.clear();
    }

    rt::exec::PollStatus Poll() override
    {
        if (requests_.empty())
            return rt::exec::PollStatus::Idle;
        const TagTree& request = requests_.front();
        try
        {
            if (!advance_)
                Begin(request);
            if (advance_ && !GoOn(request))
                return rt::exec::PollStatus::MoreWork;
        }
        catch (...)
        {
            router_.Reply(comm::SetException(endpoint_->CreateResponse(request)));
        }
        advance_.reset();
        requests_.pop_front();
        return rt::exec::PollStatus::MoreWork;
    }

private:
    struct OwnedScene
    {
        std::unique_ptr<Scene> scene;
        /// Where the module's scene is.
        TagTree owner;
    };

    void Enqueue(TagTree request)
    {
        constexpr std::size_t kMostWaiting = 10000;
        if (requests_.size() >= kMostWaiting)
            ORVAN_RAISE(comm::QueueingError, "queue size limit reached",
                        rt::diag::SizeInfo(requests_.size()));
        requests_.push_back(std::move(request));
    }

    /// Deals with a request, except for the steps that it may ask for.
    void Begin(const TagTree& request)
    {
        const std::string_view command = Text(FindOr(request, Tag("RemoteEndpoint") / "Slot"));
        if (command == "SetScene")
            return SetScene(request);
        const auto found = scenes_.find(SenderOf(request));
        if (found == scenes_.end())
            ORVAN_RAISE(physics::EngineError, "scene does not exist");
        Scene& scene = *found->second.scene;
        const TagTree& content = Resolve(request, "Content");
        if (command == "Advance")
            advance_ = std::make_unique<Advance>(scene, content);
        else if (command == "SetParameters")
            scene.SetParameters(Resolve(content, "Parameters"));
        else if (command == "CastRay")
            Reply(request, scene.CastRay(content));
        else
            scene.Perform(command, content);
    }

    /// Makes the next step. Returns whether that was the last one, and answers the request then.
    bool GoOn(const TagTree& request)
    {
        if (!advance_->IsDone())
            advance_->Step();
        if (!advance_->IsDone())
            return false;
        Reply(request, advance_->Report());
        return true;
    }

    void SetScene(const TagTree& request)
    {
        const std::string name = SenderOf(request);
        scenes_.erase(name);
        const TagTree* const content = Find(request, "Content");
        if (!content)
            return;
        auto scene = std::make_unique<Scene>(objects_, *content);
        TagTree description = scene->TakeDescription();
        scenes_.emplace(name, OwnedScene{std::move(scene), Resolve(request, "LocalEndpoint")});
        Reply(request, std::move(description));
    }

    static std::string SenderOf(const TagTree& request)
    {
        return std::string(Text(comm::InnermostEndpoint(Resolve(request, "LocalEndpoint"))));
    }

    /// The module knows an answer by the slot of its own question.
    void Reply(const TagTree& request, TagTree content)
    {
        TagTree reply = endpoint_->CreateResponse(request);
        MergeAssign(comm::InnermostEndpoint(Resolve(reply, "RemoteEndpoint")), "Slot",
                    Text(Resolve(request, Tag("RemoteEndpoint") / "Slot")));
        reply.Append("Content", std::move(content));
        router_.Reply(std::move(reply));
    }

    // A module that dies says no goodbye. When a connection has ended, a message goes to every scene's owner.
    // It means nothing there and is refused, but if there is nobody any more, somebody else refuses it.

    void AskModules()
    {
        for (const auto& [name, scene] : scenes_)
        {
            TagTree question;
            DocComposer{question}("LocalEndpoint", endpoint_->Name())("RemoteEndpoint", scene.owner)("Token",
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
        else if (SenderOf(message) != *name)
            Abandon(*name);
    }

    void Abandon(const std::string& name)
    {
        if (!scenes_.contains(name))
            return;
        log::Write(logger_, log::Severity::Info, "Scene abandoned (Name={}).", name);
        if (advance_ && SenderOf(requests_.front()) == name)
        {
            advance_.reset();
            requests_.pop_front();
        }
        scenes_.erase(name);
    }

    const ObjectTree& objects_;
    const std::unique_ptr<log::Logger> logger_;
    comm::Router& router_;
    std::unique_ptr<comm::Switch> endpoint_;
    boost::signals2::connection disconnection_;
    /// By the name of the module's scene.
    std::map<std::string, OwnedScene, std::less<>> scenes_;
    /// The first one is being dealt with.
    std::deque<TagTree> requests_;
    /// What the first request has asked for.
    std::unique_ptr<Advance> advance_;
};

} // namespace

std::unique_ptr<rt::Peer> CreateServer(const ObjectTree& objects)
{
    return std::make_unique<Server>(objects);
}

} // namespace orvan::simulator
