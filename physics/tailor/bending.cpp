/*
 * Computes the 3D positions of a component's vertices from the 2D points of its pattern,
 * overwriting the positions it had. BendPattern runs three passes over one array: Cylinder gives
 * each point its place, FoldPleat turns the result in place, pleat by pleat, and the frame comes
 * last. The 2D points stay unchanged, so a pleat's sides are still judged on the flat pattern
 * after rolling. The passes can't be swapped, since fold axes are read from rolled positions and
 * the shift in depth from folded ones.
 */
#include "physics/tailor/bending.hpp"

#include "physics/tailor/frames.hpp"
#include "physics/tailor/planar_tree.hpp"

namespace orvan::physics
{

namespace
{

/// The rotation of a component's reference frame, without its scaling.
Quaternion GetReferenceRotation(const TagTree& component)
{
    const auto& [x, y, z, _] = Fetch(component, kReferenceFrame).columns;
    const Quaternion rotation = RotationQuaternion(x / Length(x), y / Length(y), z / Length(z));
    // A column of length zero gives quotients that are not numbers, which spread into this sum.
    // The component then counts as unrotated.
    const bool isDefined = std::isfinite(rotation.w + rotation.x + rotation.y + rotation.z);
    return isDefined ? rotation : Quaternion{1, 0, 0, 0};
}

/// Turns by twice the angle about an axis of unit length.
Quaternion MakeTurn(const Vector3& axis, float halfAngle)
{
    const auto& [x, y, z] = axis * std::sin(halfAngle);
    return {std::cos(halfAngle), x, y, z};
}

/// A cylinder that a flat pattern is rolled around.
class Cylinder
{
public:
    /// Nothing for a pattern that stays flat.
    static std::optional<Cylinder> Find(const TagTree& component)
    {
        constexpr float kLeastFactor = 0.0001f;
        constexpr float kFlatRadius = 100;
        constexpr double kScale = 0.21667906533553166; // 1 / log(101)
        const float factor = Fetch(component, kBendingFactor);
        const Vector3& axis = Fetch(component, kBendingAxis);
        if (!(std::abs(factor) > kLeastFactor))
            return std::nullopt;

        Cylinder cylinder;
        const auto& [minimum, maximum] = Fetch(component, kBounds);
        cylinder.centre_ = {(minimum.x + maximum.x) / 2, (minimum.y + maximum.y) / 2};
        cylinder.axis_ = Rotate(GetReferenceRotation(component), axis);
        cylinder.axis_ = cylinder.axis_ / Length(cylinder.axis_);
        // Across reads centre_ and axis_, so both must be set by now. Two corners suffice, as the
        // others mirror them through the centre. An axis of length zero yields no number here,
        // which the negated test below rejects as well.
        const float halfWidth = std::max(std::abs(cylinder.Across({minimum.x, maximum.y})),
                                         std::abs(cylinder.Across({maximum.x, maximum.y})));
        // The axis may have no direction in the plane.
        if (!(halfWidth > 0))
            return std::nullopt;
        // Small factors have a strong effect: 0.1 gives log(11) / log(101), about 0.52, and 1 or
        // more gives 1. With a half width of 10 the radius is then about 49.7 or 3.18.
        const auto share = static_cast<float>(
            std::min(std::log(1 + 100 * std::abs(static_cast<double>(factor))) * kScale, 1.0));
        // A full bend leaves a little gap where the pattern comes round.
        cylinder.radius_ = halfWidth * share * (1 / 3.14f) + (1 - share) * kFlatRadius;
        cylinder.isMirrored_ = factor < 0;
        return cylinder;
    }

    // Keeps the distance from the axis as the length of an arc: the spoke turns by Across(point) /
    // radius_, and the way along the axis is added unchanged. With the axis in the plane, points
    // on the line through centre_ stay where they are, at z = 0.
    Vector3 Roll(const Vector2& point) const
    {
        const float height = isMirrored_ ? radius_ : -radius_;
        const Vector2 way = point - centre_;
        const float halfAngle = Across(point) * (1 / radius_) * 0.5f;
        Vector3 spoke = Rotate(MakeTurn(axis_, halfAngle), Vector3{0, 0, -height});
        if (isMirrored_)
        {
            // The same turn swings a downward spoke to the other side than an upward one, so its
            // part across the axis is reflected. Find has ruled out an axis for which the divisor
            // is zero.
            const Vector2 across = {axis_.y, -axis_.x};
            const float share = 2 * Dot(across, {spoke.x, spoke.y}) / Dot(across, across);
            spoke = spoke - Vector3{across.x, across.y, 0} * share;
        }
        return spoke + axis_ * Dot(way, {axis_.x, axis_.y}) + Vector3{centre_.x, centre_.y, height};
    }

private:
    /// How far a point is to the side of the axis.
    float Across(const Vector2& point) const
    {
        return (point.x - centre_.x) * axis_.y - (point.y - centre_.y) * axis_.x;
    }

