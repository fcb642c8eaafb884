/*
 * Runs a scene in another process by messages: commands go out through the session, and answers
 * come back to handlers bound to slots of its endpoint. Creating a scene sends its graph; the
 * answer brings bodies and parameters, and SceneReady tells of it. Advance then sends what each
 * body wants from the step, and the answer updates bodies, statistics and the count of steps
 * before Advanced fires. Calls don't wait for answers, so getters give what is kept here. A failed
 * SetScene or Advance still fires the signal waited for, as does losing the connection before the
 * scene is ready.
 */
#include "physics/engine/remote/engine.hpp"

#include "physics/common/vector_tree.hpp"
#include "physics/engine/remote/body.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logging.hpp"

#include <deque>

namespace orvan::physics
{

namespace comm = rt::comm;
namespace log = rt::diag::log;

namespace
{

class RemoteSceneImpl : public Scene
{
public:
    RemoteSceneImpl(const ObjectTree& objects, Engine& engine, const TagTree& profile, TagTree graph)
        : objects_(objects),
          engine_(engine),
          session_(objects, profile, [this] { HandleLoss(); }),
          logger_(Fetch<log::LoggingController>(objects).CreateLoggerFor(this, "Physics.RemoteScene"))
    {
        comm::Switch& endpoint = session_.Endpoint();
        const auto bind = [&](auto slot, void (RemoteSceneImpl::*handle)(TagTree))
        { endpoint.Bind(slot, [this, handle](TagTree message) { (this->*handle)(std::move(message)); }); };
        // Bound before the first message goes out, so that its answer finds a handler. Answers
        // come under the slot of their command; SetParameters has no handler, so none is expected.
        bind(comm::ExceptionTag(), &RemoteSceneImpl::HandleException);
        bind(const_string("SetScene"), &RemoteSceneImpl::HandleSetScene);
        bind(const_string("Advance"), &RemoteSceneImpl::HandleAdvance);
        bind(const_string("CastRay"), &RemoteSceneImpl::HandleCastRay);

        TagTree content;
        content.Append("Profile", FindOr(profile, "Remote"));
        content.Append("Graph", std::move(graph));
        session_.Send("SetScene", std::move(content));
    }

    ~RemoteSceneImpl() override
    {
        try
        {
            // A session that has sent nothing has no scene to clear over there. SetScene without
            // content, and so without a graph, clears it.
            if (session_.IsReachable())
                session_.Send("SetScene");
        }
        catch (...)
        {
            log::LogCurrentException(logger_);
        }
    }

    std::any GetNative() override { return session_.Endpoint().Name(); }

    void Advance(unsigned steps, const TagTree* parameters) override
    {
        // The session drops messages silently once it has ended, so without this the caller would
        // wait for an answer that can't come.
        if (session_.HasEnded())
            RaiseLoss();
        TagTree content;
        MergeAssign(content, "Steps", steps);
        if (parameters)
            content.Append("Parameters", *parameters);
        TagTree& bodies = content.Append("Bodies").tree;
        for (const auto& body : bodies_)
            Merge(bodies, body->Name(), body->ComposeStep());
        content.Append("StatsFilter", statsFilter_);
        session_.Send("Advance", std::move(content));
        // Noted only after sending: if Send raises, an entry left behind would match later answers
        // to the wrong steps.
        stepsUnderWay_.push_back(steps);
    }

    unsigned GetSteps() override { return steps_; }

    void SetParameters(const TagTree& parameters) override
    {
        TagTree content;
        content.Append("Parameters", parameters);
        session_.Send("SetParameters", std::move(content));
        Combine(parameters_, parameters, Combiner::ReplaceChildren);
    }

    TagTree GetParameters(const TagTree& request) override
    {
        TagTree parameters;
        for (const auto& child : request)
            Merge(parameters, child.tag, Resolve(parameters_, child.tag));
        return parameters;
    }

    // Null until the scene is ready, and again once a ready scene has lost its connection. A scene
    // that couldn't be made has an empty graph instead.
    const ObjectTree* GetBodies() override { return graph_ ? &*graph_ : nullptr; }

