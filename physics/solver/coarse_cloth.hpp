#pragma once

#include "physics/solver/fabric.hpp"

namespace orvan::physics::solver
{

/// Keeps large distances on a fine cloth from growing, which its edges would take too many passes for.
class CoarseCloth
{
public:
    /// For the state of rest that the fabric has now.
    explicit CoarseCloth(const Fabric& fabric);

    void Solve(Lanes* positions);

private:
    /// Two hubs, which are never farther apart than this on the cloth.
    struct Bound
    {
        int first, second;
        float distance;
    };

    /// Vertices spread over the cloth.
    std::vector<int> hubs_;
    std::vector<Bound> bounds_;
    bool isForward_ = true;
    std::vector<Lanes> positions_;
    std::vector<Lanes> shifts_;

    /// The hubs that a vertex follows, and how much it follows each.
    struct Lead
    {
        int hubs[4];
        float weights[4];
    };

    std::vector<Lead> leads_;
};

} // namespace orvan::physics::solver
