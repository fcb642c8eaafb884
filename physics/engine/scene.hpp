#pragma once

#include "physics/engine/body.hpp"
#include "physics/engine/ray.hpp"
#include "physics/engine/signal.hpp"

namespace boost::filesystem
{

class path;

} // namespace boost::filesystem

namespace orvan::physics
{

/// Bodies that are simulated together. A scene belongs to one thread.
///
/// A local scene does everything at once and signals before it returns. A remote one only sends, and signals
/// when the router delivers the answer. Handlers may do anything, and destroy the scene and its engine.
class Scene
{
public:
    /// A call of Advance is done, even if it failed.
    Signal<> Advanced;
    /// A ray has met a particle of a body. The last number is the token of its CastRay.
    Signal<Body&, unsigned, unsigned> RayHit;
    Signal<unsigned> RayMissed;

    virtual ~Scene() = default;

    /// The kernel of a local scene, or the const_string name of a remote one's endpoint.
    virtual std::any GetNative() = 0;

    /// Simulates some steps, with parameters that hold for these only.
    virtual void Advance(unsigned steps, const TagTree* parameters = nullptr) = 0;

    /// The steps that are done. Failed ones count.
    virtual unsigned GetSteps() = 0;

    virtual void SetParameters(const TagTree& parameters) = 0;

    /// The values of the parameters that the request's children name. Raises NavigationError for others.
    virtual TagTree GetParameters(const TagTree& request) = 0;

    /// The groups and bodies, as they were given to Engine::CreateScene: GetBody tells what is at a node.
    /// Null until the scene is ready, and empty if that has failed.
    virtual const ObjectTree* GetBodies() = 0;

    /// Looks for the first particle that a ray meets, in all bodies or in those of a group. The answer comes
    /// as a signal with the token; only a local scene returns it, too.
    virtual Body* CastRay(const Ray& ray, unsigned& particle, std::optional<unsigned> group,
                          unsigned token) = 0;

    /// What is known of the last steps. The request's "Persist" names what is to be measured from now on.
    virtual TagTree Statistics(const TagTree& request) = 0;

    /// Writes the state to files if the configuration wants that for the alias, or else for the name. What is
    /// null is looked up, and may be used again. A remote scene does nothing.
    virtual void Dump(const const_string& name, const std::optional<const_string>& alias,
                      const TagTree*& filter, const boost::filesystem::path*& directory) = 0;
};

} // namespace orvan::physics
