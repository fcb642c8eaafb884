/*
 * Checks scenes whose bodies are simulated by a peer that is reached through messages. The first
 * fixture keeps both ends in one process: a test takes what a scene has sent, hands back an answer
 * of its own choice, and compares a string into which the handlers have written the signals in
 * their order. The second one joins two gateway processes over loopback and runs both until a
 * condition holds. GetBodies() is null while a scene waits, and an empty tree once the wait has
 * ended in an error.
 */
#include "physics/engine/engine.hpp"

#include "tests/physics/engine/remote/peer.hpp"
#include "tests/support/failure.hpp"
#include "tests/support/gateway.hpp"

#include <gmock/gmock.h>

namespace orvan::physics
{

using ::testing::ElementsAre;
using testing::FailureOf;
using ::testing::HasSubstr;

namespace
{

/// Two bodies, in a group and beside it.
TagTree SmallGraph()
{
    // The messages know the bodies by their Name, shirt and body, whereas the local tree knows
    // them by their paths, Garments.7 and Mannequin.
    return Tree("Garments{'7'=Cloth{Name=shirt, Mesh}}, Mannequin=Guided{Name=body, Mesh}");
}

class RemoteSceneTest : public ::testing::Test
{
protected:
    RemoteSceneTest()
    {
        // These handlers belong to the engine that the peer has at this moment, so a test that
        // puts another engine in its place gets nothing in signals_ from it. The tree may be
        // dereferenced here because a scene that has failed comes with an empty tree, not with
        // null.
        peer_.engine->SceneReady.Connect(
            [this](Scene& scene) { signals_ += scene.GetBodies()->Size() > 0 ? "ready " : "empty "; });
        peer_.engine->Error.Connect(
            [this](const TagTree& exception)
            { signals_ += "error: " + std::string(Text(Resolve(exception, "Name"))) + " "; });
    }

    /// Writes down a scene's signals, too.
    void Watch(Scene& scene)
    {
        scene.Advanced.Connect([&] { signals_ += "advanced(" + std::to_string(scene.GetSteps()) + ") "; });
        scene.RayHit.Connect(
            [this](Body& body, unsigned particle, unsigned token)
            {
                signals_ += std::string(std::any_cast<const_string>(body.GetNative())) + "(" +
                            std::to_string(particle) + "," + std::to_string(token) + ") ";
            });
        scene.RayMissed.Connect([this](unsigned token)
                                { signals_ += "missed(" + std::to_string(token) + ") "; });
    }

    std::string TakeSignals() { return std::exchange(signals_, {}); }

