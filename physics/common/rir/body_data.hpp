#pragma once

#include "numeric/geometry/lists.hpp"
#include "physics/common/rir/kernel.hpp"

#include <bitset>
#include <vector>

namespace orvan::physics::rir
{

/// A copy of what the simulator has for each vertex and connection. Others change it in any way and as often
/// as they like, and the simulator gets the result once.
///
/// Arrays are read from the simulator when they are needed first.
class BodyData
{
public:
    static constexpr std::size_t kMostMaterials = 4;

    explicit BodyData(RirKernel& kernel) : kernel_(kernel) {}

    /// To be called when the materials are there.
    void Prepare();

    void SetProperties(unsigned material, const TagTree& properties);
    void SetVerticesProperties(unsigned material, std::span<const int> vertices, const TagTree& properties);
    void SetConnectionsStiffness(unsigned material, std::span<const numeric::Edge> pairs,
                                 std::span<const float> stiffness);
    void SetConnectionsLengths(unsigned material, std::span<const Triangle> triangles,
                               std::span<const float> lengths);

    /// Where the vertices belong. Changes must be told.
    Array<SnapRecord>& GetSnaps();

    void MarkSnappingChanged(unsigned material) { pending_[kSnapping].set(material); }

    std::span<const Connection> GetConnections();

    /// Hands over what has changed.
    void Commit();

    /// Whether any vertex is held where it belongs.
    bool IsSnappingActive() const { return isSnappingActive_; }

    /// How snappings are blurred before they are handed over. Each change means all materials.
    struct SnappingBlur
    {
        float distance = 0;
        unsigned iterations = 0;
        /// A vertex is never held less than it would be without.
        bool isDirectional = false;
    };

    const SnappingBlur& GetSnappingBlur() const { return snappingBlur_; }

    void SetSnappingBlur(const SnappingBlur& blur)
    {
        snappingBlur_ = blur;
        pending_[kSnapping].set();
    }

private:
    /// What the simulator takes in one call.
    enum Category
    {
        kSnapping,
        kFrictions,
        kThickness,
        kDamping,
        kSpaceFriction,
        kBraces,
        kOthers, ///< properties of which each has a call
        kStiffness,
        kLengths,
        kCategoriesNum,
    };

    static Category CategoryOf(const MaterialProperty& property);

    bool IsLoaded(Category category) const { return isLoaded_[category]; }

    /// Those of all vertices.
    Array<float>& ValuesOf(const MaterialProperty& property)
    {
        return values_[&property - std::begin(kMaterialProperties)];
    }

    Array<float>& ValuesOf(float MaterialProperties::*member)
    {
        return ValuesOf(*std::ranges::find(kMaterialProperties, member, &MaterialProperty::member));
    }

    void Load(Category category);
    void LoadConnections();
    void ChangeConnections(unsigned material, std::span<const int> vertices, std::optional<float> stretch,
                           std::optional<float> bending);
    void CommitSnappings();
    void CommitConnections();
    /// Sends a category if it has changed.
    template <typename Send>
    void Commit(Category category, const Send& send);

    ClothSimLibInterface& Simulator() const { return kernel_.GetSimulator(); }

    RirKernel& kernel_;
    SnappingBlur snappingBlur_;
    bool isSnappingActive_ = false;

    /// The materials whose values haven't been handed over.
    std::bitset<kMostMaterials> pending_[kCategoriesNum];
    bool isLoaded_[kCategoriesNum] = {};
    Array<float> values_[std::size(kMaterialProperties)];
    Array<SnapRecord> snaps_;
    Array<unsigned> braceDistances_;
    Array<float> braceCoefficients_;

    Array<Connection> connections_;
    /// Those that have an end in a material.
    std::vector<std::vector<int>> connectionsOfMaterials_;
    /// Those that begin at a vertex.
    numeric::geometry::Lists connectionsAtVertices_;
    /// Where it holds the last mark, a vertex is one of those that are being changed.
    std::vector<unsigned> marks_;
    unsigned lastMark_ = 0;
};

} // namespace orvan::physics::rir
