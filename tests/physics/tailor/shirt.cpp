/*
 * Builds a shirt as test data, in the two forms that the tailoring works with: a sketch of corners
 * and edges, and a garment of triangles, vertices and seams. Both come from the same tables of
 * corners and stitches, so pattern and edge numbers mean the same in each. The studio's sewing
 * makes the mesh, and MakeShirt writes it into the garment tree without any real positions.
 * ArrangeShirt then has to follow, as it lays the patterns flat, gives each its place around the
 * body and bends it. Both trees keep the order front, back, left sleeve, right sleeve, which the
 * code counts on.
 */
#include "tests/physics/tailor/shirt.hpp"

#include "physics/tailor/bending.hpp"
#include "physics/tailor/frames.hpp"
#include "samples/studio/body_shape.hpp"
#include "samples/studio/garment.hpp"
#include "tests/physics/tailor/garment.hpp"

#include <numeric>

namespace orvan::physics
{

namespace
{

using Corners = std::vector<Vector2>;

// Patterns are seen from outside, and their corners go round counter-clockwise. An edge has the number of the
// corner that it begins at.
constexpr float kCapHeight = 18;
const Corners kSleeve = {{-17, -4}, {17, -4}, {20, 0}, {0, kCapHeight}, {-20, 0}};

// Front and back differ only in the depth of the neck, so their sides, shoulders and armholes have
// equal lengths. Edge 0 is the hem, 1 and 8 are the sides, 2 and 7 the armholes, 3 and 6 the
// shoulders, and 4 and 5 the neck.
Corners MakeBodice(float neckHeight)
{
    return {{-27, 80},       {27, 80},     {27, 121},     {18.6f, 147}, {9.2f, 151},
            {0, neckHeight}, {-9.2f, 151}, {-18.6f, 147}, {-27, 121}};
}

// The values index kPatterns, kSketchPlaces and the components of the garment. The sleeves have to
// stay last, because ArrangeShirt tells them from the body by comparison.
enum
{
    Front,
    Back,
    LeftSleeve,
    RightSleeve,
};

const Corners kPatterns[] = {MakeBodice(140), MakeBodice(148), kSleeve, kSleeve};

struct Seam
{
    int firstPattern, firstEdge;
    int secondPattern, secondEdge;
    int precedence;
};

// Each pattern is seen from outside, so the right edge of the front meets the left edge of the
// back: edge 1 goes with edge 8. An armhole is about 27.3 long and half a sleeve cap about 26.9,
// so they fit closely but not exactly.
constexpr Seam kStitching[] = {
    {Front, 1, Back, 8, 0}, // sides
    {Front, 8, Back, 1, 0},
    {Front, 3, Back, 6, 0}, // shoulders
    {Front, 6, Back, 3, 0},
    {LeftSleeve, 1, LeftSleeve, 4, 1}, // undersides
    {RightSleeve, 1, RightSleeve, 4, 1},
    {LeftSleeve, 2, Back, 7, 1}, // armholes
    {LeftSleeve, 3, Front, 2, 1},
    {RightSleeve, 2, Front, 7, 1},
    {RightSleeve, 3, Back, 2, 1},
};

/// Where the patterns lie in the sketch: side by side.
constexpr Vector2 kSketchPlaces[] = {{0, 0}, {60, 0}, {-50, 120}, {-50, 90}};

studio::Garment Sew(float spacing)
{
    studio::Design design;
    design.name = "Shirt";
    design.fabric.color = [](const Vector2&) { return Vector3{1, 1, 1}; };
    for (const Corners& corners : kPatterns)
    {
        studio::Pattern& pattern = design.patterns.emplace_back();
        pattern.name = "Piece";
        // The place is left at the origin, since MakeShirt takes no positions from the studio.
        pattern.place = [](const Vector2&) { return Vector3{}; };
        for (std::size_t corner = 0; corner < corners.size(); ++corner)
            pattern.edges.push_back({corners[corner], corners[(corner + 1) % corners.size()]});
    }
    for (const Seam& seam : kStitching)
        design.seams.push_back({seam.firstPattern, seam.firstEdge, seam.secondPattern, seam.secondEdge});
    return studio::Sew(design, spacing);
}

/// The points along an edge of a piece, which begins with its outline.
std::vector<int> EdgeOf(const studio::Piece& piece, int pattern, int edge)
{
    const Corners& corners = kPatterns[pattern];
    const std::vector<Vector2>& points = piece.sheet.points;
    const auto outlineSize = static_cast<int>(piece.outlineSize);
    // Corners are found by exact comparison, so this relies on the sewing to keep their
    // coordinates unchanged.
    const auto find = [&](const Vector2& corner)
    { return static_cast<int>(std::ranges::find(points, corner) - points.begin()); };
    const int last = find(corners[(edge + 1) % corners.size()]);
    std::vector<int> line;
    // Walks along the outline until the end corner is in the line. The remainder leads the last
    // edge, such as edge 8 of the bodice, from the final outline point back to the first.
    for (int point = find(corners[edge]); line.empty() || line.back() != last;
         point = (point + 1) % outlineSize)
        line.push_back(point);
    return line;
}

template <typename Elements>
auto ToArray(const Elements& elements)
{
    return Array<typename Elements::value_type>(elements.begin(), elements.end());
}

TagTree MakeSeam(const studio::Garment& garment, const Seam& seam)
{
    const auto addPath = [&](TagTree& paths, int pattern, const std::vector<int>& line)
    {
        TagTree& path = paths.Append("").tree;
        MergeAssign(path, "Pattern", pattern);
        MergeAssign(path, "Indices", ToArray(line));
    };
    const std::vector<int> first =
        EdgeOf(garment.pieces[seam.firstPattern], seam.firstPattern, seam.firstEdge);
    std::vector<int> second = EdgeOf(garment.pieces[seam.secondPattern], seam.secondPattern, seam.secondEdge);
    // Both outlines go round counter-clockwise, so edges that are sewn together run in opposite
    // directions. Turning one around pairs the points: the first of one line with the first of the
    // other.
    std::ranges::reverse(second);
    std::vector<int> line;
    for (const int point : first)
        line.push_back(garment.pieces[seam.firstPattern].vertices[point]);

    TagTree document;
    MergeAssign(document, "Indices", ToArray(line));
    MergeAssign(document, "Precedence", seam.precedence);
    TagTree& paths = Merge(document, "Paths");
    addPath(paths, seam.firstPattern, first);
    addPath(paths, seam.secondPattern, second);
    return document;
}

TagTree MakeSketch()
{
    TagTree sketch;
    TagTree& patterns = Merge(sketch, "Patterns");
    for (const Corners& corners : kPatterns)
    {
        // The size before the append is the number of the pattern that is being added.
        const Vector2& place = kSketchPlaces[patterns.Size()];
        TagTree& pattern = patterns.Append("").tree;
        MergeAssign(pattern, "Points", ToArray(corners));
        MergeAssign(pattern, "ReferenceFrame", Array<Matrix23>{{{{1, 0}, {0, 1}, place}}});
        TagTree& hull = Merge(pattern, "Primitives").Append("").tree;
        MergeAssign(hull, "Kind", "Hull");
        auto& references = FetchResized<Array<int>>(hull, "References", corners.size());
        std::iota(references.begin(), references.end(), 0);
    }
    for (const Seam& seam : kStitching)
    {
        TagTree& paths = Merge(Merge(sketch, "Seams").Append("").tree, "Paths");
        for (const auto& [pattern, edge] :
             {std::pair(seam.firstPattern, seam.firstEdge), {seam.secondPattern, seam.secondEdge}})
        {
            TagTree& path = paths.Append("").tree;
            MergeAssign(path, "Pattern", pattern);
            // The end of the last edge isn't wrapped: edge 4 of a sleeve ends at index 5 of five
            // references, which means the first corner again.
            for (const int corner : {edge, edge + 1})
            {
                TagTree& place = Merge(path, "Trace").Append("").tree;
                MergeAssign(place, "Primitive", 0);
                MergeAssign(place, "RefIndex", corner);
            }
        }
    }
    return sketch;
}

/// Where a bent pattern goes. The front stands where everything is put first.
std::optional<Matrix34> FindArrangement(int pattern)
{
    if (pattern == Front)
        return std::nullopt;
    // A half turn about the vertical axis, then 15 backwards. The corner (27, 80) goes to (-27,
    // 80, -15), behind the front's corner (-27, 80) that it is sewn to.
    if (pattern == Back)
        return Matrix34{{{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}, {0, 0, -15}}};
    // A sleeve hangs from the shoulder along the arm, with its middle line above.
    constexpr float kRadius = 20 / 3.14f;
    const float side = pattern == LeftSleeve ? 1 : -1;
    // The right sleeve uses the joints of the left arm with x turned around, so the two are
    // symmetrical.
    const auto mirror = [&](const Vector3& point) { return point * Vector3{side, 1, 1}; };
    const Vector3 shoulder = mirror(studio::kJoints[studio::LeftArm]);
    const Vector3 down = Normalized(mirror(studio::kJoints[studio::LeftForearm]) - shoulder);
    // Takes the part along the arm out of the vertical direction, so that the two are
    // perpendicular. The arm must not be vertical itself, or nothing would be left to normalize.
    const Vector3 up = Normalized(Vector3{0, 1, 0} - down * down.y);
    // The pattern's y axis points back up the arm. The top of the cap at y = 18 therefore lands at
    // 18 - 1.5 - 18 = -1.5 along the arm, just past the shoulder, and one radius above it. The
    // cross product keeps the frame a rotation, so the outside stays outside.
    return Matrix34{
        {Cross(down * -1, up), down * -1, up, shoulder + down * (kCapHeight - 1.5f) + up * kRadius}};
}

} // namespace

Shirt MakeShirt(float spacing)
{
    const studio::Garment sewn = Sew(spacing);
    Shirt shirt = {MakeSketch(), {}};
    TagTree& garment = shirt.garment;
    // Only the number of positions matters here, and all of them are zero.
    MergeAssign(garment, kPositions, Array<Vector3, PositionsTag>(sewn.positions.size(), {}));
    MergeAssign(garment, kTriangles,
                Array<Triangle, TrianglesTag>(sewn.triangles.begin(), sewn.triangles.end()));
    int facesNum = 0;
    for (const studio::Piece& piece : sewn.pieces)
    {
        TagTree& component = Merge(garment, kComponents).Append("").tree;
        MergeAssign(component, rt::bits::ttree::Path(kUv0s), ToArray(piece.sheet.points));
        MergeAssign(component, rt::bits::ttree::Path(kTriangles), ToArray(piece.sheet.triangles));
        MergeAssign(component, rt::bits::ttree::Path(kVertexMapping), ToArray(piece.vertices));
        auto& faces = FetchResized(component, kFaceMapping, piece.sheet.triangles.size());
        // Numbers the faces on from piece to piece. This holds as long as the triangles of the
        // whole garment are listed in the order of the pieces.
        std::iota(faces.begin(), faces.end(), facesNum);
        facesNum += static_cast<int>(faces.size());

        TagTree& outline = Merge(component, kPatternsPolylines).Append("").tree;
        MergeAssign(outline, "Kind", "Hull");
        auto& indices = FetchResized<Array<int>>(outline, "Indices", piece.outlineSize);
        std::iota(indices.begin(), indices.end(), 0);
    }
    for (const Seam& seam : kStitching)
        Merge(garment, kSeams).Append("", MakeSeam(sewn, seam));
    MergeAssign(garment, kDrapingStages, 3);
    return shirt;
}

void ArrangeShirt(Shirt& shirt)
{
    const TagTree& patterns = Resolve(shirt.sketch, "Patterns");
    int pattern = 0;
    for (auto& [_, component] : Resolve(shirt.garment, kComponents))
    {
        LieFlat(component);
        MergeAssign(component, kBendingFactor, pattern < LeftSleeve ? 0.53f : 1);
        DeriveReferenceFrame(patterns.at(pattern).tree, component);
        ++pattern;
    }
    // The defaults are set for all patterns first, so that the ones below can replace them. The
    // front keeps its own.
    SetDefaultArrangements(shirt.garment);

    pattern = 0;
    for (auto& [_, component] : Resolve(shirt.garment, kComponents))
    {
        if (std::optional<Matrix34> arrangement = FindArrangement(pattern))
        {
            // It applies to the pattern in its place in the sketch.
            const Vector2& place = kSketchPlaces[pattern];
            // Moves the pattern back to the sketch's origin before it is turned. For the back at
            // (60, 0) the offset becomes (60, 0, -15), so the sketch point (87, 80) goes to x =
            // -87 + 60 = -27, as if the pattern had been drawn at the origin.
            arrangement->columns[3] = TransformPoint(*arrangement, {-place.x, -place.y, 0});
            MergeAssign(component, kArrangement, *arrangement);
        }
        // Bending comes last, after the factor, the frame and the final arrangement are in the
        // component.
        BendPattern(component);
        ++pattern;
    }
}

} // namespace orvan::physics