    RemotePeer peer_;
    std::string signals_;
};

} // namespace

TEST(CreateEngine, ChoosesTheBackendByItsExactName)
{
    ObjectTree objects;
    EXPECT_TRUE(CreateEngine(objects, Tree("Backend=Remote"))->IsRemote());
    for (const char* const name : {"remote", "Remote ", ""})
    {
        TagTree configuration;
        MergeAssign(configuration, "Backend", name);
        EXPECT_EQ(FailureOf<rt::diag::ValueError>([&] { CreateEngine(objects, configuration); }),
                  std::string("invalid backend name: ") + name);
    }
    // A Backend that is absent selects an engine that isn't remote, while one that is present but
    // empty has been refused above.
    EXPECT_FALSE(CreateEngine(objects, {})->IsRemote());
    EXPECT_FALSE(CreateEngine(objects, Tree("Backend=RIR"))->IsRemote());
}

TEST_F(RemoteSceneTest, IsThereWhenItsBodiesAre)
{
    peer_.engine = CreateEngine(peer_.process.objects, Tree("Backend=Remote, Remote{Quality=high}"));
    const auto scene = peer_.engine->CreateScene(Tree("Solids{'1'=Rigid}"));
    // The peer answers the sender of the last message it has received, so the reply below goes to
    // this scene, and the first one keeps waiting.
    auto other = peer_.engine->CreateScene({});
    EXPECT_NE(std::any_cast<const_string>(scene->GetNative()),
              std::any_cast<const_string>(other->GetNative()));
    const std::vector<TagTree> messages = peer_.Take();
    ASSERT_EQ(messages.size(), 2u);
    EXPECT_EQ(Resolve(messages[0], "Content"), Tree("Profile{Quality=high}, Graph{Solids{'1'=Rigid}}"));

    EXPECT_EQ(other->GetBodies(), nullptr);
    peer_.Reply("SetScene", Tree("Graph{Garments{'7'=Cloth{Name=shirt, Mesh}}, Mannequin=Guided{Name=body, "
                                 "Mesh}}, Parameters{a=1, b=2}"));
    EXPECT_EQ(scene->GetBodies(), nullptr);
    const ObjectTree& graph = *other->GetBodies();
    EXPECT_EQ(GetBody(graph), nullptr);
    EXPECT_NE(dynamic_cast<ClothBody*>(GetBody(Resolve(graph, Tag("Garments") / "7"))), nullptr);
    EXPECT_NE(dynamic_cast<GuidedBody*>(GetBody(Resolve(graph, "Mannequin"))), nullptr);

    other->SetParameters(Tree("b=3, c{d}"));
    EXPECT_EQ(peer_.TakeText(), "SetParameters{Parameters{b=3, c{d}}}");
    // The scene keeps its own copy: a=1 is from the reply, b went from 2 to 3, and c was added. Of
    // the request just the paths count, so its a=9 is ignored.
    EXPECT_EQ(other->GetParameters(Tree("c, a=9, b")), Tree("c{d}, a=1, b=3"));
    EXPECT_EQ(FailureOf<rt::bits::ttree::NavigationError>([&] { other->GetParameters(Tree("e")); }),
              "path resolution failed: e");

    other.reset();
    EXPECT_EQ(peer_.TakeText(), "SetScene") << "is the goodbye, by which the other side frees the scene";
}

TEST_F(RemoteSceneTest, EndsTheWaitForAFailedOne)
{
    const auto scene = peer_.engine->CreateScene({});
    // Taking dispatches the request and so tells the peer whom to answer; without it the exception
    // would have no destination.
    peer_.Take();
    peer_.ReplyException("SetScene");
    // The error comes first and SceneReady follows with an empty tree, so code that waits for the
    // scene goes on after a failure as well.
    EXPECT_EQ(TakeSignals(), "error: RuntimeError empty ");
    EXPECT_THAT(peer_.process.log.Take(), ElementsAre(HasSubstr("Exception received (Category=Runtime")));
}

TEST_F(RemoteSceneTest, RefusesBodiesThatItCannotMake)
{
    // Type names are matched with their case, Name and Mesh are required, and an Ipc range needs
    // both of its numbers. No Ipc data accompanies the reply here, so twelve bytes from offset 0
    // are already out of range.
    const std::pair<const char*, const char*> cases[] = {
        {"a=cloth{Name=a, Mesh}", "invalid body type"},
        {"a=Cloth{Name=a}", "path resolution failed"},
        {"a=Cloth{Mesh}", "path resolution failed"},
        {"a=Cloth{Name=a, Mesh, Ipc{Offset=0}}", "path resolution failed"},
        {"a=Cloth{Name=a, Mesh, Ipc{Offset=0, Size=x}}", "payload coercion failed"},
        {"a=Cloth{Name=a, Mesh, Ipc{Offset=0, Size=12}}", "index is out of range"},
    };
    for (const auto& [graph, message] : cases)
    {
        const auto scene = peer_.CreateReadyScene(Tree(graph));
        EXPECT_EQ(scene->GetBodies(), nullptr);
        const std::vector<TagTree> answers = peer_.Take();
        ASSERT_EQ(answers.size(), 1u) << graph;
        EXPECT_THAT(ToText(Resolve(answers[0], "Exception")), HasSubstr(message)) << graph;
    }
}

TEST_F(RemoteSceneTest, TakesGraphsOfAnyDepth)
{
    // Code that recursed once per level would be likely to exhaust the stack at this depth, be it
    // in routing, in making the bodies or in destroying the tree.
    TagTree graph;
    TagTree* node = &graph;
    for (int level = 0; level < 200'000; ++level)
        node = &node->Append("a").tree;
    Assign(*node, "Rigid");
    DocComposer{*node}("Name", "deepest")("Mesh");
    const auto scene = peer_.CreateReadyScene(std::move(graph));
    EXPECT_EQ(TakeSignals(), "ready ");
}

TEST_F(RemoteSceneTest, CountsTheStepsOfEveryAnswer)
{
    const auto scene = peer_.CreateReadyScene(SmallGraph());
    Watch(*scene);
    TakeSignals();
    // What stands under Persist is asked for with the steps, as the StatsFilter of the message
    // shows; Other stands outside it and is left out.
    scene->Statistics(Tree("Persist{AdvanceDuration}, Other"));
    const TagTree parameters = Tree("TimeStep=0.1");
    scene->Advance(3, &parameters);
    EXPECT_EQ(peer_.TakeText(),
              "Advance{Steps=3, Parameters{TimeStep=0.1}, Bodies{shirt{MeshFilter}, body{MeshFilter}}, "
              "StatsFilter{AdvanceDuration}}");
    peer_.Reply("Advance", Tree("Bodies, Stats{AdvanceDuration=5}, Steps=3"));
    EXPECT_EQ(TakeSignals(), "advanced(3) ");
    EXPECT_EQ(scene->Statistics({}), Tree("AdvanceDuration=5"));

    // Answers come in order, so a failed one is known by its place.
    for (const unsigned steps : {1u, 5u, 2u})
        scene->Advance(steps);
    peer_.Take();
    // Requests for 1, 5 and 2 steps are open after 3 steps. ' 7' is not taken as a number, so the
    // request's own 1 counts: 4. The exception stands for the second request: 4 + 5 = 9. Then 2
    // makes 11, and an exception for which no request is left counts as one step: 12.
    peer_.Reply("Advance", Tree("Bodies, Steps=' 7'"));
    peer_.ReplyException("Advance");
    peer_.Reply("Advance", Tree("Bodies, Steps=2"));
    peer_.ReplyException("Advance");
    EXPECT_EQ(TakeSignals(), "advanced(4) error: RuntimeError advanced(9) advanced(11) "
                             "error: RuntimeError advanced(12) ");
    EXPECT_EQ(scene->Statistics({}), TagTree());
}

TEST_F(RemoteSceneTest, TellsWhatARayHits)
{
    const auto scene = peer_.CreateReadyScene(SmallGraph());
    Watch(*scene);
    TakeSignals();
    unsigned particle = 9;
    // The answer comes later as a signal, so the call returns null and leaves the caller's
    // particle at 9.
    EXPECT_EQ(scene->CastRay({{1, 0, 0}, {0, 0, 0}}, particle, 2, 5), nullptr);
    EXPECT_EQ(peer_.TakeText(), "CastRay{Ray{Origin{x=1.0}, Direction}, Token=5, Group=2}");
    peer_.Reply("CastRay", Tree("Token=5, Body=shirt, Particle=3"));
    // A name that no body of the scene has is reported as a miss, like an answer without a Body.
    // Tokens are taken from the answer, since 6 and 7 were not asked for.
    peer_.Reply("CastRay", Tree("Token=6, Body=skirt"));
    peer_.Reply("CastRay", Tree("Token=7"));
    EXPECT_EQ(TakeSignals(), "shirt(3,5) missed(6) missed(7) ");
    EXPECT_EQ(particle, 9u);
}

TEST_F(RemoteSceneTest, MayBeDestroyedByTheHandlersOfItsSignals)
{
    // Error is tried for both slots. An exception to Advance, for one, is followed by Advanced,
    // which must not be raised on a scene that a handler has destroyed.
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"SceneReady", [&] { peer_.Reply("SetScene", Tree("Graph, Parameters")); }},
        {"Error", [&] { peer_.ReplyException("SetScene"); }},
        {"Error", [&] { peer_.ReplyException("Advance"); }},
        {"Advanced", [&] { peer_.Reply("Advance", Tree("Bodies")); }},
        {"RayHit", [&] { peer_.Reply("CastRay", Tree("Token=1, Body=body, Particle=1")); }},
        {"RayMissed", [&] { peer_.Reply("CastRay", Tree("Token=1")); }},
    };
    for (const bool withEngine : {false, true})
    {
        for (const auto& [signal, reply] : cases)
        {
            // A new engine drops the handlers of the former round, which refer to variables of
            // that round.
            peer_.engine = CreateEngine(peer_.process.objects, Tree("Backend=Remote"));
            auto scene = peer_.CreateReadyScene(SmallGraph());
            const auto destroy = [&](const char* name)
            {
                if (std::string_view(name) != signal)
                    return;
                scene.reset();
                if (withEngine)
                    peer_.engine.reset();
            };
            peer_.engine->SceneReady.Connect([&](Scene&) { destroy("SceneReady"); });
            // This handler is connected after the one that destroys the scene, and it reads the
            // scene it gets, so the signal must not go on to it with a scene that is gone.
            peer_.engine->SceneReady.Connect([](Scene& ready) { ready.GetSteps(); });
            peer_.engine->Error.Connect([&](const TagTree&) { destroy("Error"); });
            scene->Advanced.Connect([&] { destroy("Advanced"); });
            scene->RayHit.Connect([&](Body&, unsigned, unsigned) { destroy("RayHit"); });
            scene->RayMissed.Connect([&](unsigned) { destroy("RayMissed"); });
            reply();
            EXPECT_EQ(scene, nullptr) << signal;
        }
    }
}

