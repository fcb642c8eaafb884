/*
 * Cuts a component's mesh open by giving vertices along a cut a second copy and handing the
 * triangle corners on the cut's right to it. UnweldComponents feeds the cuts to one Cutter, which
 * collects the changed corners and the mapping from new vertices to old ones, and stores both at
 * the end. Sides are judged on the flat shape. MovePath is separate and only rearranges documents.
 */
#include "physics/tailor/unwelding.hpp"

#include "physics/tailor/common.hpp"
#include "runtime/bits/container/ttree/error.hpp"

#include <numeric>
#include <vector>

namespace orvan::physics
{

namespace
{

constexpr float kEpsilon = 1.1920929e-7f;

/// Which side of the line from `start` to `end` a point is on: positive on the left.
float MeasureSide(const Vector2& start, const Vector2& end, const Vector2& point)
{
    return (end.x - start.x) * (point.y - start.y) - (point.x - start.x) * (end.y - start.y);
}

/// Whether the segment from a to b meets the one from c to d.
bool Meet(const Vector2& a, const Vector2& b, const Vector2& c, const Vector2& d)
{
    const Vector2 first = b - a;
    const Vector2 second = d - c;
    const Vector2 offset = c - a;
    // Solves a + t * first = c + s * second by cross products; the shares are t and s before the
    // division by the denominator. For a (0,0), b (2,0), c (1,-1) and d (1,1) the denominator is 4
    // and both shares are 2, so the segments meet at 0.5 of each.
    const float denominator = first.x * second.y - first.y * second.x;
    const float secondShare = offset.x * first.y - first.x * offset.y;
    const float firstShare = second.y * offset.x - second.x * offset.y;
    // Parallel lines that lie apart have no common point.
    if (std::abs(denominator) < kEpsilon && std::abs(secondShare) > kEpsilon)
        return false;
    const auto isInside = [factor = 1 / denominator](float share)
    { return share * factor >= -kEpsilon && share * factor <= 1 + kEpsilon; };
    return isInside(firstShare) && isInside(secondShare);
}

/// A corner of a triangle, by its position among all corners.
struct VertexCorner
{
    int vertex;
    int position;

    // Compares the vertex first, so that sorting brings a vertex's corners together for the search
    // in Split.
    auto operator<=>(const VertexCorner&) const = default;
};

/// Cuts a mesh open, one cut after another. Each is decided by the mesh as it was at first.
class Cutter
{
public:
    Cutter(std::span<const Vector2> points, const Array<Triangle, TrianglesTag>& triangles,
           const Indices& corners)
        : points_(points), triangles_(triangles), unwelded_(corners), mapping_(points.size())
    {
        std::iota(mapping_.begin(), mapping_.end(), 0);
    }

    /// Gives each split vertex a copy. Returns the copies.
    std::vector<int> Cut(std::span<const int> cut)
    {
        // Has to happen before the first Split, because it reads the corners that Split changes.
        // Later cuts use the same list.
        if (sortedCorners_.empty())
            SortCorners();
        const std::span<const int> split = GetSplitVertices(cut);
        const auto firstCopy = static_cast<int>(mapping_.size());
        // Copies get the next free numbers and map to the vertices they stand for. With 10 points,
        // the open cut 3, 4, 5, 6 splits 4 and 5, whose copies are 10 and 11.
        mapping_.insert(mapping_.end(), split.begin(), split.end());
        const std::size_t begin = split.data() - cut.data();
        for (std::size_t place = begin; place < begin + split.size(); ++place)
        {
            // Only a closed cut splits its first vertex, which follows the last one.
            const int previous = place > 0 ? cut[place - 1] : split.back();
            // There is a next vertex for each place, because the last entry of a cut is never
            // among the split ones.
            Split(previous, cut[place], cut[place + 1], firstCopy + static_cast<int>(place - begin));
        }
        std::vector<int> copies(split.size());
        std::iota(copies.begin(), copies.end(), firstCopy);
        return copies;
    }

