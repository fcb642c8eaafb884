#include "samples/studio/editor/picture.hpp"

#include "numeric/geometry/bounds.hpp"
#include "samples/studio/smooth_step.hpp"

#include <tbb/parallel_for.h>

#include <algorithm>
#include <array>
#include <cmath>

namespace orvan::studio
{

namespace
{

using numeric::Triangle;

/// How many samples a pixel has in each direction.
constexpr int kSampling = 3;
constexpr Vector3 kBackground = {0.80f, 0.83f, 0.87f};
constexpr float kInfinity = std::numeric_limits<float>::infinity();

/// Calls draw(x, y, weights) for all points of a raster in a triangle whose corners are given in its units.
/// Only rows from `top` to before `bottom` are drawn.
template <typename Draw>
void Rasterize(const std::array<Vector3, 3>& corners, int width, int top, int bottom, const Draw& draw)
{
    const auto& [a, b, c] = corners;
    const float area = (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
    if (std::abs(area) < 1e-9f)
        return;
    const auto clampTo = [](float value, int low, int high)
    { return static_cast<int>(std::clamp(value, static_cast<float>(low), static_cast<float>(high))); };
    const int firstX = clampTo(std::min({a.x, b.x, c.x}), 0, width);
    const int lastX = clampTo(std::max({a.x, b.x, c.x}) + 1, 0, width);
    const int firstY = clampTo(std::min({a.y, b.y, c.y}), top, bottom);
    const int lastY = clampTo(std::max({a.y, b.y, c.y}) + 1, top, bottom);
    for (int y = firstY; y < lastY; ++y)
        for (int x = firstX; x < lastX; ++x)
        {
            const float wayX = static_cast<float>(x) + 0.5f - a.x;
            const float wayY = static_cast<float>(y) + 0.5f - a.y;
            const float second = (wayX * (c.y - a.y) - wayY * (c.x - a.x)) / area;
            const float third = ((b.x - a.x) * wayY - (b.y - a.y) * wayX) / area;
            if (second >= 0 && third >= 0 && second + third <= 1)
                draw(x, y, Vector3{1 - second - third, second, third});
        }
}

/// Calls draw(top, bottom) for bands of rows, on all threads.
template <typename Draw>
void ForBands(int height, const Draw& draw)
{
    constexpr int kBandsNum = 32;
    tbb::parallel_for(0, kBandsNum,
                      [&](int band) { draw(height * band / kBandsNum, height * (band + 1) / kBandsNum); });
}

template <typename Value>
std::array<Value, 3> CornersOf(const Triangle& triangle, std::span<const Value> values)
{
    return {values[triangle.x], values[triangle.y], values[triangle.z]};
}

template <int N>
numeric::sda::Vector<N, float> InterpolateIn(const Triangle& triangle, const Vector3& weights,
                                             std::span<const numeric::sda::Vector<N, float>> values)
{
    const auto [a, b, c] = CornersOf(triangle, values);
    return Interpolate(weights, a, b, c);
}

/// The distance from the light of what it reaches first.
class ShadowMap
{
public:
    ShadowMap(const Vector3& towardsLight, const Vector3& middle)
        : light_(towardsLight),
          right_(Normalized(Cross(light_, {0, 0, 1}))),
          up_(Cross(right_, light_)),
          middle_(middle),
          heights_(kSize * kSize, -kInfinity)
    {
    }

    void Draw(const Model& model)
    {
        std::vector<Vector3> places;
        for (const Vector3& position : model.positions)
            places.push_back(Project(position));
        ForBands(kSize,
                 [&](int top, int bottom)
                 {
                     for (const Triangle& triangle : model.triangles)
                         Rasterize(CornersOf<Vector3>(triangle, places), kSize, top, bottom,
                                   [&](int x, int y, const Vector3& weights)
                                   {
                                       float& height = heights_[y * kSize + x];
                                       height =
                                           std::max(height, InterpolateIn<3>(triangle, weights, places).z);
                                   });
                 });
    }

    /// How much of the light reaches a point, from 0 to 1.
    float Measure(const Vector3& point) const
    {
        constexpr int kRadius = 6;
        constexpr int kStep = 2;
        constexpr float kTolerance = 0.25f;
        const Vector3 place = Project(point);
        if (!(std::abs(place.x) < 2 * kSize && std::abs(place.y) < 2 * kSize))
            return 1;
        int litNum = 0;
        int count = 0;
        for (int y = static_cast<int>(place.y) - kRadius; y <= place.y + kRadius; y += kStep)
            for (int x = static_cast<int>(place.x) - kRadius; x <= place.x + kRadius; x += kStep)
            {
                const bool isInMap = x >= 0 && y >= 0 && x < kSize && y < kSize;
                litNum += !isInMap || heights_[y * kSize + x] < place.z + kTolerance;
                ++count;
            }
        return static_cast<float>(litNum) / static_cast<float>(count);
    }

private:
    static constexpr int kSize = 2048;
    static constexpr float kWidth = 250; // in centimetres

    Vector3 Project(const Vector3& position) const
    {
        const Vector3 way = position - middle_;
        return {(Dot(way, right_) / kWidth + 0.5f) * kSize, (Dot(way, up_) / kWidth + 0.5f) * kSize,
                Dot(way, light_)};
    }

    Vector3 light_;
    Vector3 right_;
    Vector3 up_;
    Vector3 middle_;
    std::vector<float> heights_;
};

/// What is seen at one place of a picture.
struct Sample
{
    float depth = kInfinity;
    Vector3 position = {};
    Vector3 normal = {};
    Vector3 color = {};
    /// How much of it is lost in the background.
    float haze = 0;
};

class View
{
public:
    View(int width, int height, const Camera& camera)
        : width_(width),
          height_(height),
          eye_(camera.position),
          target_(camera.target),
          forward_(Normalized(camera.target - camera.position)),
          right_(Normalized(Cross(forward_, {0, 1, 0}))),
          up_(Cross(right_, forward_)),
          middle_(Vector2{static_cast<float>(width), static_cast<float>(height)} / 2),
          scale_(middle_.y / std::tan(camera.angle / 2)),
          samples_(width * height)
    {
        // From over the camera's left shoulder, and always from well above.
        const Vector3 light = Normalized(Vector3{-0.45f, 0.8f, 0.55f} - right_ * 0.25f - forward_ * 0.5f);
        light_ = Normalized(Vector3{light.x, std::max(light.y, 0.75f), light.z});
    }

    const Vector3& GetLight() const { return light_; }

    void Draw(const Model& model)
    {
        std::vector<Vector3> places;
        for (const Vector3& position : model.positions)
            places.push_back(Project(position));
        ForBands(height_,
                 [&](int top, int bottom)
                 {
                     for (const Triangle& triangle : model.triangles)
                         Draw(model, triangle, places, top, bottom);
                 });
    }

    void DrawFloor()
    {
        constexpr float kFarthest = 2500;
        constexpr Vector3 kColor = {0.80f, 0.79f, 0.77f};
        for (int y = 0; y < height_; ++y)
            for (int x = 0; x < width_; ++x)
            {
                const Vector3 ray = forward_ +
                                    right_ * ((static_cast<float>(x) + 0.5f - middle_.x) / scale_) -
                                    up_ * ((static_cast<float>(y) + 0.5f - middle_.y) / scale_);
                const float depth = -eye_.y / ray.y;
                Sample& sample = samples_[y * width_ + x];
                if (!(depth > 0 && depth < std::min(sample.depth, kFarthest)))
                    continue;
                const Vector3 position = eye_ + ray * depth;
                const float distance = std::hypot(position.x - target_.x, position.z - target_.z);
                sample = {depth, position, {0, 1, 0}, kColor, SmoothStep((distance - 150) / 500)};
            }
    }

    Vector3 Shade(int x, int y, const ShadowMap& shadows) const
    {
        const Sample& sample = samples_[y * width_ + x];
        if (sample.depth == kInfinity)
            return kBackground;
        const Vector3& normal = sample.normal;
        const float lit = shadows.Measure(sample.position + normal * 0.35f);
        const float direct = 0.8f * lit * std::max(0.0f, Dot(normal, light_));
        const float fromSky = 0.5f + 0.5f * normal.y;
        const float fromSide = std::max(0.0f, Dot(normal, Normalized(right_ * 0.8f - forward_)));
        const Vector3 indirect = Vector3{0.36f, 0.40f, 0.46f} * fromSky + Vector3{0.10f, 0.09f, 0.08f} +
                                 Vector3{0.16f, 0.16f, 0.18f} * fromSide;
        const Vector3 halfway = Normalized(light_ + Normalized(eye_ - sample.position));
        const float gloss = 0.1f * lit * std::pow(std::max(0.0f, Dot(normal, halfway)), 24.0f);
        const Vector3 color =
            sample.color * (Vector3{1, 0.96f, 0.9f} * direct + indirect * MeasureOpenness(x, y)) +
            Vector3{gloss, gloss, gloss};
        return Blend(kBackground, color, sample.haze);
    }

private:
    /// The place in the picture, with the depth.
    Vector3 Project(const Vector3& position) const
    {
        const Vector3 way = position - eye_;
        const float depth = Dot(way, forward_);
        return {middle_.x + Dot(way, right_) * scale_ / depth, middle_.y - Dot(way, up_) * scale_ / depth,
                depth};
    }

    void Draw(const Model& model, const Triangle& triangle, std::span<const Vector3> places, int top,
              int bottom)
    {
        constexpr float kNearest = 1;
        constexpr float kInnerSide = 0.75f; // is darker
        const auto corners = CornersOf(triangle, places);
        if (std::min({corners[0].z, corners[1].z, corners[2].z}) < kNearest)
            return;
        const auto [a, b, c] = CornersOf<Vector3>(triangle, model.positions);
        const bool isBack = Dot(Cross(b - a, c - a), a - eye_) > 0;
        Rasterize(
            corners, width_, top, bottom,
            [&](int x, int y, const Vector3& onPicture)
            {
                const Vector3 shares = {onPicture.x / corners[0].z, onPicture.y / corners[1].z,
                                        onPicture.z / corners[2].z};
                const float depth = 1 / (shares.x + shares.y + shares.z);
                Sample& sample = samples_[y * width_ + x];
                if (depth >= sample.depth)
                    return;
                const Vector3 weights = shares * depth;
                const Vector3 normal = Normalized(InterpolateIn<3>(triangle, weights, model.normals));
                const Vector2 uv =
                    model.uvs.empty() ? Vector2{} : InterpolateIn<2>(triangle, weights, model.uvs);
                const Vector3 color = model.texture(uv) * (isBack ? kInnerSide : 1);
                sample = {depth, Interpolate(weights, a, b, c), isBack ? normal * -1 : normal, color, 0};
            });
    }

    /// How much of the surrounding light gets there past what is near, from 0 to 1.
    float MeasureOpenness(int x, int y) const
    {
        constexpr Vector2 kDirections[] = {{1, 0},       {-1, 0},        {0, 1},        {0, -1},
                                           {0.7f, 0.7f}, {-0.7f, 0.7f},  {0.7f, -0.7f}, {-0.7f, -0.7f},
                                           {0.4f, 0.2f}, {-0.4f, -0.2f}, {0.2f, -0.4f}, {-0.2f, 0.4f}};
        const Sample& sample = samples_[y * width_ + x];
        float covered = 0;
        int count = 0;
        for (const float radius : {1.5f, 5.0f})
            for (const Vector2& direction : kDirections)
            {
                const Vector2 way = direction * (radius * scale_ / sample.depth);
                const int otherX = x + static_cast<int>(way.x);
                const int otherY = y + static_cast<int>(way.y);
                if (otherX < 0 || otherY < 0 || otherX >= width_ || otherY >= height_)
                    continue;
                ++count;
                const Sample& other = samples_[otherY * width_ + otherX];
                const Vector3 between = other.position - sample.position;
                const float distance = Length(between);
                if (other.depth < kInfinity && distance > 1e-3f)
                    covered += std::max(0.0f, Dot(between, sample.normal) / distance - 0.08f) *
                               std::clamp(2 - distance / (2 * radius), 0.0f, 1.0f);
            }
        return std::clamp(1 - 1.5f * covered / static_cast<float>(std::max(1, count)), 0.15f, 1.0f);
    }

    int width_;
    int height_;
    Vector3 eye_;
    Vector3 target_;
    Vector3 forward_;
    Vector3 right_;
    Vector3 up_;
    Vector2 middle_;
    float scale_;
    Vector3 light_;
    std::vector<Sample> samples_;
};

std::uint8_t ToByte(float part)
{
    constexpr float kGamma = 1.9f;
    return static_cast<std::uint8_t>(255 * std::pow(part, 1 / kGamma) + 0.5f);
}

} // namespace

codec::Image DrawPicture(int width, int height, const Camera& camera, std::span<const Model> models)
{
    View view(width * kSampling, height * kSampling, camera);
    ShadowMap shadows(view.GetLight(), camera.target);
    for (const Model& model : models)
    {
        view.Draw(model);
        shadows.Draw(model);
    }
    view.DrawFloor();

    codec::Image picture = codec::MakeImage(codec::PixelFormat::Bgra8, width, height);
    tbb::parallel_for(0, height,
                      [&](int y)
                      {
                          for (int x = 0; x < width; ++x)
                          {
                              Vector3 sum = {};
                              for (int sample = 0; sample < kSampling * kSampling; ++sample)
                                  sum += Map([](float part) { return std::clamp(part, 0.0f, 1.0f); },
                                             view.Shade(x * kSampling + sample % kSampling,
                                                        y * kSampling + sample / kSampling, shadows));
                              const Vector3 mean = sum / (kSampling * kSampling);
                              std::ranges::copy(std::array{ToByte(mean.z), ToByte(mean.y), ToByte(mean.x),
                                                           std::uint8_t{255}},
                                                picture.pixels.begin() + 4 * (y * width + x));
                          }
                      });
    return picture;
}

} // namespace orvan::studio
