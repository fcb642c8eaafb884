#include "physics/solver/solver.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/topology.hpp"
#include "runtime/bits/error/error.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <memory>
#include <vector>

namespace orvan::physics::solver
{

namespace
{

using numeric::geometry::IsInside;

bool IsFinite(float value)
{
    return std::isfinite(value);
}

bool IsFinite(const Vector3& vector)
{
    return std::isfinite(vector.x) && std::isfinite(vector.y) && std::isfinite(vector.z);
}

template <typename Value>
void CheckFinite(std::span<const Value> values)
{
    if (!std::ranges::all_of(values, [](const Value& value) { return IsFinite(value); }))
        ORVAN_RAISE(rt::diag::ArgumentError, "number is not finite");
}

void CheckCount(std::size_t count, std::size_t expected)
{
    if (count != expected)
        ORVAN_RAISE(rt::diag::ArgumentError, "array length is invalid", rt::diag::SizeInfo(count));
}

/// What both kinds of shapes keep.
struct Vertices
{
    std::vector<Vector3> positions;
    std::vector<Vector3> velocities;
    std::vector<Triangle> triangles;

    Vertices(std::span<const Vector3> positions, std::span<const Triangle> triangles)
        : positions(positions.begin(), positions.end()), velocities(positions.size())
    {
        CheckFinite(positions);
        std::ranges::copy_if(triangles, std::back_inserter(this->triangles),
                             [&](const Triangle& triangle) { return IsInside(triangle, positions.size()); });
    }

    std::optional<RayHit> CastRay(const Vector3& origin, const Vector3& direction) const
    {
        std::optional<RayHit> nearest;
        for (const Triangle& triangle : triangles)
        {
            const Vector3 a = positions[triangle.x] - origin;
            const Vector3 b = positions[triangle.y] - origin;
            const Vector3 c = positions[triangle.z] - origin;
            const float weights[] = {Dot(direction, Cross(b, c)), Dot(direction, Cross(c, a)),
                                     Dot(direction, Cross(a, b))};
            const auto [least, greatest] = std::ranges::minmax(weights);
            const Vector3 normal = Cross(b - a, c - a);
            const float distance = Dot(a, normal) / Dot(direction, normal);
            if ((least < 0 && greatest > 0) || !(distance >= 0) || (nearest && nearest->distance <= distance))
                continue;
            const auto nextToRay =
                std::ranges::max_element(weights, {}, [](float weight) { return std::abs(weight); });
            const int corners[] = {triangle.x, triangle.y, triangle.z};
            nearest = RayHit{corners[nextToRay - weights], distance};
        }
        return nearest;
    }
};

template <typename Interface>
class ShapeImpl : public Interface
{
public:
    ShapeImpl(std::span<const Vector3> positions, std::span<const Triangle> triangles)
        : vertices_(positions, triangles)
    {
    }

    std::size_t GetVerticesNum() const override { return vertices_.positions.size(); }

    void GetPositions(std::span<Vector3> positions) const override
    {
        CheckCount(positions.size(), GetVerticesNum());
        std::ranges::copy(vertices_.positions, positions.begin());
    }

    void GetVelocities(std::span<Vector3> velocities) const override
    {
        CheckCount(velocities.size(), GetVerticesNum());
        std::ranges::copy(vertices_.velocities, velocities.begin());
    }

    std::optional<RayHit> CastRay(const Vector3& origin, const Vector3& direction) const override
    {
        return vertices_.CastRay(origin, direction);
    }

    Vertices vertices_;
};

class BodyImpl : public ShapeImpl<Body>
{
public:
    using ShapeImpl::ShapeImpl;

    void Stop() override { remaining_ = 0; }

    void Move(std::span<const Vector3> positions, float seconds) override
    {
        CheckCount(positions.size(), GetVerticesNum());
        CheckFinite(positions);
        target_.assign(positions.begin(), positions.end());
        remaining_ = std::max(seconds, 0.0f);
        if (remaining_ == 0)
            vertices_.positions = target_;
    }

    void Advance(float seconds)
    {
        if (remaining_ <= 0)
            return;
        const float share = std::min(1.0f, seconds / remaining_);
        for (std::size_t vertex = 0; vertex < target_.size(); ++vertex)
            vertices_.positions[vertex] += (target_[vertex] - vertices_.positions[vertex]) * share;
        remaining_ -= seconds;
    }

private:
    std::vector<Vector3> target_;
    float remaining_ = 0;
};

class ClothImpl : public ShapeImpl<Cloth>
{
public:
    struct Spring
    {
        Edge edge;
        float length;
    };

    ClothImpl(std::span<const Vector3> positions, std::span<const Triangle> triangles)
        : ShapeImpl(positions, triangles), materials_(positions.size())
    {
        for (const auto& [a, b, c] : vertices_.triangles)
            for (const Edge& edge : {Edge{a, b}, Edge{b, c}, Edge{c, a}})
                lengths_[numeric::geometry::MakeEdgeKey(edge.x, edge.y)] =
                    Length(positions[edge.x] - positions[edge.y]);
    }

    void Stop() override { std::ranges::fill(vertices_.velocities, Vector3{}); }

    void SetMaterials(std::span<const Material> materials) override
    {
        CheckCount(materials.size(), GetVerticesNum());
        materials_.assign(materials.begin(), materials.end());
    }

