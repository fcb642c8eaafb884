#include "samples/studio/cutting.hpp"

#include "samples/studio/smooth_step.hpp"

#include <algorithm>
#include <numbers>

namespace orvan::studio
{

Path Curve(const Vector2& start, const Vector2& firstHandle, const Vector2& secondHandle, const Vector2& end)
{
    constexpr int kSegmentsNum = 40;
    Path path;
    for (int index = 0; index <= kSegmentsNum; ++index)
    {
        const float t = static_cast<float>(index) / kSegmentsNum;
        const float rest = 1 - t;
        path.push_back(start * (rest * rest * rest) + firstHandle * (3 * rest * rest * t) +
                       secondHandle * (3 * rest * t * t) + end * (t * t * t));
    }
    return path;
}

Path Mirror(const Path& path)
{
    Path mirrored(path.rbegin(), path.rend());
    for (Vector2& point : mirrored)
        point.x = -point.x;
    return mirrored;
}

Path Join(Path first, const Path& second)
{
    first.insert(first.end(), second.begin() + 1, second.end());
    return first;
}

Vector3 PlaceAroundTorso(const Vector2& point, float halfWidth, bool isBack)
{
    const auto rise = [&](float start, float end) { return SmoothStep((point.y - start) / (end - start)); };
    constexpr Vector2 kShoulderTip = {18.6f, 147};
    const float angle = std::clamp(point.x / halfWidth, -1.0f, 1.0f) * std::numbers::pi_v<float> / 2;
    const float width = 0.738f * halfWidth;
    const float toShoulder = kShoulderTip.y + (kShoulderTip.x - std::abs(point.x)) * 0.43f - point.y;
    const float depth = 0.74f * width * std::sqrt(std::clamp(toShoulder / 13, 0.0f, 1.0f));
    const float bust = isBack ? 0 : 0.16f * rise(112, 124);
    return {width * std::sin(angle) * (1 + 0.1f * rise(128, 140)), point.y + 0.8f * rise(125, 140),
            (isBack ? -1 : 1) * depth * (1 + bust) * std::cos(angle)};
}

} // namespace orvan::studio
