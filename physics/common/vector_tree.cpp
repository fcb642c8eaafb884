/*
 * Turns vectors into trees and back.
 */
#include "physics/common/vector_tree.hpp"

#include "runtime/model/data/document.hpp"

namespace orvan::physics
{

TagTree MakeVectorTree(const Vector3& vector)
{
    TagTree tree;
    const auto append = [&](const char* tag, float value)
    {
        // Both comparisons fail for NaN as they do for zero.
        if (value < 0 || value > 0)
            Assign(tree.Append(tag).tree, value);
    };
    append("x", vector.x);
    append("y", vector.y);
    append("z", vector.z);
    return tree;
}

Vector3 ReadVectorTree(const TagTree& tree)
{
    // A tree with 5 at its root and 2 at "y" reads as (5, 2, 5).
    const float rest = rt::bits::str::CoerceOr<float>(Text(tree), 0);
    return {FetchOr(tree, "x", rest), FetchOr(tree, "y", rest), FetchOr(tree, "z", rest)};
}

} // namespace orvan::physics
