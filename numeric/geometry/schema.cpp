/*
 * Merges paths into trees of names; the one for the duration names is built on the first call and
 * then shared by reference between the callers.
 */
#include "numeric/geometry/schema.hpp"

namespace orvan::numeric::geometry
{

TagTree MakeMask(std::initializer_list<rt::bits::ttree::Path> paths)
{
    TagTree mask;
    for (const rt::bits::ttree::Path& path : paths)
        Merge(mask, path);
    return mask;
}

const TagTree& SimulationDurations()
{
    static const TagTree durations = MakeMask({"AdvanceDuration", "SimulateDuration", "SolverDuration",
                                               "CdDuration", "CrDuration", "OtherDuration"});
    return durations;
}

} // namespace orvan::numeric::geometry
