/*
 * Walks through a garment document and hands its physical properties to a target: places on the
 * body, components, seams, sets of vertices and, if asked for, the overriding ones. The order
 * decides the outcome, because a later call replaces what an earlier one gave the same vertices.
 * The chosen parts filter components, seams and sets, whereas places and overriding properties are
 * passed whatever is chosen.
 */
#include "physics/common/cloth_properties.hpp"

#include "numeric/geometry/parts.hpp"
#include "numeric/geometry/schema.hpp"

#include <algorithm>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using geometry::kSetVertices;

namespace
{

// An empty list holds nothing, unlike a missing one. The search is binary, so it may miss an index
// in a list that isn't ascending.
bool Holds(const ClothParts::Indices& indices, int index)
{
    return !indices || std::ranges::binary_search(*indices, index);
}

/// The properties of a component, by its position.
const TagTree& PropertiesOf(const TagTree& garment, int component)
{
    return FindOr(garment, geometry::kComponents / Nth(component) / geometry::kPhysicalProperties);
}

/// Takes over what holds cloth more strongly. Returns whether there was something.
bool MergeSnapping(TagTree& merged, const TagTree& other)
{
    constexpr float kTolerance = 1e-6f;
    bool hasChanged = false;
    for (const char* const key : {"Distance", "Coefficient", "Height"})
    {
        const auto path = Tag("Snapping") / key;
        const auto value = FetchOptional<float>(other, path);
        const auto present = FetchOptional<float>(merged, path);
        // The negated comparison also skips a difference that is NaN, which would otherwise reach
        // the merged properties.
        if (!value || (present && !(std::abs(*value - *present) > kTolerance)))
            continue;
        // Cloth is held more strongly at a smaller distance, but with a larger coefficient or
        // height. Distances 2 and 1 merge to 1, coefficients 0.5 and 0.3 to 0.5.
        const bool isDistance = std::string_view(key) == "Distance";
        const float stronger = isDistance ? std::min(*value, present.value_or(*value))
                                          : std::max(*value, present.value_or(*value));
        MergeAssign(merged, path, stronger);
        // Set even if the merged value was already the stronger one, because the cloth on the
        // other side of the seam still lacks it.
        hasChanged = true;
    }
    return hasChanged;
}

class Passage
{
public:
    Passage(ClothPropertiesTarget& target, const TagTree& garment, const ClothParts& parts)
        : target_(target), garment_(garment), parts_(parts)
    {
    }

    void PassSnapping() const
    {
        const auto* const barycentrics = TryFetch(garment_, geometry::kSnapBarycentrics);
        const auto* const heights = TryFetch(garment_, geometry::kSnapHeights);
        const auto* const triangles = TryFetch(garment_, geometry::kSnapIndices);
        // They describe a place only together, so if one is missing the target isn't called.
        if (barycentrics && heights && triangles)
            target_.SetupLayeredSnapping(*barycentrics, *heights, *triangles);
    }

    void PassComponents() const
    {
        int index = 0;
        const auto pass = [&](const auto& component)
        {
            // The index advances for skipped components too, so it remains the position among all
            // of them.
            if (!Holds(parts_.components, index++))
                return;
            const TagTree& properties = FindOr(component.tree, geometry::kPhysicalProperties);
            if (const auto* const vertices = TryFetch(component.tree, geometry::kOrderedIndices))
                target_.SetVerticesProperties(*vertices, properties, true);
            else
                target_.SetVerticesProperties(Fetch(component.tree, geometry::kVertexMapping), properties,
                                              false);
        };
        geometry::ForEachPart(FindOr(garment_, geometry::kComponents), geometry::kComponents, pass);
    }

