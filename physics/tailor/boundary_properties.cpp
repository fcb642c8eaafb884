/*
 * Turns the thickness and bias of each pattern into whole steps of the scale, per vertex, and
 * reconciles them where patterns share vertices. A first pass over the components writes their own
 * values and adds the unrounded ones to a Sum per garment vertex. The means of these become the
 * garment's values, and a second pass copies them back to the components and adds the extra biases
 * of cuts. The first pass must be through with all components before any mean is taken.
 */
#include "physics/tailor/boundary_properties.hpp"

#include "physics/tailor/common.hpp"

#include <limits>
#include <ranges>

namespace orvan::physics
{

namespace
{

const Indices& FetchMapping(const TagTree& component, const rt::bits::ttree::Path& path, std::size_t size)
{
    const auto& mapping = Fetch<Indices>(component, path);
    CheckIndices(mapping, size, path);
    return mapping;
}

// Holds references into the component's tree. Both mappings are checked on construction, so they
// can be chained from unwelded vertices to the garment's. The members are initialised in the order
// of their declaration, and the later ones need the size of mapping.
struct Component
{
    Component(TagTree& component, std::size_t verticesNum)
        : tree(component),
          mapping(FetchMapping(component, kVertexMapping, verticesNum)),
          unweldedMapping(FetchMapping(component, kUnwelded / kVertexMapping, mapping.size())),
          thicknesses(FetchResized(component, kThicknesses, mapping.size())),
          biases(FetchResized<Array<float>>(component, kUnwelded / kBiases, unweldedMapping.size()))
    {
    }

    const TagTree& tree;
    const Indices& mapping;         ///< to the garment's vertices
    const Indices& unweldedMapping; ///< from the unwelded vertices to the component's
    Array<float>& thicknesses;      ///< of the component's vertices
    Array<float>& biases;           ///< of the unwelded vertices
};

/// What the components that share a vertex have there, all together.
struct Sum
{
    float thickness = 0;
    float bias = 0;
    // Counts contributions: a component with two vertices mapped to the same garment vertex adds
    // twice.
    int count = 0;
};

// Rounds only the component's own values. The sums get the raw ones, so that rounding happens
// once, after the mean. Rounding goes down for negative biases too: -0.3 at a scale of 0.25 is
// -1.2 and becomes -2.
void ApplyOwnProperties(const Component& component, std::span<Sum> sums, float scale)
{
    constexpr float kLeastThickness = 1.1920929e-7f;
    const TagTree& properties = FindOr(component.tree, kVisualProperties);
    const float bias = rt::bits::ttree::FetchOr(properties, "Bias", 0.f);
    const float thickness = rt::bits::ttree::FetchOr(properties, "Thickness", 0.f);
    std::ranges::fill(component.thicknesses, std::floor(thickness * (1 / scale)));
    std::ranges::fill(component.biases, std::floor(bias * (1 / scale)));
    for (const int vertex : component.mapping)
    {
        Sum& sum = sums[vertex];
        // One component without a thickness takes it from all.
        sum.thickness += thickness > kLeastThickness ? thickness : std::numeric_limits<float>::infinity();
        sum.bias += bias;
        ++sum.count;
    }
}

/// Gives the garment's values to the vertices on welded seams, or to all if nobody knows which those are.
void ApplySharedProperties(const Component& component, std::span<const float> thicknesses,
                           std::span<const float> biases)
{
    const auto applyThickness = [&](int vertex)
    { component.thicknesses[vertex] = thicknesses[component.mapping[vertex]]; };
    const auto applyBias = [&](int vertex)
    { component.biases[vertex] = biases[component.mapping[component.unweldedMapping[vertex]]]; };

    if (const auto* const weldings = TryFetch(component.tree, kOutlineWeldings))
    {
        // One list serves both arrays, so its entries must fit the shorter one. A list that is
        // there but empty leaves the component's own values alone.
        CheckIndices(*weldings, std::min(component.thicknesses.size(), component.biases.size()),
                     kOutlineWeldings);
        std::ranges::for_each(*weldings, applyThickness);
        std::ranges::for_each(*weldings, applyBias);
        return;
    }
    std::ranges::for_each(std::views::iota(0, static_cast<int>(component.thicknesses.size())),
                          applyThickness);
    std::ranges::for_each(std::views::iota(0, static_cast<int>(component.biases.size())), applyBias);
}

/// Adds what the vertices on cuts have of their own.
void ApplyCutBiases(const Component& component, float scale)
{
    const auto* const unweldings = TryFetch(component.tree, kOutlineUnweldings);
    if (!unweldings)
        return;
    const auto& extras = Fetch(component.tree, kOutlineBiases);
    CheckIndices(*unweldings, component.biases.size(), kOutlineUnweldings);
    for (std::size_t place = 0; place < std::min(unweldings->size(), extras.size()); ++place)
    {
        float& bias = component.biases[(*unweldings)[place]];
        // Must follow ApplySharedProperties, which would overwrite the result. A bias of 3 with an
        // extra of 0.3 at a scale of 0.25 becomes floor(1.2 + 3), which is 4.
        bias = std::floor(extras[place] / scale + bias);
    }
}

} // namespace

void ApplyBoundaryProperties(TagTree& garment, float scale)
{
    const std::size_t verticesNum = Fetch(garment, kPositions).size();
    std::vector<Sum> sums(verticesNum);
    std::vector<Component> components;
    const auto applyOwn = [&](auto& part)
    {
        const Component& component = components.emplace_back(part.tree, verticesNum);
        ApplyOwnProperties(component, sums, scale);
    };
    ForEachPart(Resolve(garment, kComponents), kComponents, applyOwn);

    auto& thicknesses = FetchResized(garment, kThicknesses, verticesNum);
    auto& biases = FetchResized(garment, kBiases, verticesNum);
    for (std::size_t vertex = 0; vertex < verticesNum; ++vertex)
    {
        const auto& [thickness, bias, count] = sums[vertex];
        // At least 1, so that a vertex that no component maps to gets 0 instead of 0 / 0.
        // Thicknesses of 0.5 and 1 at a scale of 0.25 give 1.5 / 0.5, which is 3.
        const float divisor = static_cast<float>(std::max(count, 1)) * scale;
        // An infinite sum stays infinite whatever is added, so one pattern without a thickness
        // brings the vertex to 0.
        thicknesses[vertex] = std::isfinite(thickness) ? std::floor(thickness / divisor) : 0;
        biases[vertex] = std::floor(bias / divisor);
    }
    // Pairs the parts with the components stored in the first pass, which relies on both passes
    // visiting them in the same order.
    std::size_t ordinal = 0;
    const auto applyOthers = [&](const auto&)
    {
        const Component& component = components[ordinal++];
        ApplySharedProperties(component, thicknesses, biases);
        ApplyCutBiases(component, scale);
    };
    ForEachPart(Resolve(garment, kComponents), kComponents, applyOthers);
}

} // namespace orvan::physics
