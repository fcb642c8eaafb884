/*
 * Checks that ArrangePatterns gives a new mesh of a pattern the position and translation of an
 * earlier mesh. An earlier garment is built with known positions on a plane, a second garment is
 * filled flat, and both go through the call with one sketch on either side. The results are held
 * against the plane's formula, or against the untouched state where no place can be found.
 */
#include "physics/tailor/arrangement.hpp"

#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

/// A slanted plane.
Vector3 Hang(const Vector2& point)
{
    // The map is affine, so interpolating inside a triangle and extending beyond it both give its
    // exact values.
    return {point.x + 10, 2 * point.y - point.x, 5 - point.y};
}

const Matrix23 kFrame = {{{2, 0}, {0, 2}, {3, 1}}};

TagTree MakeSketch()
{
    TagTree sketch;
    MergeAssign(Merge(sketch, "Patterns").Append("").tree, "ReferenceFrame", Array<Matrix23>{kFrame});
    return sketch;
}

struct Arranged
{
    TagTree sketch = MakeSketch();
    TagTree garment;

    explicit Arranged(int size)
    {
        TagTree& component = AddComponent(garment, MakePattern(size, size));
        const auto& points = Fetch(component, kPlanarPositions);
        // The garment has this component alone, so its positions match the planar points one to
        // one.
        std::ranges::transform(points, Fetch(garment, kPositions).begin(), Hang);
    }
};

TEST(Arrangement, PutsAnotherMeshOfAPatternInItsPlace)
{
    Arranged arranged(8);
    MergeAssign(Resolve(arranged.garment, kComponents / Nth(0)), kTranslation, {1, 2, 3});

    // Half as large as the cells of the other one, and beyond its edges on two sides.
    TagTree garment;
    TagTree pattern = MakePattern(18, 18);
    // The points now run from -0.75 to 8.25 in x and from -0.25 to 8.75 in y, while the arranged
    // mesh covers 0 to 8.
    for (Vector2& point : Fetch(pattern, kPlanarPositions))
        point = point * 0.5f - Vector2{0.75f, 0.25f};
    TagTree& component = AddComponent(garment, pattern);
    ArrangePatterns(arranged.sketch, garment, arranged.sketch, arranged.garment);

    const auto& points = Fetch(component, kPlanarPositions);
    const auto& positions = Fetch(component, kPositions);
    for (std::size_t vertex = 0; vertex < points.size(); ++vertex)
        EXPECT_THAT(positions[vertex], Near(Hang(points[vertex]), 1e-4f)) << vertex;
    EXPECT_EQ(Fetch(garment, kPositions), positions);
    EXPECT_EQ(Fetch(component, kTranslation), (Vector3{1, 2, 3}));
}

TEST(Arrangement, LeavesWhatHasNoPlace)
{
    Arranged arranged(1);
    TagTree& flat = Resolve(arranged.garment, kComponents / Nth(0));
    // All corners in one point, and no triangles at all.
    for (const std::size_t trianglesNum : {2, 0})
    {
        std::ranges::fill(Fetch(flat, kPlanarPositions), Vector2{});
        // The one square has two triangles, so the first pass keeps them and the second drops
        // them.
        Fetch(flat, kTriangles).Resize(trianglesNum);
        TagTree garment;
        TagTree& component = AddComponent(garment, MakePattern(1, 1));
        MergeAssign(component, kTranslation, {1, 2, 3});
        const Array<Vector3, PositionsTag> before = Fetch(garment, kPositions);
        ArrangePatterns(arranged.sketch, garment, arranged.sketch, arranged.garment);
        EXPECT_EQ(Fetch(garment, kPositions), before);
        // The translation set above must not survive.
        EXPECT_EQ(Resolve(component, kTransformations), TagTree());
    }

    // Two components face a single arranged one, so index 1 has no counterpart.
    TagTree garment;
    AddComponent(garment, MakePattern(1, 1));
    AddComponent(garment, MakePattern(1, 1));
    EXPECT_EQ(FailureOf<NavigationError>(
                  [&] { ArrangePatterns(arranged.sketch, garment, arranged.sketch, arranged.garment); }),
              "path resolution failed: Components.*[1]: Components.*[1]");
}

} // namespace

} // namespace orvan::physics
