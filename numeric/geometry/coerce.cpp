/*
 * Builds vectors, rotations and transforms from the children of a tree node, with a default for
 * each value that is absent.
 */
#include "numeric/geometry/coerce.hpp"

#include "runtime/model/data/document.hpp"

namespace orvan::numeric::geometry
{

namespace
{

Quaternion CoerceRotation(const TagTree& node)
{
    // The product is pi / 180, so 90 degrees become about 1.5708.
    constexpr float kRadiansPerDegree = 2 * 0.008726646f;
    const auto fetch = [&](const char* tag) { return FetchOr(node, tag, 0.f); };

    // One angle is enough to choose this form: the others count as 0, and "a" to "d" are not read.
    if (Find(node, "first") || Find(node, "second") || Find(node, "third"))
        return EulerRotation(Vector3{fetch("first"), fetch("second"), fetch("third")} * kRadiansPerDegree);
    return {fetch("a"), fetch("b"), fetch("c"), fetch("d")};
}

} // namespace

Vector3 CoerceVector3(const TagTree& node)
{
    // With the text "2" and only a child "y" of 5, the result is (2, 5, 2).
    const float fallback = rt::bits::str::CoerceOr(Text(node), 0.f);
    return {FetchOr(node, "x", fallback), FetchOr(node, "y", fallback), FetchOr(node, "z", fallback)};
}

Srt CoerceSrt(const TagTree& node)
{
    Srt transform;
    if (const TagTree* const scaling = Find(node, "Scaling"))
        transform.scaling = CoerceVector3(*scaling);
    if (const TagTree* const rotation = Find(node, "Rotation"))
        transform.rotation = CoerceRotation(*rotation);
    if (const TagTree* const translation = Find(node, "Translation"))
        transform.translation = CoerceVector3(*translation);
    return transform;
}

} // namespace orvan::numeric::geometry
