/*
 * Turns the folds of a garment into sets of hinges, each of which is an edge, two triangles at it
 * and an angle, and connects vertices across edges where more than two triangles meet. A Pattern
 * finds sides by the vertices of one component and translates them into those of the garment.
 * Folding holds a Pattern for each component beside the sides of the whole garment, and collects
 * its results in Hinges. MakePleatsAndConnections drops the old sets first, then stores the
 * connections, the sets of seams and those of pleats. Collecting the vertices of physics regions
 * is independent of all this.
 */
#include "physics/tailor/pleats.hpp"

#include "physics/tailor/common.hpp"

#include <cmath>

namespace orvan::physics
{

namespace
{

/// A component whose sides are sorted by their edges.
class Pattern
{
public:
    // The members are initialized in the order of their declaration, which matters: the corners
    // need the size of the mapping, and the sides need the corners.
    explicit Pattern(const TagTree& component)
        : component_(component),
          mapping_(Fetch(component, kVertexMapping)),
          corners_(FetchCorners(component, mapping_.size())),
          sides_(MakeSides(corners_))
    {
    }

    SideRun Sides() const { return sides_; }

    /// The sides on an edge; one that runs from its first vertex to the second comes first.
    std::vector<int> FindSides(int first, int second) const
    {
        CheckIndices(std::array{first, second}, mapping_.size(), "Indices");
        std::vector<int> found;
        for (const Side& side : FindEdge(sides_, first, second))
            found.push_back(side.Index());
        // A side has the index of the corner that it starts from. With corners 4, 7, 9 in the
        // first triangle, side 0 starts from 4, so a search for 7, 4 puts it behind a side that
        // starts from 7. AddSeamHinge relies on this order.
        std::ranges::stable_partition(found, [&](int corner) { return corners_[corner] == first; });
        return found;
    }

    // In the whole garment.
    int VertexOf(int vertex) const { return mapping_[vertex]; }

    // The corner across from a side, as a vertex of the garment. The function needs its full name
    // here because the method hides it.
    int ApexOf(int side) const { return mapping_[corners_[numeric::geometry::ApexOf(side)]]; }

    int FaceOf(int side) const
    {
        const auto& mapping = Fetch(component_, kFaceMapping);
        // Each triangle has three sides in a row: side 7 belongs to triangle 2, so the mapping
        // needs at least three entries.
        CheckLength(mapping.size(), side / 3 + 1, kFaceMapping);
        return mapping[side / 3];
    }

private:
    // The component's arrays are referred to and not copied, so they must stay in place as long as
    // the pattern is used.
    const TagTree& component_;
    const Indices& mapping_;
    const Indices& corners_;
    std::vector<Side> sides_;
};

/// Edges at which two triangles are held at an angle.
class Hinges
{
public:
    // Adds one entry to each of the three lists, which must stay equally long. The faces and the
    // apexes must come in the same order, as the first apex belongs to the first face.
    void Add(const Edge& faces, const Edge& edge, const Edge& apexes, float angle)
    {
        faces_.push_back(faces);
        shapes_.push_back({edge.x, edge.y, apexes.x, apexes.y});
        angles_.push_back(angle);
    }

    bool IsEmpty() const { return faces_.empty(); }

    /// The set of a fold, which says when it takes effect.
    TagTree MakeSet(const TagTree& fold) const
    {
        TagTree set;
        Store(set, tags::kFaces, faces_);
        Store(set, tags::kShapes, shapes_);
        Store(set, kPleatsAngles, angles_);
        Merge(set, "Precedence", Resolve(fold, "Precedence"));
        return set;
    }

private:
    std::vector<Edge> faces_;
    std::vector<sda::Vector<4, int>> shapes_;
    std::vector<float> angles_;
};

/// Finds where a garment folds.
class Folding
{
public:
    // These corners are vertices of the whole garment, while each Pattern has those of its own
    // component. The two kinds of indices mustn't be mixed.
    explicit Folding(const TagTree& garment)
        : garment_(garment), corners_(FetchCorners(garment)), sides_(MakeSides(corners_))
    {
        const TagTree& components = Resolve(garment, kComponents);
        patterns_.reserve(components.Size());
        // A pattern's place in the list must be the ordinal of its component, because PatternOf
        // looks it up by that.
        ForEachPart(components, kComponents,
                    [&](const auto& component) { patterns_.emplace_back(component.tree); });
    }