/// A module whose scenes are simulated in another process.
class ConnectedScene : public ::testing::Test
{
protected:
    ConnectedScene()
    {
        Register(module_.objects, &configuration_);
        Register(module_.objects, module_.router.get());
        physics_.router->Connect("Cloth", peer_);
        // The physics side starts first, because the system chooses its port (Port=0) and the
        // other side needs the number for dialling. The gateway is registered after module_ has
        // started, and the engine is made last.
        physics_.Start(Tree("Acceptor{Address=127.0.0.1, Port=0}"));
        module_.Start(Tree("Peers{{Resolver{Address=127.0.0.1, Port=" + std::to_string(physics_.port) +
                           "}, Connection=Next{Authority=localhost, ResourceName='/'}}}"));
        Register(module_.objects, module_.gateway.get());
        engine_ = MakeEngine("Next");
    }

    std::unique_ptr<Engine> MakeEngine(const std::string& connection)
    {
        return CreateEngine(module_.objects,
                            Tree("Backend=Remote, Endpoint=Cloth, Connection=" + connection));
    }

    bool RunUntil(const std::function<bool()>& isDone)
    {
        return testing::RunUntil(isDone, {&module_, &physics_});
    }

    std::vector<std::string> Receive()
    {
        std::vector<std::string> messages;
        // Taking empties the receiver, so the condition itself has to keep the messages that end
        // the wait.
        EXPECT_TRUE(RunUntil([&] { return !(messages = peer_.Take()).empty(); }));
        return messages;
    }