    /// Along a seam, cloth is held as strongly as by the stronger one of what it joins.
    void PassSeams() const
    {
        const auto pass = [&](const auto& seam)
        {
            const TagTree& paths = FindOr(seam.tree, "Paths");
            const auto isChosen = [&](const auto& path)
            { return Holds(parts_.components, Fetch<int>(path.tree, "Pattern")); };
            // One chosen component is enough, since passing it has just given the seam's vertices
            // its own, perhaps weaker, values.
            if (paths.Size() < 2 || std::ranges::none_of(paths, isChosen))
                return;
            // A copy, so that merging leaves the garment as it is. Properties other than snapping
            // come from the first path's component alone.
            TagTree merged = PropertiesOf(garment_, Fetch<int>(paths.at(0).tree, "Pattern"));
            bool hasChanged = false;
            for (std::size_t path = 1; path < paths.Size(); ++path)
                hasChanged |=
                    MergeSnapping(merged, PropertiesOf(garment_, Fetch<int>(paths.at(path).tree, "Pattern")));
            // Without a difference, the components have already given both sides the same
            // snapping.
            if (hasChanged)
                target_.SetVerticesProperties(Fetch<Array<int>>(seam.tree, "Indices"), merged, false);
        };
        geometry::ForEachPart(FindOr(garment_, geometry::kSeams), geometry::kSeams, pass);
    }

    /// A set is chosen by itself or through its component.
    template <typename Path>
    void PassSets(const Path& path, const ClothParts::Indices& chosen) const
    {
        // An empty list passes no set at all, not even one whose component is chosen.
        if (chosen && chosen->empty())
            return;
        for (int index = 0; const auto& [tag, set] : FindOr(garment_, path))
        {
            // The index must advance for each set, so this test comes first. If set 2 and
            // component 0 are chosen, set 1 still passes when it belongs to component 0.
            const bool isChosen = Holds(chosen, index++) || !parts_.components ||
                                  Holds(parts_.components, Fetch(set, geometry::kSetComponent));
            if (!isChosen)
                continue;
            // A set without properties of its own leaves its vertices with those of the component.
            if (const TagTree* const properties = Find(set, geometry::tags::kPhysicalProperties))
                target_.SetVerticesProperties(Fetch(set, kSetVertices), *properties, true);
        }
    }

    void PassOverriding() const
    {
        const auto stretch = [&](const auto& elastic)
        {
            // Names nothing but the stiffness, so the other properties of these vertices aren't
            // part of the change.
            TagTree properties;
            MergeAssign(properties, Tag("StretchConnection") / "Stiffness",
                        rt::bits::str::Coerce<float>(Text(Resolve(elastic.tree, "Stiffness"))));
            target_.SetVerticesProperties(Fetch<Array<int>>(elastic.tree, "OrderedIndices"), properties,
                                          true);
        };
        geometry::ForEachPart(FindOr(garment_, geometry::kElastics), geometry::kElastics, stretch);

        // Fasteners have no braces.
        TagTree properties;
        // Zeros are passed explicitly, as leaving the keys out would keep the braces that
        // components or sets gave these vertices.
        DocComposer{properties}(Tag("Brace") / "Distance", 0)(Tag("Brace") / "Coefficient", 0);
        if (const TagTree* const buttons = Find(garment_, geometry::kButtonSets))
            target_.SetVerticesProperties(Fetch(*buttons, kSetVertices), properties, true);
        for (const auto& [tag, zipper] : FindOr(garment_, geometry::kZipperSets))
            target_.SetVerticesProperties(Fetch(zipper, kSetVertices), properties, true);

        if (const auto* const pairs = TryFetch(garment_, geometry::kConnections))
            target_.SetConnectionsStiffness(*pairs, Fetch(garment_, geometry::kConnectionsStiffness));
    }

private:
    ClothPropertiesTarget& target_;
    const TagTree& garment_;
    const ClothParts& parts_;
};

} // namespace

void PassClothProperties(ClothPropertiesTarget& target, const TagTree& garment, const ClothParts& parts,
                         bool withOverriding)
{
    const Passage passage(target, garment, parts);
    passage.PassSnapping();
    passage.PassComponents();
    passage.PassSeams();
    passage.PassSets(geometry::kPhysicsDomains, parts.domains);
    // Comes after the domains, so a region wins where both cover a vertex.
    passage.PassSets(geometry::kPhysicsRegions, parts.regions);
    if (withOverriding)
        passage.PassOverriding();
}

} // namespace orvan::physics