    void SetEdgeLengths(std::span<const float> lengths) override
    {
        CheckFinite(lengths);
        CheckCount(lengths.size(), 3 * vertices_.triangles.size());
        for (std::size_t triangle = 0; triangle < vertices_.triangles.size(); ++triangle)
        {
            const auto& [a, b, c] = vertices_.triangles[triangle];
            lengths_[numeric::geometry::MakeEdgeKey(a, b)] = lengths[3 * triangle];
            lengths_[numeric::geometry::MakeEdgeKey(b, c)] = lengths[3 * triangle + 1];
            lengths_[numeric::geometry::MakeEdgeKey(c, a)] = lengths[3 * triangle + 2];
        }
    }

    void SetPleats(std::span<const Pleat>) override {}

    void SetSnaps(const Body&, std::span<const Snap>) override {}

    void SetFasteners(std::span<const Edge>) override {}

    void SetPositions(std::span<const Vector3> positions) override
    {
        CheckCount(positions.size(), GetVerticesNum());
        CheckFinite(positions);
        vertices_.positions.assign(positions.begin(), positions.end());
        Stop();
    }

    void MoveVertex(int vertex, const Vector3& displacement) override
    {
        vertices_.positions.at(vertex) += displacement;
    }

    void PushVertex(int vertex, const Vector3& velocity) override
    {
        vertices_.velocities.at(vertex) += velocity;
    }

    void Grip(int vertex, const GripSettings&) override
    {
        grip_ = vertex;
        gripPosition_ = vertices_.positions.at(vertex);
    }

    void MoveGrip(const Vector3& position) override { gripPosition_ = position; }

    void ReleaseGrip() override { grip_ = -1; }

    void PutOver(const Cloth&) override {}

    void GetTensions(std::span<float> tensions) const override { std::ranges::fill(tensions, 1.0f); }

    void GetPressures(std::span<float> pressures) const override { std::ranges::fill(pressures, 0.0f); }

    void Advance(float seconds, const Parameters& parameters,
                 const std::vector<std::unique_ptr<BodyImpl>>& bodies)
    {
        std::vector<Vector3>& positions = vertices_.positions;
        const std::vector<Vector3> before = positions;
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
            if (materials_[vertex].inverseMass > 0)
                positions[vertex] += (vertices_.velocities[vertex] + parameters.gravity * seconds) * seconds;
        if (grip_ >= 0)
            positions[grip_] = gripPosition_;
        for (const auto& [edge, length] : lengths_)
        {
            const Vector3 difference = positions[edge.y] - positions[edge.x];
            const float first = materials_[edge.x].inverseMass;
            const float second = materials_[edge.y].inverseMass;
            const float distance = Length(difference);
            if (distance == 0 || first + second == 0)
                continue;
            const Vector3 shift = difference * ((distance - length) / distance / (first + second));
            positions[edge.x] += shift * first;
            positions[edge.y] += shift * -second;
        }
        for (const auto& body : bodies)
            for (Vector3& position : positions)
                Leave(body->vertices_, position);
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
            vertices_.velocities[vertex] = (positions[vertex] - before[vertex]) * (0.999f / seconds);
    }

private:
    /// Puts a position that is shortly behind one of the body's triangles in front of it.
    static void Leave(const Vertices& body, Vector3& position)
    {
        constexpr float kThickness = 0.35f;
        for (const Triangle& triangle : body.triangles)
        {
            const Vector3 a = body.positions[triangle.x];
            const Vector3 b = body.positions[triangle.y];
            const Vector3 c = body.positions[triangle.z];
            const Vector3 normal = Normalized(Cross(b - a, c - a));
            const float height = Dot(position - a, normal);
            if (height > kThickness || height < -1 || Dot(Cross(b - a, position - a), normal) < 0 ||
                Dot(Cross(c - b, position - b), normal) < 0 || Dot(Cross(a - c, position - c), normal) < 0)
                continue;
            position += normal * (kThickness - height);
        }
    }

    std::map<Edge, float> lengths_;
    std::vector<Material> materials_;
    int grip_ = -1;
    Vector3 gripPosition_;
};

class SolverImpl : public Solver
{
public:
    Body& AddBody(std::span<const Vector3> positions, std::span<const Triangle> triangles) override
    {
        return *bodies_.emplace_back(std::make_unique<BodyImpl>(positions, triangles));
    }

    Cloth& AddCloth(std::span<const Vector3> positions, std::span<const Triangle> triangles) override
    {
        return *cloths_.emplace_back(std::make_unique<ClothImpl>(positions, triangles));
    }

    void Remove(const Shape& shape) override
    {
        const auto isShape = [&](const auto& other) { return other.get() == &shape; };
        std::erase_if(bodies_, isShape);
        std::erase_if(cloths_, isShape);
    }

    void SetParameters(const Parameters& parameters) override { parameters_ = parameters; }

    const Parameters& GetParameters() const override { return parameters_; }

    void Step(float seconds) override
    {
        constexpr float kSubstep = 0.001f;
        const int count = std::max(1, static_cast<int>(std::lround(seconds / kSubstep)));
        for (int substep = 0; substep < count; ++substep)
        {
            for (const auto& body : bodies_)
                body->Advance(seconds / count);
            for (const auto& cloth : cloths_)
                cloth->Advance(seconds / count, parameters_, bodies_);
        }
    }

    const Timings& GetTimings() const override { return timings_; }

private:
    std::vector<std::unique_ptr<BodyImpl>> bodies_;
    std::vector<std::unique_ptr<ClothImpl>> cloths_;
    Parameters parameters_;
    Timings timings_;
};

} // namespace

std::unique_ptr<Solver> CreateSolver()
{
    return std::make_unique<SolverImpl>();
}

} // namespace orvan::physics::solver
