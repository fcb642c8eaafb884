#include "samples/physics/server.hpp"

#include "physics/engine/engine.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/communication/switch.hpp"
#include "runtime/model/communication/tcp/gateway.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "samples/physics/advance.hpp"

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
          endpoint_(comm::CreateQueueingSwitch(objects,
                                               FindOr(Fetch<TagTree>(objects), Tag("Physics") / "Simulator"),
                                               router_, "Physics.Remote.Peer"))
    {
        endpoint_->Bind("SetScene", [this](const TagTree& request) { SetScene(request); });
        endpoint_->Bind("Advance", [this](TagTree request) { BeginAdvance(std::move(request)); });
        endpoint_->Bind("SetParameters",
                        [this](const TagTree& request) {
                            FindScene(request).SetParameters(Resolve(request, Tag("Content") / "Parameters"));
                        });
        endpoint_->Bind("CastRay", [this](const TagTree& request)
                        { Reply(request, FindScene(request).CastRay(Resolve(request, "Content"))); });
        // All others are about a body.
        endpoint_->Bind(comm::TrapTag(),
                        [this](const TagTree& request)
                        {
                            FindScene(request).Perform(Text(Resolve(request, Tag("RemoteEndpoint") / "Slot")),
                                                       Resolve(request, "Content"));
                        });
        endpoint_->Bind(comm::ExceptionTag(), [this](const TagTree& message) { HandleException(message); });
        if (auto* const gateway = TryFetch<comm::tcp::TcpGateway>(objects))
            disconnection_ =
                gateway->PeerDisconnected().connect([this](const const_string&) { AskModules(); });
    }

    void Deconstruct() override
    {
        disconnection_.disconnect();
        advance_.reset();
        scenes_.clear();
        endpoint_.reset();
    }

    rt::exec::PollStatus Poll() override
    {
        const auto status = advance_ ? rt::exec::PollStatus::MoreWork : endpoint_->Dispatch(1);
        if (advance_)
            GoOn();
        return status;
    }

private:
    struct OwnedScene
    {
        std::unique_ptr<Scene> scene;
        /// Where the module's scene is.
        TagTree owner;
    };

    static std::string SenderOf(const TagTree& request)
    {
        return std::string(Text(comm::InnermostEndpoint(Resolve(request, "LocalEndpoint"))));
    }

    Scene& FindScene(const TagTree& request) const
    {
        const auto found = scenes_.find(SenderOf(request));
        if (found == scenes_.end())
            ORVAN_RAISE(physics::EngineError, "scene does not exist");
        return *found->second.scene;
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

    void BeginAdvance(TagTree request)
    {
        advance_ = std::make_unique<Advance>(FindScene(request), Resolve(request, "Content"));
        advanceRequest_ = std::move(request);
    }

    /// Makes the next step of the advance, and answers it after the last one.
    void GoOn()
    {
        try
        {
            if (!advance_->IsDone())
                advance_->Step();
            if (!advance_->IsDone())
                return;
            Reply(advanceRequest_, advance_->Report());
        }
        catch (...)
        {
            router_.Reply(comm::SetException(endpoint_->CreateResponse(advanceRequest_)));
        }
        advance_.reset();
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
        else if (SenderOf(message) != *name && scenes_.erase(*name) > 0)
            log::Write(logger_, log::Severity::Info, "Scene abandoned (Name={}).", *name);
    }

    const ObjectTree& objects_;
    const std::unique_ptr<log::Logger> logger_;
    comm::Router& router_;
    std::unique_ptr<comm::QueueingSwitch> endpoint_;
    boost::signals2::connection disconnection_;
    /// By the name of the module's scene.
    std::map<std::string, OwnedScene, std::less<>> scenes_;
    /// Of one of the scenes. Commands wait until it is done.
    std::unique_ptr<Advance> advance_;
    TagTree advanceRequest_;
};

} // namespace

std::unique_ptr<rt::Peer> CreateServer(const ObjectTree& objects)
{
    return std::make_unique<Server>(objects);
}

} // namespace orvan::simulator
