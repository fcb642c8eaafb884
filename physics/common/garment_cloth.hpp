#pragma once

#include "physics/common/cloth_properties.hpp"
#include "physics/common/material_properties.hpp"
#include "physics/common/sewn_vertices.hpp"

#include <map>

namespace orvan::physics
{

/// Where a vertex belongs on a face: the weights of the face's second and third corner, and the height over
/// it.
struct SnapRecord
{
    static constexpr std::uint32_t kNoFace = -1;

    std::uint32_t face = kNoFace;
    float barycentric1 = 0;
    float barycentric2 = 0;
    float height = std::numeric_limits<float>::infinity();

    friend bool operator==(const SnapRecord&, const SnapRecord&) = default;
};

static_assert(sizeof(SnapRecord) == 16, "saved bodies hold these bytes: raise their version, too");

/// What a garment's document says about each of the solver's vertices.
class GarmentMaterials : public ClothPropertiesTarget
{
public:
    explicit GarmentMaterials(const SewnVertices& vertices)
        : materials(vertices.GetSources().size()), places(materials.size()), vertices_(vertices)
    {
    }

    void SetupLayeredSnapping(std::span<const numeric::Vector3> barycentrics, std::span<const float> heights,
                              std::span<const int> triangles) override;
    void SetVerticesProperties(std::span<const int> vertices, const TagTree& properties, bool) override;

    void SetConnectionsStiffness(std::span<const numeric::Edge>, std::span<const float>) override
    {
        // They are where more than two triangles meet, and the solver has no bonds there.
    }

    /// The materials, of which those that are too far from their places aren't held there.
    std::vector<MaterialProperties> GetInRange() const;

    std::vector<MaterialProperties> materials;
    /// On the triangles of who wears the garment.
    std::vector<SnapRecord> places;

private:
    const SewnVertices& vertices_;
};

/// Whether a vertex with these snapping properties is held where it belongs.
constexpr bool IsHeld(float distance, float coefficient)
{
    return distance < 999 || coefficient > 0.01f;
}

/// What garments are held on. Their places number its faces, and behind them those of all garments.
struct Wearer
{
    const solver::Collider* body;
    unsigned firstFace = 0;
    /// By the numbers of their first faces.
    std::map<unsigned, const solver::Cloth*> garments = {};
};

/// A garment in the solver, whose vertices are those of the garment: the one way from a document, or from a
/// saved state, to cloth.
class GarmentCloth
{
public:
    GarmentCloth(solver::Solver& solver, SewnVertices vertices, std::span<const numeric::Vector3> positions,
                 std::span<const numeric::Triangle> triangles);

    /// With the solver's own vertices.
    solver::Cloth& Get() const { return *cloth_; }

    const SewnVertices& GetVertices() const { return vertices_; }

    /// Fills an array with one of the solver's results.
    template <typename Value, typename Cloth>
    void Read(void (Cloth::*get)(std::span<Value>) const, std::span<Value> values) const
    {
        const std::size_t count = vertices_.GetSources().size();
        if (count == values.size())
            return (cloth_->*get)(values); // nothing is welded
        std::vector<Value> own(count);
        (cloth_->*get)(own);
        vertices_.Scatter<Value>(own, values);
    }

    void SetPositions(std::span<const numeric::Vector3> positions)
    {
        cloth_->SetPositions(vertices_.Gather(positions));
    }

    std::optional<solver::RayHit> CastRay(const numeric::Vector3& origin,
                                          const numeric::Vector3& direction) const;

    void SetPleats(std::vector<solver::Pleat> pleats);

    /// Closes fasteners between these pairs, and opens all others.
    void SetFasteners(std::vector<numeric::Edge> pairs);

    /// Tells what the solver's vertices are made of, and where they are held if anybody wears the garment.
    void SetMaterials(std::span<const MaterialProperties> materials, std::span<const SnapRecord> places,
                      const std::optional<Wearer>& wearer);

private:
    SewnVertices vertices_;
    solver::Cloth* cloth_;
    /// Those that the solver has.
    std::vector<solver::Material> materials_;
};

/// Lets the later one of two garments lie over the earlier one, unless just one of them is turned.
void ArrangeLayers(solver::Cloth& earlier, bool isEarlierTurned, solver::Cloth& later, bool isLaterTurned);

/// The folded edges of a garment, one for each angle in its document. One without vertices folds nothing.
std::vector<solver::Pleat> ReadPleats(const TagTree& garment);

} // namespace orvan::physics
