#include "physics/solver/settling.hpp"

#include "physics/solver/tuning.hpp"

#include <limits>

namespace orvan::physics::solver
{

bool Settling::IsAtRest() const
{
    return GetSpeedLimit() < tuning::kRest;
}

float Settling::GetSpeedLimit() const
{
    const float slowing = time_ - tuning::kPatience;
    return slowing < 0 ? std::numeric_limits<float>::infinity()
                       : tuning::kStirring * std::exp(-slowing / tuning::kSlowing);
}

void Settling::Watch(std::span<const Lanes> positions, float seconds)
{
    const auto isNear = [](Lanes position, Lanes place)
    {
        const Lanes way = position - place;
        return Dot(way, way) <= tuning::kStirringRange * tuning::kStirringRange;
    };
    const bool isSlowing = time_ >= tuning::kPatience;
    if (time_ > 0 && (isSlowing || std::ranges::equal(positions, places_, isNear)))
    {
        time_ += seconds;
        return;
    }
    places_.assign(positions.begin(), positions.end());
    time_ = seconds;
}

} // namespace orvan::physics::solver
