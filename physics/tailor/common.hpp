#pragma once

#include "numeric/geometry/parts.hpp"
#include "numeric/geometry/projection.hpp"
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/topology.hpp"

#include <numbers>
#include <optional>
#include <vector>

// What the tailoring operations share. For their sources only.

namespace orvan::physics
{

using namespace numeric;
using namespace numeric::geometry;

using Indices = Array<int, IndicesTag>;

/// Makes elements the array at a path.
template <typename Elements>
void Store(TagTree& tree, const rt::bits::ttree::Path& path, const Elements& elements)
{
    MergeAssign(tree, path,
                Array<std::ranges::range_value_t<Elements>>(std::ranges::begin(elements),
                                                            std::ranges::end(elements)));
}

/// The different ones in ascending order.
std::vector<int> SortUnique(std::vector<int> indices);

/// The positions that a component's vertices have in the whole garment.
Array<Vector3, PositionsTag> GatherPositions(const TagTree& garment, const TagTree& component);

/// From the vertices of the component that a path is on to those of the whole garment.
const Indices& FetchPathMapping(const TagTree& garment, const TagTree& path);

/// The garment's vertices on a path, which has them as its component's.
std::vector<int> MapPath(const TagTree& garment, const TagTree& path);

/// The weights of a triangle's corners at a point of its plane. They aren't finite without an area.
constexpr Vector3 WeightsAt(const Vector2& point, const Vector2& a, const Vector2& b, const Vector2& c)
{
    const Vector2 first = a - c;
    const Vector2 second = b - c;
    const Vector2 way = point - c;
    const float area = first.x * second.y - second.x * first.y;
    const float weight1 = (second.y * way.x - second.x * way.y) / area;
    const float weight2 = (first.x * way.y - first.y * way.x) / area;
    return {weight1, weight2, 1 - weight1 - weight2};
}

// Affine maps of the plane and of space.
inline constexpr Matrix23 kIdentityFrame = {{{1, 0}, {0, 1}, {0, 0}}};

constexpr Vector2 TransformPoint(const Matrix23& frame, const Vector2& point)
{
    return frame * Vector3{point.x, point.y, 1};
}

constexpr Matrix34 MakeTranslation(const Vector3& translation)
{
    return {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, translation}};
}

// Triangles as a flat list of corners, three for each. A corner also stands for the side that leads from it
// to the triangle's next one.
constexpr int NextCorner(int corner)
{
    return corner % 3 == 2 ? corner - 2 : corner + 1;
}

/// The corner that isn't on the side.
constexpr int ApexOf(int corner)
{
    return NextCorner(NextCorner(corner));
}

/// The corners of a mesh's triangles.
const Indices& FetchCorners(const TagTree& mesh);
/// Raises LookupError for a corner that isn't among the vertices.
const Indices& FetchCorners(const TagTree& mesh, std::size_t verticesNum);

struct EdgeCorner
{
    Edge edge; ///< as MakeEdgeKey has it
    int corner;

    auto operator<=>(const EdgeCorner&) const = default;
};

/// The sides of triangles sorted by their edges, so that those of one edge stand together, in the order of
/// the triangles.
std::vector<EdgeCorner> MakeEdgeCorners(std::span<const int> corners);

using EdgeRun = std::span<const EdgeCorner>;

/// The sides on an edge.
EdgeRun FindEdge(EdgeRun sides, int first, int second);

/// Raises ValueError for an edge with far more triangles than cloth has at any: what is done with each pair
/// of them would never end.
void CheckEdge(EdgeRun sides);

/// Calls a function with the sides of each edge.
template <typename Function>
void ForEachEdge(EdgeRun sides, Function function)
{
    while (!sides.empty())
    {
        std::size_t size = 1;
        while (size < sides.size() && sides[size].edge == sides[0].edge)
            ++size;
        function(sides.first(size));
        sides = sides.subspan(size);
    }
}

/// The angle of cloth that isn't folded. Folds to its two sides have angles of different signs.
inline constexpr float kFlatAngle = std::numbers::pi_v<float>;

/// The angle at a share of the way between two others. It passes through the flat one, never through 0.
float InterpolateFoldAngle(float start, float end, float share);

/// The angles along the line of a pleat or seam: the first and the last of its "Angles", or one "Angle".
class FoldAngles
{
public:
    explicit FoldAngles(const TagTree& fold);

    float At(std::size_t segment, std::size_t segmentsNum) const;

private:
    float start_;
    std::optional<float> end_;
};

} // namespace orvan::physics
