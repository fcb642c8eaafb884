/*
 * Plays the far end of a remote scene inside the test's own process. What a scene sends goes
 * through the router to receiver_, which stores the message and remembers its sender; Reply() and
 * ReplyException() address that sender. A test therefore has to Take() a scene's message before it
 * answers. Answers are dispatched at once, so the scene has dealt with them when the call returns.
 */
#pragma once

#include "physics/engine/engine.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/data/document.hpp"
#include "tests/support/router.hpp"

#include <gtest/gtest.h>

namespace orvan::physics
{

/// A process of which the physics process is a part that does what a test wants.
class RemotePeer
{
public:
    RemotePeer()
    {
        // The engine below is built before these registrations, as member initializers run ahead
        // of this body, so it can't rely on the router until a scene is made.
        Register(process.objects, &configuration);
        Register(process.objects, process.router.get());
        process.router->Connect("Physics.Remote.Peer", receiver_);
    }

    /// Makes a scene that is ready, with bodies as the other process describes them.
    std::unique_ptr<Scene> CreateReadyScene(TagTree graph, const TagTree& ipc = {})
    {
        std::unique_ptr<Scene> scene = engine->CreateScene({});
        // Drops the request, and by dispatching it learns the address that Reply() needs.
        Take();
        TagTree content = Tree("Parameters{TimeStep=0.01, Gravity{y=-981.0}}");
        content.Append("Graph", std::move(graph));
        if (ipc.Size() > 0)
            content.Append("Ipc", ipc);
        Reply("SetScene", std::move(content));
        return scene;
    }

    /// The messages that have come since the last call.
    std::vector<TagTree> Take()
    {
        process.router->Dispatch();
        return std::exchange(messages_, {});
    }

    /// "Slot{content}" of the only one.
    std::string TakeText()
    {
        const std::vector<TagTree> messages = Take();
        EXPECT_EQ(messages.size(), 1u);
        if (messages.empty())
            return "";
        // The slot becomes the tag of the content, so a message without content prints as the bare
        // slot, like "SetScene".
        TagTree text;
        text.Append(Text(Resolve(messages[0], Tag("RemoteEndpoint") / "Slot")),
                    FindOr(messages[0], "Content"));
        return ToText(text);
    }

    /// Answers the scene that has sent the last message.
    void Reply(const const_string& slot, TagTree content)
    {
        TagTree reply = MakeReply(slot);
        reply.Append("Content", std::move(content));
        Deliver(std::move(reply));
    }

    void ReplyException(const const_string& slot)
    {
        TagTree reply = MakeReply(slot);
        reply.Append("Exception", Tree("Category=Runtime, Name=RuntimeError, Message='it is broken'"));
        Deliver(std::move(reply));
    }

    // Registered by address, hence declared before process, which is destroyed first.
    TagTree configuration;
    testing::RouterFixture process{"", rt::diag::log::Severity::Warning};
    std::unique_ptr<Engine> engine = CreateEngine(process.objects, Tree("Backend=Remote"));

private:
    TagTree MakeReply(const const_string& slot) const
    {
        TagTree reply;
        DocComposer{reply}("LocalEndpoint", "Physics.Remote.Peer")(Tag("LocalEndpoint") / "Slot", slot)(
            "RemoteEndpoint", scene_)(Tag("RemoteEndpoint") / "Slot", slot);
        return reply;
    }

    void Deliver(TagTree message)
    {
        process.router->Send(std::move(message));
        process.router->Dispatch();
    }

    const_string scene_;
    std::vector<TagTree> messages_;
    testing::Receiver receiver_{[this](TagTree message)
                                {
                                    // The sender is read before the message is moved away.
                                    scene_ = Fetch<const_string>(message, "LocalEndpoint");
                                    messages_.push_back(std::move(message));
                                }};
};

} // namespace orvan::physics
