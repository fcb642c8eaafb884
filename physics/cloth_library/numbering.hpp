#pragma once

#include "physics/cloth_library/interface.hpp"
#include "runtime/bits/container/array/array.hpp"

#include <algorithm>
#include <vector>

namespace orvan::physics::rir
{

/// How much a body has of each kind that is numbered through all bodies.
struct Counts
{
    unsigned vertices = 0;
    unsigned faces = 0;
    unsigned layers = 0;
    unsigned buttons = 0;
    unsigned pleats = 0;
    unsigned connections = 0;
};

/// The numbering of what bodies consist of, body after body.
class Numbering
{
public:
    using Kind = unsigned Counts::*;

    void Add(const Counts& counts)
    {
        bodies_.push_back({totals_, counts});
        for (const Kind kind : {&Counts::vertices, &Counts::faces, &Counts::layers, &Counts::buttons,
                                &Counts::pleats, &Counts::connections})
            totals_.*kind += counts.*kind;
    }

    unsigned GetTotal(Kind kind) const { return totals_.*kind; }

    /// A body that isn't there has nothing.
    Run GetRun(unsigned body, Kind kind) const
    {
        return body < bodies_.size() ? Run{bodies_[body].first.*kind, bodies_[body].counts.*kind} : Run();
    }

    /// What a body has of a total array.
    template <typename T>
    std::span<T> Cut(std::span<T> total, unsigned body, Kind kind) const
    {
        const auto [first, count] = GetRun(body, kind);
        return total.subspan(first, count);
    }

    /// Raises diag::LookupError "index is out of range" for a number that nothing has.
    unsigned FindOwner(unsigned number, Kind kind) const
    {
        rt::bits::CheckIndex(number, GetTotal(kind));
        const auto owner = std::ranges::find_if(bodies_, [&](const Body& body)
                                                { return number - body.first.*kind < body.counts.*kind; });
        return static_cast<unsigned>(owner - bodies_.begin());
    }

private:
    struct Body
    {
        Counts first;
        Counts counts;
    };

    std::vector<Body> bodies_;
    Counts totals_;
};

} // namespace orvan::physics::rir
