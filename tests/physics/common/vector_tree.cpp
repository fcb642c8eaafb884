/*
 * Checks that a vector becomes a tree of its components by name, without those that are zero or
 * NaN.
 */
#include "physics/common/vector_tree.hpp"

#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

#include <limits>

namespace orvan::physics
{

TEST(MakeVectorTree, LeavesOutWhatIsZeroOrNoNumber)
{
    EXPECT_EQ(MakeVectorTree({0, 2.5, std::numeric_limits<float>::quiet_NaN()}), Tree("y=2.5"));
    EXPECT_EQ(MakeVectorTree({-1, 0, 3}), Tree("x=-1.0, z=3.0"));
}

} // namespace orvan::physics
