#include "samples/studio/paint.hpp"

#include "numeric/geometry/cuboid.hpp"

#include <algorithm>
#include <memory>
#include <ranges>

namespace orvan::studio
{

namespace
{

float MeasureDistance(const Path& line, const Vector2& point)
{
    float least = std::numeric_limits<float>::infinity();
    for (std::size_t index = 1; index < line.size(); ++index)
    {
        const Vector2 side = line[index] - line[index - 1];
        const Vector2 way = point - line[index - 1];
        const float share = std::clamp(Dot(way, side) / Dot(side, side), 0.0f, 1.0f);
        const Vector2 rest = way - side * share;
        least = std::min(least, Dot(rest, rest));
    }
    return std::sqrt(least);
}

/// How far the points of a piece are from some of its edges. Pictures ask for it very often.
class DistanceMap
{
public:
    DistanceMap(const Pattern& pattern, std::span<const int> edges)
    {
        const auto [minimum, maximum] = numeric::sda::BoundsOf<2>(pattern.edges | std::views::join);
        origin_ = minimum;
        width_ = static_cast<int>((maximum.x - minimum.x) / kCell) + 2;
        const int height = static_cast<int>((maximum.y - minimum.y) / kCell) + 2;
        for (int cell = 0; cell < width_ * height; ++cell)
        {
            const Vector2 point =
                origin_ +
                Vector2{static_cast<float>(cell % width_), static_cast<float>(cell / width_)} * kCell;
            float& distance = distances_.emplace_back(std::numeric_limits<float>::max());
            for (const int edge : edges)
                distance = std::min(distance, MeasureDistance(pattern.edges[edge], point));
        }
    }

    float Measure(const Vector2& point) const
    {
        const Vector2 place = (point - origin_) / kCell;
        const int height = static_cast<int>(distances_.size()) / width_;
        const int x = std::clamp(static_cast<int>(place.x), 0, width_ - 2);
        const int y = std::clamp(static_cast<int>(place.y), 0, height - 2);
        const float* const cell = &distances_[y * width_ + x];
        const float across = std::clamp(place.x - static_cast<float>(x), 0.0f, 1.0f);
        return std::lerp(std::lerp(cell[0], cell[1], across),
                         std::lerp(cell[width_], cell[width_ + 1], across),
                         std::clamp(place.y - static_cast<float>(y), 0.0f, 1.0f));
    }

private:
    static constexpr float kCell = 0.25f;

    Vector2 origin_;
    int width_;
    std::vector<float> distances_;
};

} // namespace

Paint MakePaint(const Garment& garment, int piece)
{
    const Design& design = garment.design;
    std::vector<int> sewn;
    for (const auto& [firstPattern, firstEdge, secondPattern, secondEdge] : design.seams)
    {
        if (firstPattern == piece)
            sewn.push_back(firstEdge);
        if (secondPattern == piece)
            sewn.push_back(secondEdge);
    }
    std::vector<int> free;
    for (int edge = 0; edge < static_cast<int>(design.patterns[piece].edges.size()); ++edge)
        if (std::ranges::find(sewn, edge) == sewn.end())
            free.push_back(edge);
    std::vector<Vector2> buttons;
    for (const Button& button : design.buttons)
        if (button.holePattern == piece)
            buttons.push_back(button.hole);

    const auto seams = std::make_shared<DistanceMap>(design.patterns[piece], sewn);
    const auto hems = std::make_shared<DistanceMap>(design.patterns[piece], free);
    return [seams, hems, buttons, color = design.fabric.color](const Vector2& point) -> Vector3
    {
        constexpr float kButtonRadius = 0.8f;
        constexpr float kHemWidth = 1.2f;
        constexpr float kStitch = 0.08f;
        for (const Vector2& button : buttons)
            if (Dot(point - button, point - button) < kButtonRadius * kButtonRadius)
                return {0.92f, 0.89f, 0.82f};
        const bool isStitched =
            seams->Measure(point) < 2 * kStitch || std::abs(hems->Measure(point) - kHemWidth) < kStitch;
        return color(point) * (isStitched ? 0.6f : 1);
    };
}

} // namespace orvan::studio