    TagTree Finish() &&
    {
        TagTree mesh;
        Store(mesh, kVertexMapping, mapping_);
        MergeAssign(mesh, kIndices, std::move(unwelded_));
        return mesh;
    }

private:
    void SortCorners()
    {
        sortedCorners_.reserve(unwelded_.size());
        for (const int vertex : unwelded_)
            sortedCorners_.push_back({vertex, static_cast<int>(sortedCorners_.size())});
        std::ranges::sort(sortedCorners_);
    }

    /// Hands a vertex's corners on the right of the cut to its copy.
    void Split(int previous, int vertex, int next, int copy)
    {
        const Vector2& before = points_[previous];
        const Vector2& middle = points_[vertex];
        const Vector2& after = points_[next];
        for (const VertexCorner& corner :
             std::ranges::equal_range(sortedCorners_, vertex, {}, &VertexCorner::vertex))
        {
            const auto& [a, b, c] = triangles_[corner.position / 3];
            const Vector2 centre = (points_[c] + (points_[b] + points_[a])) * (1 / 3.f);
            // At a bend, one segment's line isn't enough. Take the cut (0,0), (1,0), (1,1) and a
            // centre at (2,1): by the first segment it would be on the left, with 1. But its way
            // to (0,0) crosses the second segment, so that one decides, with -1: right.
            const float side = Meet(centre, before, middle, after) ? MeasureSide(middle, after, centre)
                                                                   : MeasureSide(before, middle, centre);
            // A centre exactly on the line stays with the old vertex; a NaN goes to the copy.
            if (!(side >= 0))
                unwelded_[corner.position] = copy;
        }
    }

    // Both spans view arrays of the caller, which must outlive the cutter.
    const std::span<const Vector2> points_;
    const std::span<const Triangle> triangles_;
    std::vector<VertexCorner> sortedCorners_;
    Indices unwelded_;
    std::vector<int> mapping_;
};

} // namespace

void MovePath(TagTree& document, const const_string& source, const const_string& target)
{
    TagTree* const moved = Find(document, Query(source));
    const TagTree* const present = Find(document, Query(target));
    // A node moved onto itself would be lost.
    if (!moved || moved == present)
        return;
    if (!present)
        Merge(document, Query(target), std::move(*moved));
    else
    {
        // What is below the source isn't there without it.
        TagTree dropped = std::move(*moved);
        // A target that went away with the source lay below it, so the source is put back before
        // the error is raised.
        if (!Find(document, Query(target)))
        {
            *moved = std::move(dropped);
            ORVAN_RAISE(rt::bits::ttree::NavigationError, "fail to merge path",
                        rt::bits::ttree::QueryInfo(const_string::Copy(target)));
        }
    }
    Erase(document, Query(source));
}

std::span<const int> GetSplitVertices(std::span<const int> cut)
{
    if (cut.size() < 2)
        return {};
    const bool isClosed = cut.front() == cut.back();
    // The closed cut 3, 4, 5, 3 gives 3, 4, 5. The result must stay a view into the cut, as
    // Cutter::Cut finds its position from the pointers.
    return isClosed ? cut.first(cut.size() - 1) : cut.subspan(1, cut.size() - 2);
}

void UnweldComponents(TagTree& component)
{
    const auto& points = Fetch(component, kPlanarPositions);
    const auto& triangles = Fetch(component, kTriangles);
    const Indices& corners = FetchCorners(component, points.size());

    Cutter cutter(points, triangles, corners);
    if (TagTree* const cuts = Find(component, kUnweldings))
    {
        for (auto& [_, cut] : *cuts)
        {
            const auto& indices = Fetch<Indices>(cut, "Indices");
            CheckIndices(indices, points.size(), kUnweldings);
            const std::span<const int> split = GetSplitVertices(indices);
            if (split.empty())
                continue;
            const std::vector<int> copies = cutter.Cut(indices);
            for (const std::span<const int> side : {split, std::span<const int>(copies)})
            {
                TagTree path;
                Store(path, "Indices", side);
                Merge(cut, Tag("Paths") / LastTag(""), std::move(path));
            }
        }
    }
    // Without cuts this holds the identity mapping and the original corners.
    Merge(component, kUnwelded, std::move(cutter).Finish());
}

} // namespace orvan::physics
