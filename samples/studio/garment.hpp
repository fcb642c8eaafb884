#pragma once

#include "samples/studio/triangulation.hpp"

#include <array>
#include <functional>
#include <span>
#include <string>

namespace orvan::studio
{

using numeric::Triangle;
using numeric::Vector2;
using numeric::Vector3;

/// A piece of cloth as it is cut.
struct Pattern
{
    /// Of letters and digits.
    std::string name;
    /// One after the other, they go round the piece counter-clockwise.
    std::vector<Path> edges;
    /// Where a point of the piece is when sewing begins.
    std::function<Vector3(const Vector2&)> place;
    /// Whether the side that is seen here is the inner one.
    bool isTurned = false;
};

// These name patterns, and edges of them, by their positions.

/// Two edges that get equally many stitches.
struct Seam
{
    int firstPattern, firstEdge;
    int secondPattern, secondEdge;
};

/// An edge that is held against the body, and drawn together by a factor.
struct Waistband
{
    int pattern, edge;
    float tightness;
};

/// A button on a point of one pattern, and the buttonhole over it in another.
struct Button
{
    int pattern;
    Vector2 point;
    int holePattern;
    Vector2 hole;
};

struct Fabric
{
    /// Physical properties by their names in documents. It is like cotton in all that isn't told.
    std::vector<std::pair<const char*, float>> properties = {};
    /// The colour at a point of a pattern, with parts from 0 to 1.
    std::function<Vector3(const Vector2&)> color = {};
};

/// All that is needed to sew a garment.
struct Design
{
    std::string name = {};
    std::vector<Pattern> patterns;
    std::vector<Seam> seams = {};
    std::vector<Waistband> waistbands = {};
    std::vector<Button> buttons = {};
    Fabric fabric = {};
};

/// A sewn piece.
struct Piece
{
    Sheet sheet;
    /// How many of the sheet's points are on its outline. Those of buttons and buttonholes follow.
    std::size_t outlineSize;
    /// The garment's vertex at each point.
    std::vector<int> vertices;
};

/// A point of a sewn piece's sheet.
struct Place
{
    int piece, point;
};

struct Garment
{
    Design design;
    std::vector<Vector3> positions;
    std::vector<Triangle> triangles;
    /// Three for each triangle: from its first corner to the second, to the third, and back.
    std::vector<float> edgeLengths;
    std::vector<Piece> pieces;
    /// The vertices of waistbands.
    std::vector<int> held;
    /// Each button and its hole.
    std::vector<std::array<Place, 2>> buttons;
};

/// The edges of the garment's triangles are about as long as the spacing. Raises an ArgumentError that says
/// what is wrong with the design, if anything is.
Garment Sew(const Design& design, float spacing);

/// The positions for a finer or coarser garment of the same patterns that lies as this one does.
std::vector<Vector3> Transfer(const Garment& from, std::span<const Vector3> positions, const Garment& to);

} // namespace orvan::studio
