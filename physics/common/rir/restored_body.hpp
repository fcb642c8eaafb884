#pragma once

#include "physics/common/garment_cloth.hpp"
#include "physics/common/rir/chunk.hpp"

namespace orvan::physics::rir
{

/// A material that was restored, with its shape in the solver. Vertices are those of the material.
class RestoredBody
{
public:
    RestoredBody(solver::Solver& solver, Material material);

    /// What was set last. Positions and velocities are those of the beginning.
    const Material& GetMaterial() const { return material_; }

    /// The same with everything as it is now.
    Material Capture() const;

    solver::Shape& GetShape() const { return cloth_ ? static_cast<solver::Shape&>(*cloth_) : *body_; }

    /// Null for what is no cloth.
    solver::Cloth* GetCloth() const { return cloth_; }

    unsigned GetVerticesNum() const { return static_cast<unsigned>(material_.positions.size()); }

    /// The vertex's number in the solver.
    int GetNumber(unsigned vertex) const;
    /// The first vertex that has the number.
    unsigned GetVertex(int number) const;

    std::vector<Vector3> GetPositions() const;
    std::vector<Vector3> GetVelocities() const;
    /// Without those that are welded to others.
    std::vector<Vector3> GetOwn(void (solver::Shape::*get)(std::span<Vector3>) const) const;
    /// 0 where there is no cloth.
    std::vector<float> GetMeasure(void (solver::Cloth::*get)(std::span<float>) const) const;

    /// At rest.
    void SetPositions(std::span<const Vector3> positions);
    void MoveVertex(unsigned vertex, const Vector3& displacement);
    void SetVelocities(std::span<const Vector3> velocities);
    void SetVelocity(unsigned vertex, const Vector3& velocity);
    void Stop();

    /// Whether it moves at all.
    void EnableSimulation(bool isOn);

    void SetProperties(const MaterialProperties& properties);

    /// The material's arrays may be changed through this one, if what depends on them is updated.
    Material& Change() { return material_; }

    /// The materials or the snaps have changed.
    void MarkStale() { isStale_ = true; }

    void UpdateLengths();
    void UpdateFasteners();
    void UpdatePleats();

    /// Brings a body to where it is after a step: with its bones, if there are any, or else by its speed.
    void Move(float seconds, std::span<const Matrix34> bones);

    /// Tells the solver what cloth is made of, and where its wearer holds it. The wearer's faces begin with
    /// this number.
    void Update(const RestoredBody* wearer, unsigned firstFace);

private:
    Material material_;
    SewnVertices vertices_;
    solver::Collider* body_ = nullptr;
    solver::Cloth* cloth_ = nullptr;
    bool isStale_ = true;
    bool isSimulated_ = true;
};

} // namespace orvan::physics::rir