    TagTree MakePleatSet(const TagTree& pleat) const
    {
        const FoldAngles angles(pleat);
        const TagTree& path = Resolve(pleat, "Path");
        const Pattern& pattern = PatternOf(path);
        const std::span<const int> line = Fetch<Indices>(path, "Indices");
        Hinges hinges;
        for (std::size_t segment = 0; segment + 1 < line.size(); ++segment)
        {
            const int start = line[segment];
            const int end = line[segment + 1];
            const std::vector<int> sides = pattern.FindSides(start, end);
            // An edge on the outline has just one triangle, so nothing can fold there, and the
            // segment is left out.
            if (sides.size() != 2)
                continue;
            const Edge apexes = {pattern.ApexOf(sides[0]), pattern.ApexOf(sides[1])};
            // The apexes are compared as vertices of the garment. If they are the same, both
            // triangles have the same three corners and there is no pair to hold at an angle.
            if (apexes.x != apexes.y)
                hinges.Add({pattern.FaceOf(sides[0]), pattern.FaceOf(sides[1])},
                           {pattern.VertexOf(start), pattern.VertexOf(end)}, apexes,
                           angles.At(segment, line.size() - 1));
        }
        // Unlike a seam, a pleat gets a set even if none of its segments gave a hinge.
        return hinges.MakeSet(pleat);
    }

    /// Nothing for a seam that doesn't fold anywhere.
    std::optional<TagTree> MakeSeamPleatSet(const TagTree& seam) const
    {
        constexpr float kFlatTolerance = 0.01f;
        const TagTree* const indices = Find(seam, "Indices");
        const TagTree* const paths = Find(seam, "Paths");
        if (!indices || !paths)
            return std::nullopt;
        const FoldAngles angles(seam);
        const std::span<const int> line = Fetch<Indices>(*indices);
        Hinges hinges;
        for (std::size_t segment = 0; segment + 1 < line.size(); ++segment)
        {
            // The seam's own indices are vertices of the garment; those in its paths belong to the
            // patterns.
            const Edge edge = {line[segment], line[segment + 1]};
            const float angle = angles.At(segment, line.size() - 1);
            const bool isFlat = std::abs(angle - kFlatAngle) < kFlatTolerance;
            // A flat segment needs no hinge where exactly two triangles meet. If a third one does,
            // as where a patch is sewn onto the inside of a pattern, the hinge is added even at
            // the flat angle, to tell which two belong together.
            if (!isFlat || FindEdge(sides_, edge.x, edge.y).size() != 2)
                AddSeamHinge(hinges, *paths, segment, edge, angle);
        }
        return hinges.IsEmpty() ? std::nullopt : std::optional(hinges.MakeSet(seam));
    }

    /// The pairs of vertices that are across from each other at an edge with more than two triangles.
    std::vector<Edge> MakePhysicsConnections() const
    {
        // Pairs across the inner edges of single patterns, in vertices of the garment. They must
        // be sorted for the binary search below.
        std::vector<Edge> bending;
        for (const Pattern& pattern : patterns_)
        {
            const auto addPair = [&](SideRun sides)
            {
                if (sides.size() == 2)
                    bending.push_back(
                        MakeEdgeKey(pattern.ApexOf(sides[0].Index()), pattern.ApexOf(sides[1].Index())));
            };
            ForEachEdge(pattern.Sides(), addPair);
        }
        std::ranges::sort(bending);

        std::vector<Edge> connections;
        const auto connect = [&](SideRun sides)
        {
            // Edges with one or two triangles need no connections, and one whose ends are the same
            // vertex is no real edge.
            if (sides.size() < 3 || sides[0].edge.x == sides[0].edge.y)
                return;
            CheckEdge(sides);
            // Takes each pair of triangles once: three at an edge give 3 pairs, four give 6.
            for (std::size_t second = 1; second < sides.size(); ++second)
            {
                for (std::size_t first = 0; first < second; ++first)
                {
                    const Edge pair = MakeEdgeKey(corners_[ApexOf(sides[first].Index())],
                                                  corners_[ApexOf(sides[second].Index())]);
                    // A pair that already lies across an inner edge of a pattern is left out.
                    if (!std::ranges::binary_search(bending, pair))
                        connections.push_back(pair);
                }
            }
        };
        ForEachEdge(sides_, connect);
        std::ranges::sort(connections);
        return connections;
    }

private:
    const Pattern& PatternOf(const TagTree& path) const
    {
        const auto ordinal = Fetch<std::uint32_t>(path, "Pattern");
        // Looked up only to check the ordinal, as the index below has no check of its own.
        Resolve(garment_, kComponents / Nth(ordinal));
        return patterns_[ordinal];
    }