    Vector2 centre_;
    Vector3 axis_;
    float radius_;
    bool isMirrored_;
};

/// How far the two sides of a pleat turn, as shares of half the fold.
struct PleatMode
{
    float left;
    float right;
};

// The two shares add up to 0.5 in each mode, so the whole fold is made whichever side moves. Any
// other text gives nothing, and BendPattern skips the pleat.
std::optional<PleatMode> FindPleatMode(const TagTree& pleat)
{
    const std::string_view bending = Text(FindOr(pleat, "Bending"));
    if (bending == "Uniform")
        return PleatMode{0.25f, 0.25f};
    if (bending == "Positive")
        return PleatMode{0.5f, 0};
    if (bending == "Negative")
        return PleatMode{0, 0.5f};
    return std::nullopt;
}

/// The line of a pleat on its flat pattern.
class PleatLine
{
public:
    PleatLine(std::span<const int> line, std::span<const Vector2> points)
        : line_(line), points_(points), tree_(BoundsOfSegments())
    {
    }

    std::optional<int> FindNearestSegment(const Vector2& point) const
    {
        return tree_.FindLeast(
            [&](const Cuboid2& box) { return SquaredDistance(box, point); },
            [&](int segment)
            {
                const Vector2 way = NearestOnSegment(PointAt(segment), PointAt(segment + 1), point) - point;
                return Dot(way, way);
            });
    }

private:
    const Vector2& PointAt(int place) const { return points_[line_[place]]; }

    std::vector<Cuboid2> BoundsOfSegments() const
    {
        std::vector<Cuboid2> boxes;
        for (int segment = 0; segment + 1 < static_cast<int>(line_.size()); ++segment)
            boxes.push_back(sda::BoundsOf<2>(std::array{PointAt(segment), PointAt(segment + 1)}));
        return boxes;
    }

    // The tree is built from both spans while the members are initialised, so they must stay
    // declared before it.
    const std::span<const int> line_;
    const std::span<const Vector2> points_;
    const PlanarTree tree_;
};

// Turns each vertex about the segment nearest to it on the flat pattern, with the axis taken from
// the current positions. A vertex that is an end of its nearest segment lies on that axis and
// stays put, so the axis holds while the array changes. A later pleat starts from the result of
// the earlier ones.
void FoldPleat(std::span<Vector3> positions, std::span<const Vector2> points, const TagTree& pleat,
               const PleatMode& mode)
{
    const std::span<const int> line = Fetch<Indices>(pleat, "Indices");
    CheckIndices(line, positions.size(), "Indices");
    const PleatLine pleatLine(line, points);
    const FoldAngles angles(pleat);
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        const std::optional<int> segment = pleatLine.FindNearestSegment(points[vertex]);
        if (!segment)
            continue;
        const int start = line[*segment];
        const int end = line[*segment + 1];
        const Vector2 along = points[end] - points[start];
        const Vector2 way = points[vertex] - points[start];
        const bool isLeft = way.y * along.x - way.x * along.y > 0;
        const Vector3 axis = positions[end] - positions[start];
        const float length = Length(axis);
        if (!(length > 0))
            continue;
        const float angle = angles.At(*segment, line.size() - 1);
        // An angle of kFlatAngle, of either sign, gives no turn. Half of it with shares of 0.25
        // gives 0.125 kFlatAngle to each side; MakeTurn doubles that, so the sides together fold
        // by 0.5 kFlatAngle.
        const float halfTurn =
            (std::copysign(kFlatAngle, angle) - angle) * (isLeft ? mode.left : -mode.right);
        positions[vertex] = positions[start] +
                            Rotate(MakeTurn(axis / length, halfTurn), positions[vertex] - positions[start]);
    }
}

} // namespace

void BendPattern(TagTree& component)
{
    const auto& points = Fetch(component, kPlanarPositions);
    auto& positions = Fetch(component, kPositions);
    CheckLength(points.size(), positions.size(), kPlanarPositions);
    const std::optional<Cylinder> cylinder = Cylinder::Find(component);
    std::transform(points.begin(), points.begin() + positions.size(), positions.begin(),
                   [&](const Vector2& point) {
                       return cylinder ? cylinder->Roll(point) : Vector3{point.x, point.y, 0};
                   });

    bool isFolded = false;
    const auto fold = [&](const auto& pleat)
    {
        if (const std::optional<PleatMode> mode = FindPleatMode(pleat.tree))
        {
            FoldPleat(positions, points, pleat.tree, *mode);
            isFolded = true;
        }
    };
    ForEachPart(FindOr(component, kPleats), kPleats, fold);

    Matrix34 frame = GetPlacementFrame(component);
    if (isFolded)
    {
        // Folds lead to one side of the pattern's plane.
        const auto [minimum, maximum] = sda::BoundsOf<3>(positions);
        // The depths are measured before the frame is applied: a range from 0 to 4 takes 2 off its
        // translation.
        frame.columns[3].z -= (minimum.z + maximum.z) / 2;
    }
    for (Vector3& position : positions)
        position = TransformPoint(frame, position);
}

Matrix34 GetPlacementFrame(const TagTree& component)
{
    const Matrix34 arrangement = GetArrangementFrame(component);
    const Vector3 pivot = arrangement.columns[3] + Fetch(component, kCentroid);
    const Matrix33 rotation =
        RotationMatrix(Fetch(component, kRotation)) * RotationMatrix(GetReferenceRotation(component));
    const auto& [x, y, z] = rotation.columns;
    // Keeps the pivot in place under the rotation. For a quarter turn about z, a pivot of (1, 0,
    // 0) and no translation of its own, this is (1, -1, 0), which brings the turned pivot (0, 1,
    // 0) back to (1, 0, 0).
    const Vector3 translation = pivot + Fetch(component, kTranslation) - rotation * pivot;
    return Compose(Matrix34{{x, y, z, translation}}, arrangement);
}

} // namespace orvan::physics
