#include "physics/solver/coarse_cloth.hpp"

#include <functional>
#include <limits>
#include <queue>

namespace orvan::physics::solver
{

namespace
{

constexpr float kSpacing = 2;
constexpr float kReach = 2 * kSpacing;

/// Where a path goes on, and how long it is then.
struct Way
{
    float length;
    int vertex;

    friend auto operator<=>(const Way&, const Way&) = default;
};

} // namespace

CoarseCloth::CoarseCloth(const Fabric& fabric)
{
    const std::size_t verticesNum = fabric.GetAreas().size();
    std::vector<std::vector<Way>> ways(verticesNum);
    const auto connect = [&](const Edge& edge, float length)
    {
        ways[edge.x].push_back({length, edge.y});
        ways[edge.y].push_back({length, edge.x});
    };
    for (std::size_t edge = 0; edge < fabric.GetEdges().size(); ++edge)
        connect(fabric.GetEdges()[edge], fabric.GetLengths()[edge]);
    // Along edges only, paths would be up to a sixth too long.
    fabric.ForEachDiagonal(connect);

    std::vector<std::vector<Way>> hubsNear(verticesNum);
    std::vector<bool> isCovered(verticesNum);
    std::vector<float> lengths(verticesNum, std::numeric_limits<float>::infinity());
    for (std::size_t vertex = 0; vertex < verticesNum; ++vertex)
    {
        if (isCovered[vertex])
            continue;
        const int hub = static_cast<int>(hubs_.size());
        hubs_.push_back(static_cast<int>(vertex));
        for (const auto& [length, other] : hubsNear[vertex])
            bounds_.push_back({other, hub, length});

        std::vector<int> reached = {hubs_.back()};
        std::priority_queue<Way, std::vector<Way>, std::greater<Way>> next;
        next.push({0, hubs_.back()});
        lengths[vertex] = 0;
        while (!next.empty())
        {
            const auto [length, at] = next.top();
            next.pop();
            if (length > lengths[at])
                continue;
            hubsNear[at].push_back({length, hub});
            if (length < kSpacing)
                isCovered[at] = true;
            for (const auto& [step, neighbour] : ways[at])
            {
                if (length + step >= std::min(lengths[neighbour], kReach))
                    continue;
                lengths[neighbour] = length + step;
                next.push({lengths[neighbour], neighbour});
                reached.push_back(neighbour);
            }
        }
        for (const int at : reached)
            lengths[at] = std::numeric_limits<float>::infinity();
    }

    for (std::vector<Way>& hubs : hubsNear)
    {
        std::ranges::sort(hubs);
        Lead lead = {};
        float sum = 0;
        for (std::size_t index = 0; index < std::min<std::size_t>(hubs.size(), 4); ++index)
        {
            const float nearness = 1 - hubs[index].length / kReach;
            lead.hubs[index] = hubs[index].vertex;
            lead.weights[index] = nearness * nearness;
            sum += lead.weights[index];
        }
        for (float& weight : lead.weights)
            weight /= sum;
        leads_.push_back(lead);
    }
    positions_.resize(hubs_.size());
    shifts_.resize(hubs_.size());
}

void CoarseCloth::Solve(Lanes* positions)
{
    for (std::size_t hub = 0; hub < hubs_.size(); ++hub)
        positions_[hub] = WithoutMass(positions[hubs_[hub]]);
    shifts_ = positions_;

    const auto tighten = [&](const Bound& bound)
    {
        Lanes& first = positions_[bound.first];
        Lanes& second = positions_[bound.second];
        const Lanes way = second - first;
        const float squaredLength = Dot(way, way);
        if (squaredLength <= bound.distance * bound.distance)
            return;
        const Lanes shift = way * (0.5f * (1 - bound.distance / std::sqrt(squaredLength)));
        first += shift;
        second -= shift;
    };
    // The other way round each time, so that no side of the cloth is drawn along.
    if (isForward_)
        std::for_each(bounds_.begin(), bounds_.end(), tighten);
    else
        std::for_each(bounds_.rbegin(), bounds_.rend(), tighten);
    isForward_ = !isForward_;

    for (std::size_t hub = 0; hub < hubs_.size(); ++hub)
        shifts_[hub] = positions_[hub] - shifts_[hub];
    ForBlocks(static_cast<int>(leads_.size()), 1024,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                  {
                      if (positions[vertex][3] == 0)
                          continue;
                      const auto& [hubs, weights] = leads_[vertex];
                      for (int index = 0; index < 4; ++index)
                          positions[vertex] += shifts_[hubs[index]] * weights[index];
                  }
              });
}

} // namespace orvan::physics::solver
