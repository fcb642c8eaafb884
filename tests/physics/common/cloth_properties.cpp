/*
 * Checks which properties PassClothProperties hands to a ClothPropertiesTarget, and in which
 * order. MakeGarment builds a small garment, CallsFor passes it with the chosen parts to a
 * Recorder, and the Recorder turns each call into a line of text. The order matters because a
 * later call for a vertex replaces what an earlier one gave it: components come first, then seams,
 * domains, elastics, buttons and connections.
 */
#include "physics/common/cloth_properties.hpp"

#include "numeric/geometry/schema.hpp"
#include "tests/support/failure.hpp"
#include "tests/support/tree.hpp"

#include <gmock/gmock.h>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using numeric::Edge;
using numeric::Vector3;
using ::testing::ElementsAre;
using testing::FailureOf;

namespace
{

/// Writes down what it gets.
class Recorder : public ClothPropertiesTarget
{
public:
    void SetupLayeredSnapping(std::span<const Vector3>, std::span<const float> heights,
                              std::span<const int>) override
    {
        calls.push_back("snap " + std::to_string(heights.size()));
    }

    void SetVerticesProperties(std::span<const int> vertices, const TagTree& properties,
                               bool isOrdered) override
    {
        // The first word keeps the isOrdered flag visible in the text, so a vertex list passed
        // with the wrong flag fails the comparison.
        std::string call = isOrdered ? "ordered" : "any";
        for (const int vertex : vertices)
            call += " " + std::to_string(vertex);
        calls.push_back(call + ": " + ToText(properties));
    }

    void SetConnectionsStiffness(std::span<const Edge> pairs, std::span<const float>) override
    {
        calls.push_back("connections " + std::to_string(pairs.size()));
    }

    std::vector<std::string> calls;
};

template <typename Element>
void Store(TagTree& tree, const rt::bits::ttree::Path& path, std::initializer_list<Element> elements)
{
    MergeAssign(tree, path, Array<Element>(elements));
}

/// Two sewn components, with a domain on each.
TagTree MakeGarment()
{
    // Seam s joins patterns 0 and 1, that is left and right, while open has a single path and
    // leads to no call.
    TagTree garment =
        Tree("Components{left{Properties{Physical{PhysicalProperties{Snapping{Distance=0.5, "
             "Coefficient=1}}}}}, right{Properties{Physical{PhysicalProperties{Snapping{"
             "Distance=0.3, Coefficient=1, Height=2}}}}}}, "
             "Details{Seams{s{Paths{a{Pattern=0}, b{Pattern=1}}}, open{Paths{a{Pattern=0}}}}, "
             "Elastics{e{Stiffness=0.5}}}, "
             "Topology{Sets{PhysicsDomains{a{PhysicalProperties{a}, Topology{Sets{Component=0}}}, "
             "b{PhysicalProperties{b}, Topology{Sets{Component=1}}}}}}");
    Store(garment, geometry::kComponents / "left" / geometry::kOrderedIndices, {0, 1});
    // The right component has a vertex mapping instead of ordered indices, which is why its
    // vertices are reported as "any" and in the order 3 1.
    Store(garment, geometry::kComponents / "right" / geometry::kVertexMapping, {3, 1});
    Store(garment, geometry::kSeams / "s" / "Indices", {1});
    Store(garment, geometry::kElastics / "e" / "OrderedIndices", {0});
    Store(garment, geometry::kPhysicsDomains / "a" / geometry::kSetVertices, {0});
    Store(garment, geometry::kPhysicsDomains / "b" / geometry::kSetVertices, {3});
    Store(garment, geometry::kButtonSets / geometry::kSetVertices, {2});
    Store<Edge>(garment, geometry::kConnections, {{0, 3}});
    Store(garment, geometry::kConnectionsStiffness, {0.0f});
    return garment;
}

std::vector<std::string> CallsFor(const ClothParts& parts, bool withOverriding)
{
    Recorder recorder;
    PassClothProperties(recorder, MakeGarment(), parts, withOverriding);
    return recorder.calls;
}

} // namespace

TEST(ClothProperties, LaterPartsReplaceEarlierOnes)
{
    // Vertex 1 gets three snapping records in turn: 0.5 from left, 0.3 from right, then the one
    // composed for the seam. There the height reads 2.0 instead of 2, as it has been through a
    // float.
    EXPECT_THAT(CallsFor({}, true),
                ElementsAre("ordered 0 1: Snapping{Distance=0.5, Coefficient=1}",
                            "any 3 1: Snapping{Distance=0.3, Coefficient=1, Height=2}",
                            "any 1: Snapping{Distance=0.3, Coefficient=1, Height=2.0}", "ordered 0: a",
                            "ordered 3: b", "ordered 0: StretchConnection{Stiffness=0.5}",
                            "ordered 2: Brace{Distance=0, Coefficient=0}", "connections 1"));
}

TEST(ClothProperties, AreThoseOfTheChosenParts)
{
    const int first[] = {0};
    const int second[] = {1};
    // An empty span chooses nothing, unlike the default ClothParts in the first test, which lets
    // everything through.
    const std::span<const int> none;
    EXPECT_THAT(CallsFor({none, none, {}}, false), ElementsAre());
    // A domain may also be chosen with its component.
    EXPECT_THAT(CallsFor({none, second, {}}, false), ElementsAre("ordered 3: b"));
    // Component 1 and domain 0 are chosen; domain b comes along with its component. Without
    // overriding there are no elastic, button or connection calls.
    EXPECT_THAT(CallsFor({second, first, {}}, false),
                ElementsAre("any 3 1: Snapping{Distance=0.3, Coefficient=1, Height=2}", ::testing::_,
                            "ordered 0: a", "ordered 3: b"));
}

TEST(ClothProperties, PassWhatComesBeforeAWrongOne)
{
    TagTree garment = MakeGarment();
    MergeAssign(garment, geometry::kElastics / "e" / "Stiffness", "soft");
    Recorder recorder;
    EXPECT_THAT(FailureOf<rt::diag::CastError>([&] { PassClothProperties(recorder, garment, {}, true); }),
                ::testing::StartsWith("coercion failed"));
    // Two components, one seam and two domains have been passed before the elastic fails, and they
    // are not taken back.
    EXPECT_EQ(recorder.calls.size(), 5u);
}

} // namespace orvan::physics
