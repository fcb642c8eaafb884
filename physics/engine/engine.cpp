/*
 * Chooses the engine by an exact comparison of the configured backend name, where a missing entry
 * counts as "RIR", and hands the objects and the whole configuration on to that engine's factory.
 */
#include "physics/engine/engine.hpp"

#include "physics/engine/remote/engine.hpp"
#include "physics/engine/rir/engine.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::physics
{

std::unique_ptr<Engine> CreateEngine(ObjectTree& objects, const TagTree& configuration)
{
    const auto backend = FetchOr<const_string>(configuration, "Backend", "RIR");
    if (backend == "RIR")
        return CreateRirEngine(objects, configuration);
    if (backend == "Remote")
        return CreateRemoteEngine(objects, configuration);
    ORVAN_RAISE(rt::diag::ValueError, "invalid backend name", rt::diag::NameInfo(backend));
}

} // namespace orvan::physics