    // The log comes first and the engine last: members are destroyed in reverse, so the engine
    // goes while the processes still exist, and these go while the log does.
    testing::LogCapture log_{rt::diag::log::Severity::Info};
    testing::GatewayProcess module_{log_};
    testing::GatewayProcess physics_{log_};
    TagTree configuration_;
    testing::Receiver peer_;
    std::unique_ptr<Engine> engine_;
};

TEST_F(ConnectedScene, WaitsForItsConnectionAndSaysGoodbye)
{
    // This scene is destroyed before either process has been run again, so neither its request nor
    // its goodbye is sent, and the one message below is from the second scene.
    engine_->CreateScene(Tree("Dropped"));
    auto scene = engine_->CreateScene({});
    EXPECT_THAT(Receive(),
                ElementsAre(HasSubstr("RemoteEndpoint=Cloth{Slot=SetScene}, Content{Profile, Graph}")));
    scene.reset();
    EXPECT_THAT(Receive(), ElementsAre(::testing::EndsWith("RemoteEndpoint=Cloth{Slot=SetScene}")));

    // Without the gateway, nobody is told.
    scene = engine_->CreateScene({});
    // The scene is still there at this point, and its destructor at the end of the test finds no
    // gateway registered.
    Unregister<rt::comm::tcp::TcpGateway>(module_.objects);
}

TEST_F(ConnectedScene, FailsAtOnceWhereNobodyCanConnect)
{
    EXPECT_EQ(FailureOf<EngineError>([&] { MakeEngine("Nxt")->CreateScene({}); }),
              "simulator's connection is neither dialled nor accepted: Nxt");
}

TEST_F(ConnectedScene, FailsAtOnceWhereNobodySimulates)
{
    const auto engine =
        CreateEngine(module_.objects, Tree("Backend=Remote, Endpoint=Nobody, Connection=Next"));
    const auto scene = engine->CreateScene({});
    ASSERT_TRUE(RunUntil([&] { return scene->GetBodies(); }));
    EXPECT_EQ(scene->GetBodies()->Size(), 0u);
}

TEST_F(ConnectedScene, WaitsNoLongerThanItsPeerIsDialled)
{
    // Starting again replaces the peer: two attempts, 10 ms apart, at a port where no listener is
    // expected. The gateway is then registered anew, for the engine to find the one that dials
    // now.
    module_.Start(Tree("Peers{{Resolver{Address=127.0.0.1, Port=1}, Reconnector{Attempts=2, "
                       "Delay{Milliseconds=10}}, Connection=Next{Authority=localhost, ResourceName='/'}}}"));
    Register(module_.objects, module_.gateway.get());
    std::string failure;
    engine_->Error.Connect([&](const TagTree& exception) { failure = Text(Resolve(exception, "Message")); });
    const auto scene = engine_->CreateScene({});
    EXPECT_EQ(scene->GetBodies(), nullptr);
    ASSERT_TRUE(RunUntil([&] { return scene->GetBodies(); }));
    EXPECT_EQ(scene->GetBodies()->Size(), 0u);
    EXPECT_THAT(failure, HasSubstr("connection to the simulator has ended"));
}

TEST_F(ConnectedScene, IsGoneWithItsConnection)
{
    std::string signals;
    engine_->Error.Connect([&](const TagTree& exception)
                           { signals += std::string(Text(Resolve(exception, "Message"))); });
    engine_->SceneReady.Connect([&](Scene& scene) { signals += scene.GetBodies() ? " ready" : ""; });
    const auto awaited = engine_->CreateScene({});
    // Waits until the request has arrived, so that the connection is known to be up before it is
    // cut.
    Receive();
    physics_.gateway.reset();
    EXPECT_TRUE(RunUntil([&] { return !signals.empty(); }));
    EXPECT_EQ(signals, "Error occurred: connection to the simulator has ended. ready");
    EXPECT_EQ(FailureOf<EngineError>([&] { awaited->Advance(1); }), "connection to the simulator has ended");
}

} // namespace orvan::physics
