// Cloths that differ in one property must differ in what it means, by about as much.

#include "physics/solver/solver.hpp"
#include "tests/physics/meshes.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

namespace orvan::physics::solver
{

namespace
{

using Positions = std::vector<Vector3>;

Positions GetPositions(const Shape& shape)
{
    Positions positions(shape.GetVerticesNum());
    shape.GetPositions(positions);
    return positions;
}

/// Simulates a sheet of one material, with other parameters than usual.
struct Trial
{
    Trial(const Mesh& mesh, const Material& material, const Parameters& parameters = {})
        : solver(CreateSolver()), cloth(solver->AddCloth(mesh.positions, mesh.triangles))
    {
        solver->SetParameters(parameters);
        materials.assign(mesh.positions.size(), material);
        cloth.SetMaterials(materials);
    }

    void Pin(const std::function<bool(const Vector3&)>& isPinned)
    {
        const Positions positions = GetPositions(cloth);
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
            if (isPinned(positions[vertex]))
                materials[vertex].inverseMass = 0;
        cloth.SetMaterials(materials);
    }

    /// Changes cloth that has been simulated. In a sheet of 20, every other row gets the other value.
    void Change(float Material::*property, float value, float otherValue)
    {
        Run(0.01f);
        for (std::size_t vertex = 0; vertex < materials.size(); ++vertex)
            materials[vertex].*property = vertex / 21 % 2 ? otherValue : value;
        cloth.SetMaterials(materials);
    }

    Positions Run(float seconds)
    {
        for (int step = 0; step < std::lround(100 * seconds); ++step)
            solver->Step(0.01f);
        return GetPositions(cloth);
    }

