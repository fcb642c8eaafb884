#include "samples/studio/fitting.hpp"

#include "physics/solver/triangle_tree.hpp"

#include <algorithm>

namespace orvan::studio
{

namespace
{

using physics::solver::Snap;
using physics::solver::ToLanes;
using physics::solver::ToVector;

} // namespace

std::vector<Snap> FindSnaps(const Garment& garment, std::span<const Vector3> garmentPositions,
                            std::span<const Vector3> bodyPositions, std::span<const Triangle> bodyTriangles)
{
    constexpr float kStrength = 0.3f;
    std::vector<Snap> snaps;
    for (const int vertex : garment.held)
    {
        physics::solver::Nearest nearest = {.squaredDistance = std::numeric_limits<float>::infinity()};
        for (std::size_t triangle = 0; triangle < bodyTriangles.size(); ++triangle)
        {
            const auto& [a, b, c] = bodyTriangles[triangle];
            const auto candidate =
                physics::solver::FindNearest(ToLanes(garmentPositions[vertex]), ToLanes(bodyPositions[a]),
                                             ToLanes(bodyPositions[b]), ToLanes(bodyPositions[c]));
            if (candidate.squaredDistance < nearest.squaredDistance)
                nearest = {static_cast<int>(triangle), candidate.weights, candidate.squaredDistance};
        }
        snaps.push_back({.vertex = vertex,
                         .triangle = nearest.triangle,
                         .weights = ToVector(nearest.weights),
                         .height = 0,
                         .strength = kStrength,
                         .distance = 1000});
    }
    return snaps;
}

Fitting::Fitting(float spacing, Outfit outfit) : figure_(MakeFigure())
{
    // A coarse outfit finds its shape in few steps. Finer ones take over from there, and only smooth it.
    constexpr float kCoarsest = 2;
    constexpr float kFinest = 1;
    std::vector<float> spacings;
    for (const float coarser : {kCoarsest, kFinest})
        if (coarser > 1.2f * spacing)
            spacings.push_back(coarser);
    spacings.push_back(spacing);

    for (const float current : spacings)
    {
        std::vector<Garment> garments = outfit(current);
        const bool isFirst = garments_.empty();
        if (!isFirst)
            TakeOver(garments);
        garments_ = std::move(garments);
        Dress();
        Sew(isFirst ? 40 : 10, isFirst ? 150 : 100);
    }
}

/// Lets garments lie as those of other spacings do that are worn now.
void Fitting::TakeOver(std::span<Garment> garments) const
{
    for (std::size_t index = 0; index < garments.size(); ++index)
    {
        std::vector<Vector3> worn(garments_[index].positions.size());
        cloths_[index]->GetPositions(worn);
        garments[index].positions = Transfer(garments_[index], worn, garments[index]);
    }
}

/// Puts the garments on a figure of their own.
void Fitting::Dress()
{
    solver_ = physics::solver::CreateSolver();
    body_ = &solver_->AddCollider(figure_.positions, figure_.triangles);
    cloths_.clear();
    for (const Garment& garment : garments_)
    {
        physics::solver::Cloth& cloth =
            *cloths_.emplace_back(&solver_->AddCloth(garment.positions, garment.triangles));
        cloth.SetEdgeLengths(garment.edgeLengths);
        std::vector<numeric::Edge> buttons;
        for (const auto& [button, hole] : garment.buttons)
            buttons.push_back({garment.pieces[button.piece].vertices[button.point],
                               garment.pieces[hole.piece].vertices[hole.point]});
        cloth.SetFasteners(buttons);
        cloth.SetSnaps(*body_, FindSnaps(garment, garment.positions, figure_.positions, figure_.triangles));
    }
}

/// Sewing goes on without weight, in thick air, before the cloth hangs down.
void Fitting::Sew(int sewingSteps, int hangingSteps)
{
    const physics::solver::Parameters parameters;
    physics::solver::Parameters sewing = parameters;
    sewing.gravity = {};
    sewing.drag = 20;
    solver_->SetParameters(sewing);
    for (int step = 0; step < sewingSteps; ++step)
        solver_->Step(0.01f);
    solver_->SetParameters(parameters);
    for (int step = 0; step < hangingSteps; ++step)
        solver_->Step(0.01f);
}

void Fitting::Walk(float seconds)
{
    time_ += seconds;
    body_->Move(Pose(figure_, time_), seconds);
    solver_->Step(seconds);
}

} // namespace orvan::studio
