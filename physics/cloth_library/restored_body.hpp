#pragma once

#include "physics/cloth_library/saved_body.hpp"
#include "physics/common/read_back.hpp"

namespace orvan::physics::rir
{

using numeric::Matrix34;

/// A body that was restored, with its shape in the solver. Vertices are those of the body.
class RestoredBody
{
public:
    RestoredBody(solver::Solver& solver, SavedBody state);

    /// What was set last. Positions and velocities are those of the beginning.
    const SavedBody& GetState() const { return state_; }

    /// The same with everything as it is now.
    SavedBody Capture() const;

    solver::Shape& GetShape() const;

    /// Null for what is no cloth.
    solver::Cloth* GetCloth() const { return cloth_ ? &cloth_->Get() : nullptr; }

    /// Null for cloth.
    const solver::Collider* GetCollider() const { return collider_; }

    unsigned GetVerticesNum() const { return static_cast<unsigned>(state_.positions.size()); }

    /// The vertex's number in the solver.
    int GetNumber(unsigned vertex) const;
    /// The first vertex that has the number.
    unsigned GetVertex(int number) const;

    Vector3 GetPosition(unsigned vertex) const { return GetOwnPositions()[GetNumber(vertex)]; }

    Vector3 GetVelocity(unsigned vertex) const { return GetOwnVelocities()[GetNumber(vertex)]; }

    // These fill arrays with an element for each vertex.
    void GetPositions(std::span<Vector3> positions) const { Spread(GetOwnPositions(), positions); }

    void GetVelocities(std::span<Vector3> velocities) const { Spread(GetOwnVelocities(), velocities); }

    /// 0 where there is no cloth.
    void GetMeasure(void (solver::Cloth::*get)(std::span<float>) const, std::span<float> values) const;

    // Without vertices that are welded to others.
    std::span<const Vector3> GetOwnPositions() const;
    std::span<const Vector3> GetOwnVelocities() const;

    /// To be called after each step.
    void MarkMoved();

    /// At rest.
    void SetPositions(std::span<const Vector3> positions);
    void MoveVertex(unsigned vertex, const Vector3& displacement);
    void SetVelocities(std::span<const Vector3> velocities);
    void SetVelocity(unsigned vertex, const Vector3& velocity);
    void Stop();

    /// Whether it moves at all.
    void EnableSimulation(bool isOn);

    // Of vertices that are welded together, the one that was changed last tells. These take effect with the
    // update.
    void SetProperties(const MaterialProperties& properties);
    void SetProperty(unsigned vertex, float MaterialProperties::*property, float value);
    void SetPlace(unsigned vertex, const SnapRecord& place);

    void SetLengths(std::span<const float> lengths);

    /// The state's other arrays may be changed through this one. Those of fasteners and pleats take effect
    /// with the calls below.
    SavedBody& Change() { return state_; }

    void UpdateFasteners();
    void UpdatePleats();

    /// Brings a body to where it is after a step: with its bones, if there are any, or else by its speed.
    void Move(float seconds, std::span<const Matrix34> bones);

    /// Tells the solver what cloth is made of, and where it is held.
    void Update(const std::optional<Wearer>& wearer);

private:
    template <typename T>
    void Spread(std::span<const T> own, std::span<T> values) const
    {
        if (cloth_)
            cloth_->GetVertices().Scatter(own, values);
        else
            std::ranges::copy(own, values.begin());
    }

    SavedBody state_;
    solver::Collider* collider_ = nullptr;
    std::optional<GarmentCloth> cloth_;
    /// Of the cloth's vertices in the solver.
    std::vector<MaterialProperties> materials_;
    std::vector<SnapRecord> places_;
    bool isStale_ = true;
    bool isSimulated_ = true;
    mutable ReadBack<Vector3> positions_;
    mutable ReadBack<Vector3> velocities_;
};

} // namespace orvan::physics::rir