    std::unique_ptr<Solver> solver;
    Cloth& cloth;
    std::vector<Material> materials;
};

float GetLowest(const Positions& positions)
{
    return std::ranges::min_element(positions, {}, &Vector3::y)->y;
}

Vector3 GetMean(const Positions& positions)
{
    Vector3 sum = {};
    for (const Vector3& position : positions)
        sum += position;
    return sum / static_cast<float>(positions.size());
}

/// A sheet of 20 cm that hangs down from its upper border.
Mesh MakeCurtain()
{
    Mesh mesh = MakeSheet(20, 20, 0);
    for (Vector3& position : mesh.positions)
        position = {position.x, position.z - 10, 0};
    return mesh;
}

/// The rows of its vertices take turns between two stiffnesses.
float MeasureStretch(float stiffness, float otherStiffness, float inverseMass = 1)
{
    Trial trial(MakeCurtain(), {.inverseMass = inverseMass});
    trial.Pin([](const Vector3& position) { return position.y > -0.1f; });
    trial.Change(&Material::stretchStiffness, stiffness, otherStiffness);
    return -20 - GetLowest(trial.Run(5));
}

TEST(Material, StretchesByItsStiffness)
{
    // From 0 to 1, it grows a thousand times.
    const float stiff = MeasureStretch(0.75f, 0.75f);
    const float soft = MeasureStretch(0.5f, 0.5f);
    EXPECT_GT(stiff, 0.05f);
    EXPECT_NEAR(soft / stiff, std::pow(1000, 0.25f), 1.5f);
    const float between = MeasureStretch(0.75f, 0.5f);
    EXPECT_NEAR(between / stiff, std::pow(1000, 0.125f), 0.5f) << "half-way";
}

TEST(Material, StretchesByItsMass)
{
    const float light = MeasureStretch(0.75f, 0.75f);
    const float heavy = MeasureStretch(0.75f, 0.75f, 0.5f);
    EXPECT_NEAR(heavy / light, 2, 0.2f);
}

TEST(Material, BendsByItsStiffness)
{
    // A shelf of cloth, so short that it hardly hangs down.
    const auto measure = [](float stiffness)
    {
        Trial trial(MakeSheet(8, 3, 0), {});
        trial.Pin([](const Vector3& position) { return position.x < -1; });
        trial.Change(&Material::bendingStiffness, stiffness, stiffness);
        return -GetLowest(trial.Run(5));
    };
    // From 0 to 1, it grows 400 times.
    const float felt = measure(1);
    const float linen = measure(0.75f);
    EXPECT_GT(felt, 0.005f);
    EXPECT_NEAR(linen / felt, std::pow(400, 0.25f), 1);
}

/// The way of a sheet in a second, on a floor that falls by one on so many.
float MeasureSlide(float slope, const Material& material)
{
    Parameters parameters;
    parameters.drag = 0;
    parameters.floor = Floor{.point = {}, .normal = {slope, 1, 0}};
    Mesh mesh = MakeSheet(10, 10, 0);
    for (Vector3& position : mesh.positions)
        position.y = 0.35f * std::hypot(slope, 1.0f) - slope * position.x;
    Trial trial(mesh, material, parameters);
    const float start = GetMean(trial.Run(0)).x;
    return (GetMean(trial.Run(1)).x - start) * std::hypot(slope, 1.0f);
}

TEST(Material, StaysOnASlopeByStaticFriction)
{
    const Material material = {.dynamicFriction = 0.1f, .staticFriction = 0.9f, .airFriction = 0};
    EXPECT_LT(MeasureSlide(0.8f, material), 0.1f);
    EXPECT_GT(MeasureSlide(1, material), 50);
}

TEST(Material, SlidesByDynamicFriction)
{
    const auto measure = [](float friction)
    { return MeasureSlide(1, {.dynamicFriction = friction, .staticFriction = 0, .airFriction = 0}); };
    // Half of the acceleration of a fall, along the slope, less the friction.
    const float expected = 981 / std::sqrt(2.0f) / 2;
    EXPECT_NEAR(measure(0.2f), 0.8f * expected, 0.05f * expected);
    EXPECT_NEAR(measure(0.6f), 0.4f * expected, 0.05f * expected);
}

TEST(Material, FallsByAirFriction)
{
    const auto measure = [](float friction)
    {
        Trial trial(MakeSheet(10, 10, 0), {.airFriction = friction});
        const float start = GetMean(trial.Run(2)).y;
        return start - GetMean(trial.Run(0.5f)).y;
    };
    // A level sheet soon falls no faster.
    EXPECT_NEAR(measure(1) / measure(2), 2, 0.2f);
}

TEST(Material, CalmsDownByDamping)
{
    const auto measure = [](float damping)
    {
        Parameters parameters;
        parameters.gravity = {};
        parameters.drag = 0;
        Trial trial(MakeSheet(20, 20, 0), {.airFriction = 0, .damping = damping}, parameters);
        const std::size_t count = trial.materials.size();
        for (std::size_t vertex = 0; vertex < count; ++vertex)
            trial.cloth.PushVertex(static_cast<int>(vertex), {0, vertex % 2 ? 1.0f : -1.0f, 0});
        trial.Run(0.01f);
        Positions velocities(count);
        trial.cloth.GetVelocities(velocities);
        float sum = 0;
        for (const Vector3& velocity : velocities)
            sum += Dot(velocity, velocity);
        return std::sqrt(sum);
    };
    // In a hundredth of a second, a vertex loses this part of what it differs by.
    EXPECT_NEAR(measure(0.5f) / measure(0), 0.5f, 0.25f);
    EXPECT_NEAR(measure(0.1f) / measure(0), 0.9f, 0.1f);
}

TEST(Material, LiesHigherByItsThickness)
{
    const auto measure = [](float thickness)
    {
        Parameters parameters;
        parameters.floor.emplace();
        const Mesh mesh = MakeSheet(10, 10, 1);
        Trial trial(mesh, {.thickness = thickness}, parameters);
        Cloth& upper = trial.solver->AddCloth(MakeSheet(10, 10, 2).positions, mesh.triangles);
        upper.SetMaterials(trial.materials);
        const float lower = GetMean(trial.Run(2)).y;
        return std::pair(lower, GetMean(GetPositions(upper)).y - lower);
    };
    const auto thin = measure(0.1f);
    const auto thick = measure(0.4f);
    EXPECT_NEAR(thick.first - thin.first, 0.3f, 0.03f);
    EXPECT_NEAR(thick.second - thin.second, 0.3f, 0.03f);
}

} // namespace

} // namespace orvan::physics::solver
