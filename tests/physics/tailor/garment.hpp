#pragma once

#include "numeric/geometry/schema.hpp"
#include "tests/numeric/near.hpp"
#include "tests/support/failure.hpp"
#include "tests/support/tree.hpp"

#include <map>
#include <vector>

namespace orvan::physics
{

using namespace numeric;
using namespace numeric::geometry;
using rt::bits::ttree::NavigationError;
using ::testing::ElementsAre;
using testing::FailureOf;

/// A flat pattern of unit squares from the origin on, each cut from its lower left corner to the upper right
/// one. Its vertices are numbered row by row, from the lower left one on:
///
///     3---4---5
///     | / | / |
///     0---1---2
TagTree MakePattern(int columns, int rows);

/// Adds a component to a garment: its triangles, and those of its vertices that aren't welded to one of the
/// garment's. The garment lies in the pattern's plane, too.
TagTree& AddComponent(TagTree& garment, TagTree pattern, const std::map<int, int>& welds = {});

/// Gives a component what places it: nothing moves or bends it.
void LieFlat(TagTree& component);

/// A node whose "Indices" are a polyline.
TagTree MakePolyline(std::initializer_list<int> indices);

} // namespace orvan::physics
