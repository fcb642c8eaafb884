#pragma once

#include "physics/solver/solver.hpp"
#include "samples/studio/figure.hpp"
#include "samples/studio/outfit.hpp"

namespace orvan::studio
{

/// The places of a garment's held vertices on a body.
std::vector<physics::solver::Snap> FindSnaps(const Garment& garment,
                                             std::span<const Vector3> garmentPositions,
                                             std::span<const Vector3> bodyPositions,
                                             std::span<const Triangle> bodyTriangles);

/// A figure in its clothes, in a solver of its own.
class Fitting
{
public:
    /// Drapes the outfit on the standing figure, and closes its buttons.
    explicit Fitting(float spacing, Outfit outfit = Wear<MakeBlouse, MakeSkirt>);

    /// Goes on by a step of the walk.
    void Walk(float seconds);

    const Figure& GetFigure() const { return figure_; }

    /// From the body outwards.
    std::span<const Garment> GetGarments() const { return garments_; }

    physics::solver::Solver& GetSolver() const { return *solver_; }

    physics::solver::Collider& GetBody() const { return *body_; }

    std::span<physics::solver::Cloth* const> GetCloths() const { return cloths_; }

private:
    void TakeOver(std::span<Garment> garments) const;
    void Dress();
    void Sew(int sewingSteps, int hangingSteps);

    Figure figure_;
    std::vector<Garment> garments_;
    std::unique_ptr<physics::solver::Solver> solver_;
    physics::solver::Collider* body_;
    std::vector<physics::solver::Cloth*> cloths_;
    float time_ = 0;
};

} // namespace orvan::studio
