/*
 * Exercises moving subtrees between paths of a document, and splitting the vertices of a triangle
 * mesh along cuts. The unwelding tests build a small grid pattern, append cuts as polylines under
 * kUnweldings and call UnweldComponents, which puts its result under kUnwelded beside the original
 * triangles. MovedCorners then compares the two index arrays, so that expectations name only the
 * corners that changed.
 */
#include "physics/tailor/unwelding.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

TEST(Unwelding, MovesASubtreeUnlessItsTargetIsThere)
{
    constexpr std::pair<const char*, const char*> kCases[] = {
        {"a{b=1{c}}", "a{d=1{c}}"},           // moved, with its parent left
        {"a{b=1{c}, d=2}", "a{d=2}"},         // dropped
        {"a{d=2}", "a{d=2}"},                 // nothing to move
        {"a{b=1, b=2, c}", "a{b=1, b=2, c}"}, // ambiguous
    };
    for (const auto& [before, after] : kCases)
    {
        TagTree document = Tree(before);
        MovePath(document, "a.b", "a.d");
        EXPECT_EQ(document, Tree(after));
    }

    // To a place that is ambiguous, into itself, and to where it is.
    TagTree document = Tree("a{b=1{c}}, e, e");
    const TagTree before = document;
    // The two e nodes make "e.d" ambiguous, and the other two targets lie below the moved node.
    // Each move has to fail before it changes anything, since all three rounds use the same
    // document.
    for (const const_string& target : {const_string("e.d"), const_string("a.b.d"), const_string("a.b.c")})
    {
        EXPECT_EQ(FailureOf<NavigationError>([&] { MovePath(document, "a.b", target); }),
                  "fail to merge path: " + std::string(target));
        EXPECT_EQ(document, before);
    }
    // "*[0]" selects the first node whatever its tag, here a, so the target is the source spelled
    // differently. It must be recognized by node and not by text.
    MovePath(document, "a.b", "*[0].b");
    EXPECT_EQ(document, before);
}

/// A corner that got another vertex.
struct Corner
{
    int triangle, from, to;

    // Defaulting this also gives equality, so both the sort in MovedCorners and the ElementsAre
    // comparisons rest on it.
    auto operator<=>(const Corner&) const = default;

    friend void PrintTo(const Corner& corner, std::ostream* stream)
    {
        *stream << corner.triangle << ": " << corner.from << " to " << corner.to;
    }
};

std::vector<Corner> MovedCorners(const TagTree& component)
{
    const auto& before = Fetch(component, kIndices);
    const auto& after = Fetch(Resolve(component, kUnwelded), kIndices);
    EXPECT_EQ(after.size(), before.size());
    std::vector<Corner> moved;
    // Three successive indices form a triangle, so corner 20 belongs to triangle 6.
    for (int corner = 0; corner < static_cast<int>(before.size()); ++corner)
    {
        if (after[corner] != before[corner])
            moved.push_back({corner / 3, before[corner], after[corner]});
    }
    // Sorting by triangle, then old vertex, makes the result independent of the corner at which a
    // triangle starts.
    std::ranges::sort(moved);
    return moved;
}

TEST(Unwelding, GivesTheRightSideOfACutVerticesOfItsOwn)
{
    // Three rows of three squares. The cut goes right above the middle row, which has the triangles 6 to 11.
    TagTree component = MakePattern(3, 3);
    const TagTree before = component;
    TagTree& cuts = Merge(component, kUnweldings);
    cuts.Append("nothing to split", MakePolyline({4, 5}));
    cuts.Append("empty", MakePolyline({}));
    // The grid has the vertices 0 to 15. Only the inner vertices of this cut, 9 and 10, are split,
    // into 16 and 17; the ends 8 and 11 stay shared.
    cuts.Append("open", MakePolyline({8, 9, 10, 11}));
    UnweldComponents(component);

    const TagTree& unwelded = Resolve(component, kUnwelded);
    // The mapping leads each vertex to the one it came from: old ones to themselves, 16 to 9 and
    // 17 to 10.
    EXPECT_THAT(std::span(Fetch(unwelded, kVertexMapping)).subspan(14), ElementsAre(14, 15, 9, 10));
    EXPECT_EQ(Resolve(component, kTriangles).payload, Resolve(before, kTriangles).payload);
    EXPECT_THAT(MovedCorners(component),
                ElementsAre(Corner{6, 9, 16}, Corner{7, 9, 16}, Corner{8, 10, 17}, Corner{9, 9, 16},
                            Corner{9, 10, 17}, Corner{11, 10, 17}));
    EXPECT_EQ(cuts.at(0).tree, MakePolyline({4, 5}));
    EXPECT_EQ(cuts.at(1).tree, MakePolyline({}));
    const TagTree& paths = Resolve(cuts, Tag("open") / "Paths");
    ASSERT_EQ(paths.Size(), 2u);
    EXPECT_EQ(paths.at(0).tree, MakePolyline({9, 10}));
    EXPECT_EQ(paths.at(1).tree, MakePolyline({16, 17}));

    // The result of the first call is still there, so a second call fails instead of overwriting
    // it.
    EXPECT_EQ(FailureOf<NavigationError>([&] { UnweldComponents(component); }),
              "fail to merge path: Components.Unwelded");
}

TEST(Unwelding, SplitsEveryVertexOfAClosedCut)
{
    // Around the square in the middle, which is on the right.
    TagTree component = MakePattern(3, 3);
    // The repeated 5 closes the cut, so it has no ends to spare. New vertices follow the order of
    // the cut: 5, 9, 10 and 6 become 16, 17, 18 and 19.
    Merge(component, kUnweldings).Append("", MakePolyline({5, 9, 10, 6, 5}));
    UnweldComponents(component);
    EXPECT_THAT(MovedCorners(component), ElementsAre(Corner{8, 5, 16}, Corner{8, 6, 19}, Corner{8, 10, 18},
                                                     Corner{9, 5, 16}, Corner{9, 9, 17}, Corner{9, 10, 18}));
}

TEST(Unwelding, RefusesVerticesThatAreNotThere)
{
    // One square has the vertices 0 to 3, so these are the nearest wrong indices on either side.
    // They are tried first in the cut, then in a triangle.
    for (const int wrong : {-1, 4})
    {
        TagTree component = MakePattern(1, 1);
        Merge(component, kUnweldings).Append("", MakePolyline({0, wrong, 2}));
        EXPECT_THROW(UnweldComponents(component), rt::diag::LookupError);
        component = MakePattern(1, 1);
        Fetch(component, kTriangles)[1].y = wrong;
        EXPECT_THROW(UnweldComponents(component), rt::diag::LookupError);
    }
}

} // namespace

} // namespace orvan::physics
