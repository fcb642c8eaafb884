#pragma once

#include <algorithm>
#include <cmath>

namespace orvan::physics
{

/// The time that a body needs to get somewhere: whole steps, though others may last longer or shorter than
/// those that it has left with.
class Journey
{
public:
    /// Takes one step at least. What is no time takes just one.
    Journey(float seconds, float timeStep) : wanted_(std::isfinite(seconds) ? seconds : 0) { Plan(timeStep); }

    /// What is left with the speed that it has.
    float GetSeconds() const { return seconds_; }

    bool IsOver() const { return 0.5f * timeStep_ > seconds_; }

    /// To be called before a step. Returns whether another speed is needed to arrive in time.
    bool Plan(float timeStep)
    {
        if (timeStep == timeStep_)
            return false;
        timeStep_ = timeStep;
        seconds_ = timeStep * std::max(1.0f, std::floor(wanted_ / timeStep + 0.5f));
        return true;
    }

    void MakeStep()
    {
        wanted_ -= timeStep_;
        seconds_ -= timeStep_;
    }

private:
    /// What is left of the time that was asked for.
    float wanted_;
    float seconds_ = 0;
    float timeStep_ = 0;
};

} // namespace orvan::physics
