#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// A shirt of a front, a back and two sleeves for the figure of the studio, as it is drawn and as it was put
/// together. Its seams are sewn in two stages: first the body, then the sleeves.
struct Shirt
{
    TagTree sketch;
    TagTree garment;
};

/// The edges of the triangles are about as long as the spacing, in centimetres.
Shirt MakeShirt(float spacing);

/// Bends the patterns of a shirt that was built, and stands them around the figure.
void ArrangeShirt(Shirt& shirt);

} // namespace orvan::physics