    Body* CastRay(const Ray& ray, unsigned&, std::optional<unsigned> group, unsigned token) override
    {
        TagTree content;
        DocComposer{content}(Tag("Ray") / "Origin", MakeVectorTree(ray.origin))(
            Tag("Ray") / "Direction", MakeVectorTree(ray.direction))("Token", token);
        if (group)
            MergeAssign(content, "Group", *group);
        session_.Send("CastRay", std::move(content));
        // The hit isn't known yet. RayHit or RayMissed tells of it later, with the token to match
        // it to this call.
        return nullptr;
    }

    TagTree Statistics(const TagTree& request) override
    {
        // The filter goes out with each later Advance, so what is returned now still comes from
        // the last answered step.
        if (const TagTree* const persistent = Find(request, "Persist"))
            statsFilter_ = *persistent;
        return stats_;
    }

    void Dump(const const_string&, const std::optional<const_string>&, const TagTree*&,
              const boost::filesystem::path*&) override
    {
    }

private:
    // A handler of any signal may destroy the scene and the engine. Signals are therefore fired last, or with
    // a look at alive_ behind them.

    void HandleSetScene(TagTree message)
    {
        const TagTree& content = Resolve(message, "Content");
        if (const TagTree* const ipc = Find(content, "Ipc"))
        {
            // Shared memory has to be open before the bodies are made, since a body's region is
            // const and settled by its constructor.
            session_.SetupIpc(*ipc);
            log::Write(logger_, log::Severity::Info, "IPC setup");
        }
        graph_ = CreateBodies(Resolve(content, "Graph"));
        log::Write(logger_, log::Severity::Info, "Bodies created (BodiesNum={})", bodies_.size());
        parameters_ = Resolve(content, "Parameters");
        FireSceneReady();
    }

    void HandleAdvance(TagTree message)
    {
        // The count is dropped, as the answer tells its own steps, but the entry must go so that
        // the next answer meets the right one.
        TakeStepsUnderWay();
        TagTree& content = Resolve(message, "Content");
        TagTree& entries = Resolve(content, "Bodies");
        for (const auto& body : bodies_)
        {
            if (TagTree* const entry = Find(entries, body->Name()))
                body->Update(std::move(*entry));
        }
        stats_ = FindOr(content, "Stats");
        steps_ += FetchOr<unsigned>(content, "Steps", 1);
        Advanced();
    }

    void HandleCastRay(TagTree message)
    {
        const TagTree& content = Resolve(message, "Content");
        const auto token = Fetch<unsigned>(content, "Token");
        // A name that fits no body counts as a miss, so an answer fires exactly one of the two
        // signals.
        if (const TagTree* const name = Find(content, "Body"))
        {
            const auto body = std::ranges::find_if(bodies_, [&](const auto& candidate)
                                                   { return candidate->Name() == Text(*name); });
            if (body != bodies_.end())
                return RayHit(**body, Fetch<unsigned>(content, "Particle"), token);
        }
        RayMissed(token);
    }

    void HandleException(TagTree message)
    {
        log::Write(logger_, log::Severity::Warning, "Exception received ({}).",
                   comm::DescribeException(message));
        const std::weak_ptr<void> alive = alive_;
        engine_.Error(Resolve(message, "Exception"));
        if (alive.expired())
            return;
        const TagTree& sender = comm::InnermostEndpoint(Resolve(message, "LocalEndpoint"));
        // Whoever couldn't deliver a command doesn't tell which. The first one asks for the scene.
        const std::string_view slot = Text(FindOr(sender, "Slot"));
        if (slot == "SetScene" || (slot.empty() && !graph_ && !session_.HasEnded()))
        {
            // An empty graph marks the wait as over, so a later error without a slot isn't taken
            // for this one again.
            graph_.emplace();
            FireSceneReady();
        }
        else if (slot == "Advance")
        {
            // The failed steps count as done, so that whoever waits for them can go on: with 2 and
            // 3 under way, this adds 2 and leaves 3.
            steps_ += TakeStepsUnderWay();
            Advanced();
        }
    }

