#pragma once

#include "physics/solver/lanes.hpp"

#include <span>
#include <vector>

namespace orvan::physics::solver
{

/// Lets cloth come to rest that only stirs on the spot, as physics engines let bodies sleep.
///
/// Folds that are pressed together have no place where all forces cancel out, and would tremble or creep for
/// ever. What hasn't gone far for a while is slowed down until it stops, and costs nothing from then on. So
/// each change from outside has to wake it.
class Settling
{
public:
    void Wake() { time_ = 0; }

    bool IsAtRest() const;

    /// How fast a vertex may be, in cm/s.
    float GetSpeedLimit() const;

    /// To be called after each step.
    void Watch(std::span<const Lanes> positions, float seconds);

private:
    /// For how long nothing has gone far from the places where it was.
    float time_ = 0;
    std::vector<Lanes> places_;
};

} // namespace orvan::physics::solver