    /// Takes one triangle from each side of the seam.
    void AddSeamHinge(Hinges& hinges, const TagTree& paths, std::size_t segment, const Edge& edge,
                      float angle) const
    {
        std::vector<int> apexes;
        std::vector<int> faces;
        for (const auto& [_, path] : paths)
        {
            const Pattern& pattern = PatternOf(path);
            const auto& line = Fetch<Indices>(path, "Indices");
            CheckLength(line.size(), segment + 2, "Indices");
            const std::vector<int> sides = pattern.FindSides(line[segment], line[segment + 1]);
            if (sides.size() != 1 && sides.size() != 2)
                continue;
            // With two triangles at the edge, this takes the one whose side runs in the direction
            // of the path, if there is one. The direction of a path thus decides which side of an
            // inner line is folded.
            apexes.push_back(pattern.ApexOf(sides[0]));
            faces.push_back(pattern.FaceOf(sides[0]));
        }
        // A hinge joins exactly two triangles, so a segment where one path or more than two give a
        // triangle gets none.
        if (apexes.size() == 2 && apexes[0] != apexes[1])
            hinges.Add({faces[0], faces[1]}, edge, {apexes[0], apexes[1]}, angle);
    }

    const TagTree& garment_;
    const Indices& corners_;
    const std::vector<Side> sides_;
    std::vector<Pattern> patterns_;
};

} // namespace

void MakePleatsAndConnections(TagTree& garment)
{
    TagTree& sets = Merge(garment, kPleatSets);
    // Otherwise a second call would add its sets to those of the first.
    sets.DestroyChildren();
    // It refers to the garment's corners and components while results are stored below, so storing
    // them mustn't move or change those.
    const Folding folding(garment);

    const std::vector<Edge> connections = folding.MakePhysicsConnections();
    if (!connections.empty())
    {
        // One value for each connection, all of them 0.
        Store(garment, kConnectionsStiffness, std::vector<float>(connections.size()));
        Store(garment, kConnections, connections);
    }

    // A seam without hinges adds no set, so a set is matched to its seam by the tag and not by its
    // place.
    const auto addSeam = [&](const auto& seam)
    {
        if (std::optional<TagTree> set = folding.MakeSeamPleatSet(seam.tree))
            sets.Append(seam.tag, std::move(*set));
    };
    ForEachPart(FindOr(garment, kSeams), kSeams, addSeam);
    ForEachPart(FindOr(garment, kPleats), kPleats,
                [&](const auto& pleat) { sets.Append(pleat.tag, folding.MakePleatSet(pleat.tree)); });
}

std::vector<int> GetPhysicsRegionsVertices(const TagTree& garment, const const_string& kind)
{
    std::vector<int> vertices;
    for (const auto& [_, region] : FindOr(garment, kPhysicsRegions))
    {
        const TagTree* const regionKind = Find(region, "Kind");
        if (!regionKind || Text(*regionKind) != kind)
            continue;
        const auto& set = Fetch(region, kSetVertices);
        vertices.insert(vertices.end(), set.begin(), set.end());
    }
    // Regions may overlap: vertices 3, 1 and 3, 5 become 1, 3, 5.
    return SortUnique(std::move(vertices));
}

} // namespace orvan::physics
