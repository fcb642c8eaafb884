#pragma once

#include "numeric/geometry/parts.hpp"
#include "numeric/geometry/projection.hpp"
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/sides.hpp"
#include "numeric/geometry/triangle.hpp"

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

/// The corners of a mesh's triangles.
const Indices& FetchCorners(const TagTree& mesh);
/// Raises LookupError for a corner that isn't among the vertices.
const Indices& FetchCorners(const TagTree& mesh, std::size_t verticesNum);

/// Raises ValueError for an edge with far more triangles than cloth has at any: what is done with each pair
/// of them would never end.
void CheckEdge(SideRun sides);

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