    /// Nothing is left of a scene whose connection has ended, not even the wait for it.
    void HandleLoss()
    {
        // Asked before the reset, after which any scene would look awaited.
        const bool isAwaited = !graph_;
        graph_.reset();
        const std::weak_ptr<void> alive = alive_;
        try
        {
            // Raised and caught on the spot, because MakeExceptionRecord works from the exception
            // being handled.
            RaiseLoss();
        }
        catch (const EngineError&)
        {
            engine_.Error(rt::diag::MakeExceptionRecord());
        }
        if (alive.expired() || !isAwaited)
            return;
        graph_.emplace();
        FireSceneReady();
    }

    [[noreturn]] static void RaiseLoss()
    {
        ORVAN_RAISE(EngineError, "connection to the simulator has ended");
    }

    void FireSceneReady()
    {
        // The test holds a weak pointer of its own rather than this, so it can still be asked when
        // a handler has destroyed the scene.
        engine_.SceneReady.CallWhile([alive = std::weak_ptr<void>(alive_)] { return !alive.expired(); },
                                     *this);
    }

    /// The steps that the next answer is about, since answers come in order.
    unsigned TakeStepsUnderWay()
    {
        if (stepsUnderWay_.empty())
            return 1;
        const unsigned steps = stepsUnderWay_.front();
        stepsUnderWay_.pop_front();
        return steps;
    }

    /// Makes all bodies of a graph, which may be of any depth.
    ObjectTree CreateBodies(TagTree nodes)
    {
        ObjectTree graph;
        std::vector<std::pair<TagTree*, ObjectTree*>> next{{&nodes, &graph}};
        while (!next.empty())
        {
            const auto [node, place] = next.back();
            next.pop_back();
            // A payload marks a body. What lies below such a node is left to the body and isn't
            // walked.
            if (!node->payload.empty())
            {
                bodies_.push_back(CreateRemoteBody(objects_, session_, *node));
                place->payload = static_cast<Body*>(bodies_.back().get());
                continue;
            }
            const std::size_t first = next.size();
            for (auto& child : *node)
                next.emplace_back(&child.tree, &place->Append(child.tag).tree);
            // The stack gives back its last entry first, so the children are turned round: A and B
            // are stored as B, A, and A comes out first. Thus bodies_ follows the order of the
            // graph.
            std::reverse(next.begin() + static_cast<std::ptrdiff_t>(first), next.end());
        }
        return graph;
    }

    const ObjectTree& objects_;
    Engine& engine_;
    RemoteSession session_;
    const std::unique_ptr<log::Logger> logger_;
    unsigned steps_ = 0;
    /// Those of each call of Advance that has no answer yet.
    std::deque<unsigned> stepsUnderWay_;
    // They refer to session_, so they are declared after it and destroyed before it. The graph
    // only points to them.
    std::vector<std::unique_ptr<RemotePolyhedralBodyImpl>> bodies_;
    std::optional<ObjectTree> graph_;
    TagTree parameters_;
    TagTree statsFilter_;
    TagTree stats_;
    // The scene is its sole owner, so weak pointers to it expire with the scene.
    const std::shared_ptr<void> alive_ = std::make_shared<char>();
};

class RemoteEngineImpl : public Engine
{
public:
    RemoteEngineImpl(const ObjectTree& objects, const TagTree& profile) : objects_(objects), profile_(profile)
    {
    }

    // The scene isn't ready on return; SceneReady tells when it is.
    std::unique_ptr<Scene> CreateScene(TagTree graph) override
    {
        return std::make_unique<RemoteSceneImpl>(objects_, *this, profile_, std::move(graph));
    }

    bool IsRemote() override { return true; }

private:
    const ObjectTree& objects_;
    const TagTree profile_;
};

} // namespace

std::unique_ptr<Engine> CreateRemoteEngine(const ObjectTree& objects, const TagTree& profile)
{
    return std::make_unique<RemoteEngineImpl>(objects, profile);
}

} // namespace orvan::physics
