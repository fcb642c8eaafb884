#include "physics/solver/pleats.hpp"

#include "physics/solver/tuning.hpp"

#include <numbers>

namespace orvan::physics::solver
{

void Fold(const Pleat& pleat, Lanes* positions)
{
    constexpr float kPi = std::numbers::pi_v<float>;

    const Lanes start = positions[pleat.start];
    const Lanes end = positions[pleat.end];
    const Lanes first = positions[pleat.firstApex];
    const Lanes second = positions[pleat.secondApex];
    const Lanes edge = end - start;
    const float length = Length(edge);
    // Both point to the front, as long as twice the triangle's area.
    const Lanes firstNormal = Cross(edge, first - start);
    const Lanes secondNormal = Cross(second - start, edge);
    const float firstSquare = Dot(firstNormal, firstNormal);
    const float secondSquare = Dot(secondNormal, secondNormal);
    if (length < 1e-6f || firstSquare < 1e-12f || secondSquare < 1e-12f)
        return;

    // Above 0 where the front sides face each other.
    const float sine = Dot(Cross(secondNormal, firstNormal), edge) / length;
    const float fold = std::atan2(sine, Dot(firstNormal, secondNormal));
    const float missing = std::remainder(kPi - pleat.angle - fold, 2 * kPi);
    const float turn = std::clamp(missing, -tuning::kMostFold, tuning::kMostFold);

    // How the fold grows with each vertex.
    const Lanes firstSlope = firstNormal * (length / firstSquare);
    const Lanes secondSlope = secondNormal * (length / secondSquare);
    const float squaredLength = length * length;
    const float firstShare = Dot(first - start, edge) / squaredLength;
    const float secondShare = Dot(second - start, edge) / squaredLength;
    const Lanes endSlope = firstSlope * -firstShare + secondSlope * -secondShare;
    const Lanes startSlope = firstSlope * (firstShare - 1) + secondSlope * (secondShare - 1);

    const std::pair<int, Lanes> slopes[] = {{pleat.start, startSlope},
                                            {pleat.end, endSlope},
                                            {pleat.firstApex, firstSlope},
                                            {pleat.secondApex, secondSlope}};
    float inverseMass = 0;
    for (const auto& [vertex, slope] : slopes)
        inverseMass += positions[vertex][3] * Dot(slope, slope);
    if (inverseMass == 0)
        return;
    for (const auto& [vertex, slope] : slopes)
        positions[vertex] += WithoutMass(slope) * (positions[vertex][3] * turn / inverseMass);
}

} // namespace orvan::physics::solver
