/*
 * Converts between the frames of flat patterns and those of the components made from them. One
 * part undoes a pattern's affine frame on the points of patterns, their parts and buttons. The
 * other gives components a reference frame in space and a default arrangement, from which
 * GetArrangementFrame builds the combined frame.
 */
#include "physics/tailor/frames.hpp"

#include "physics/tailor/common.hpp"

namespace orvan::physics
{

namespace
{

void TransformPoints(const Matrix23& frame, std::span<Vector2> points)
{
    for (Vector2& point : points)
        point = TransformPoint(frame, point);
}

void TransformPointsOf(TagTree& target, const Matrix23& frame)
{
    if (auto* const points = TryFetch<Array<Vector2>>(target, "Points"))
        TransformPoints(frame, *points);
}

} // namespace

Matrix23 InverseReferenceFrame(const TagTree& pattern)
{
    const auto* const frame = TryFetch<const Matrix23&>(pattern, "ReferenceFrame");
    if (!frame)
        return kIdentityFrame;
    // The inverse undoes the offset as well. With columns (2, 0), (0, 2) and offset (4, 6) the
    // factor is 1/4, the columns become (0.5, 0) and (0, 0.5) and the offset (-2, -3), so that (4,
    // 6) goes to (0, 0).
    const auto& [x, y, offset] = frame->columns;
    const float factor = 1 / (x.x * y.y - y.x * x.y);
    const Matrix23 inverse = {
        {Vector2{y.y, -x.y} * factor, Vector2{-y.x, x.x} * factor,
         Vector2{y.x * offset.y - y.y * offset.x, x.y * offset.x - x.x * offset.y} * factor}};
    // Infinity or NaN in any entry carries through to the sum, so one test covers a frame that
    // can't be inverted.
    const Vector2 sum = inverse.columns[0] + inverse.columns[1] + inverse.columns[2];
    return std::isfinite(sum.x + sum.y) ? inverse : kIdentityFrame;
}

void ApplyInverseReferenceFrame(const TagTree& pattern, TagTree& target)
{
    TransformPointsOf(target, InverseReferenceFrame(pattern));
}

void ApplyInverseReferenceFrameToChildren(const TagTree& pattern, TagTree& targets)
{
    const Matrix23 frame = InverseReferenceFrame(pattern);
    for (auto& [_, target] : targets)
        TransformPointsOf(target, frame);
}

// The frames stay in the patterns, so a second call would move the points again.
void LocalizeSketch(TagTree& sketch)
{
    std::vector<Matrix23> frames;
    for (auto& [_, pattern] : Resolve(sketch, "Patterns"))
    {
        // Kept in the order of the patterns, by whose number the points of buttons look them up
        // below.
        frames.push_back(InverseReferenceFrame(pattern));
        TransformPoints(frames.back(), Fetch<Array<Vector2, PositionsTag>>(pattern, "Points"));
    }

    TagTree* const buttons = Find(sketch, "Buttons");
    if (!buttons)
        return;
    for (auto& [_, button] : *buttons)
    {
        for (auto& [_, point] : Resolve(button, "Points"))
        {
            auto& vertex = Fetch<Vector2&>(point, "Vertex");
            // A negative number becomes a huge one here and fails the check.
            const auto pattern = static_cast<std::size_t>(Fetch<int>(point, "Pattern"));
            rt::bits::CheckIndex(pattern, frames.size());
            vertex = TransformPoint(frames[pattern], vertex);
        }
    }
}

// A turned pattern gives the component its angle, without scale or offset, and leaves the place it
// had. An unturned one gives its offset as the place, but just if the component hasn't been moved
// in x or y. Otherwise a present frame stays, and a missing one becomes the identity.
void DeriveReferenceFrame(const TagTree& pattern, TagTree& component)
{
    constexpr float kLeastAngle = 1e-6f;
    constexpr float kLeastTranslation = 1e-4f;
    const auto& [x, y, offset] = Fetch<const Matrix23&>(pattern, "ReferenceFrame").columns;
    const float angle = std::atan2(x.y, x.x);
    const Vector3& translation = Fetch(component, kTranslation);
    const Matrix34* const present = TryFetch(component, kReferenceFrame);
    if (std::abs(angle) > kLeastAngle)
    {
        const float cosine = std::cos(angle);
        const float sine = std::sin(angle);
        // Copied, as the frame that it comes from is overwritten next.
        const Vector3 place = present ? present->columns[3] : Vector3{};
        MergeAssign(component, kReferenceFrame, {{{cosine, sine, 0}, {-sine, cosine, 0}, {0, 0, 1}, place}});
    }
    else if (std::abs(translation.x) < kLeastTranslation && std::abs(translation.y) < kLeastTranslation)
        MergeAssign(component, kReferenceFrame, MakeTranslation({offset.x, offset.y, 0}));
    else if (!Find(component, kReferenceFrame))
        MergeAssign(component, kReferenceFrame, MakeTranslation({}));
}

void SetDefaultArrangements(TagTree& garment)
{
    constexpr float kTolerance = 1e-6f;
    constexpr Vector3 kPlace = {0, 0, 15};
    for (auto& [_, component] : Resolve(garment, kComponents))
    {
        const Vector3& translation = Fetch(component, kTranslation);
        const auto& [x, y, z] = RotationMatrix(Fetch(component, kRotation)).columns;
        const auto isZero = [](float value) { return std::abs(value) < kTolerance; };
        // With these three entries at 0, a rotation matrix is diagonal: no turn, or half a turn
        // about an axis. Such a component, if it also hasn't been moved, has its arrangement
        // replaced.
        if (isZero(Length(translation)) && isZero(y.x) && isZero(z.x) && isZero(z.y))
            MergeAssign(component, kArrangement, MakeTranslation(kPlace));
    }
}

Matrix34 GetArrangementFrame(const TagTree& component)
{
    const Matrix34& frame = Fetch(component, kReferenceFrame);
    // Just the place of the reference frame goes in; its turn is left out.
    return Compose(Fetch(component, kArrangement), MakeTranslation(frame.columns[3]));
}

} // namespace orvan::physics
