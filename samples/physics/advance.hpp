#pragma once

#include "samples/physics/scene.hpp"

#include <chrono>

namespace orvan::simulator
{

/// Some steps of a scene, made one by one.
class Advance
{
public:
    /// Begins with what the content of "Advance" asks for.
    Advance(Scene& scene, const TagTree& content);
    Advance(const Advance&) = delete;
    ~Advance();

    bool IsDone() const { return stepsMade_ == steps_; }

    /// Makes the next step.
    void Step();

    /// Answers "Advance".
    TagTree Report();

private:
    using Clock = std::chrono::steady_clock;

    TagTree Measure() const;

    Scene& scene_;
    const Clock::time_point start_ = Clock::now();
    const TagTree bodies_;
    const TagTree statsFilter_;
    const unsigned steps_;
    unsigned stepsMade_ = 0;
    /// Those that hold again afterwards.
    std::optional<TagTree> parameters_;
    Clock::duration simulation_ = {};
    physics::solver::Timings timings_;
};

} // namespace orvan::simulator
