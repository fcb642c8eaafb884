#pragma once

#include "physics/engine/scene.hpp"
#include "runtime/bits/error/error.hpp"

namespace orvan::physics
{

struct EngineError : virtual rt::diag::LogicError
{
};

/// Makes scenes, which it must outlive unless a handler of a signal destroys both.
class Engine
{
public:
    /// A scene's bodies are there, or, behind an Error, will never be.
    Signal<Scene&> SceneReady;
    /// The record of what went wrong in another process. Only a remote engine has any.
    Signal<const TagTree&> Error;

    virtual ~Engine() = default;

    /// Makes a scene of a graph, whose nodes are groups and the shapes of bodies.
    virtual std::unique_ptr<Scene> CreateScene(TagTree graph) = 0;

    virtual bool IsRemote() = 0;
};

/// Makes the engine that the configuration's "Backend" names: "RIR", which simulates in this process, or
/// "Remote". Raises diag::ValueError "invalid backend name" for any other. The objects must outlive it.
std::unique_ptr<Engine> CreateEngine(ObjectTree& objects, const TagTree& configuration);

} // namespace orvan::physics
