#pragma once

#include "samples/studio/triangulation.hpp"

#include <functional>
#include <span>

namespace orvan::studio
{

using numeric::Triangle;
using numeric::Vector2;
using numeric::Vector3;

/// A piece of cloth as it is cut.
struct Pattern
{
    /// One after the other, they go round the piece counter-clockwise.
    std::vector<Path> edges;
    /// Where a point of the piece is when sewing begins.
    std::function<Vector3(const Vector2&)> place;
    /// Whether the side that is seen here is the inner one.
    bool isTurned = false;
};

/// Two edges with equally many stitches.
struct Seam
{
    int firstPattern, firstEdge;
    int secondPattern, secondEdge;
    /// Whether one edge's end is sewn to the other one's start.
    bool isCrossed;
};

/// An edge that is held against the body, and drawn together by a factor.
struct Waistband
{
    int pattern, edge;
    float tightness;
};

/// A sewn piece.
struct Piece
{
    Sheet sheet;
    /// How many of the sheet's points are on its outline.
    std::size_t outlineSize;
    /// The garment's vertex at each point.
    std::vector<int> vertices;
};

struct Garment
{
    std::vector<Vector3> positions;
    std::vector<Triangle> triangles;
    /// Three for each triangle: from its first corner to the second, to the third, and back.
    std::vector<float> edgeLengths;
    std::vector<Piece> pieces;
    /// The vertices of waistbands.
    std::vector<int> held;
};

Garment Sew(std::span<const Pattern> patterns, std::span<const Seam> seams,
            std::span<const Waistband> waistbands, float spacing);

/// The positions for a finer or coarser garment of the same patterns that lies as this one does.
std::vector<Vector3> Transfer(const Garment& from, std::span<const Vector3> positions, const Garment& to);

/// A blouse with long sleeves, and a wide skirt to wear over it, around the figure. The edges of their
/// triangles are about as long as the spacing.
Garment MakeBlouse(float spacing);
Garment MakeSkirt(float spacing);

} // namespace orvan::studio
