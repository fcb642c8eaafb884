#pragma once

#include "physics/common/rir/kernel.hpp"
#include "physics/engine/body.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::physics
{

using numeric::Triangle;

/// A body as one material of the scene's kernel, which must outlive it.
class RirPolyhedralBodyImpl : public virtual PolyhedralBody
{
public:
    /// Takes a saved shape.
    RirPolyhedralBodyImpl(const ObjectTree& objects, RirKernel& kernel, TagTree shape)
        : objects_(objects), kernel_(kernel), simulator_(kernel.GetSimulator()), shape_(std::move(shape))
    {
    }

    /// Adds what the body needs.
    void EstimateMemory(rir::MaterialsInfo& info);

    /// Hands the shape over, which is the simulator's next material.
    virtual void Restore(unsigned material);

    rir::Run GetVertices() const { return simulator_.GetVertices(material_); }

    rir::Run GetFaces() const { return simulator_.GetFaces(material_); }

    unsigned GetGroup() const { return group_; }

    virtual unsigned GetBonesNum() const { return 0; }

    void SetProperties(const TagTree& properties) override { kernel_.SetProperties(material_, properties); }

    void SetupLayers(const TagTree& layers) override { kernel_.SetupLayers(material_, layers); }

    void SetGroup(unsigned group) override { group_ = group; }

    /// Raises diag::NotImplementedError.
    void Transform(const Matrix34& transformation, bool relative, bool teleport) override;
    void Stop() override;
    TagTree Statistics(const TagTree& request) override;
    TagTree GetShape() const override;

    std::any GetNative() override { return material_; }

    void SetMesh(TagTree mesh) override { mesh_ = std::move(mesh); }

    const TagTree& GetMesh() override { return mesh_; }

    void YieldMesh(TagTree& mesh, const TagTree& request) override;

    void YieldMesh(TagTree& mesh) override { YieldMesh(mesh, mesh_); }

    void UpdateMesh(const TagTree& mesh, const TagTree& request) override;
    void MoveParticle(unsigned particle, const Vector3& displacement) override;
    void PullParticle(unsigned particle, const Vector3& force) override;
    Vector3 GetParticlePosition(unsigned particle) override;
    void GetParticlesPositions(std::span<Vector3> positions) const override;

protected:
    /// Puts the particles there at once. Raises EngineError unless there is a position for each.
    void SetPositions(std::span<const Vector3> positions);
    std::span<const Triangle> GetTriangles();

    const ObjectTree& objects_;
    RirKernel& kernel_;
    rir::ClothSimLibInterface& simulator_;
    TagTree shape_;
    unsigned material_ = 0;

private:
    TagTree mesh_;
    Array<Triangle> triangles_;
    unsigned group_ = 0;
};

/// Makes the body that a shape describes: a saved one, or a mesh that was never simulated. Raises EngineError
/// "invalid shape type" for a kind that there isn't.
std::unique_ptr<RirPolyhedralBodyImpl> CreateRirBody(const ObjectTree& objects, RirKernel& kernel,
                                                     TagTree shape);

std::unique_ptr<RirPolyhedralBodyImpl> CreateRirClothBody(const ObjectTree& objects, RirKernel& kernel,
                                                          TagTree shape);

} // namespace orvan::physics
