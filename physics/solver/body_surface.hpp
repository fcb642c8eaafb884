#pragma once

#include "numeric/geometry/lists.hpp"
#include "physics/solver/triangle_tree.hpp"

#include <array>
#include <limits>
#include <optional>

namespace orvan::physics::solver
{

using numeric::geometry::Lists;

/// Where a body is next to a point, and how it moves there in the current step.
struct Touch
{
    Lanes point;
    Lanes motion;
    /// Outwards.
    Lanes normal;
    /// The axis that it turns around, as long as the angle, which is small.
    Lanes turn;
    /// Below 0 inside the body.
    float height;
    int triangle;
};

/// How a part of a body turns and moves.
struct Carriage
{
    float distance = std::numeric_limits<float>::infinity();
    /// The images of the three axes, and that of the origin.
    std::array<Lanes, 4> columns = {};
};

/// The surface of a body, made of any triangles, while it moves: a signed distance to a mesh.
///
/// The sign is that of the nearest triangle's plane. Where several triangles have the nearest point in
/// common, it's the plane that is farthest away, which takes the place of pseudonormals (Bærentzen and Aanæs,
/// "Signed distance computation using the angle weighted pseudonormal", 2005).
///
/// Vertices at the same place are one. Parts that aren't connected may reach into each other.
class BodySurface
{
public:
    BodySurface(std::span<const numeric::Vector3> positions, std::span<const numeric::Triangle> triangles);

    /// Goes on from where the last motion ended to these positions.
    void Move(std::span<const numeric::Vector3> positions);

    /// The longest way that a vertex has in the current motion.
    float GetLongestWay() const { return longestWay_; }

    std::size_t GetPartsNum() const { return parts_.size(); }

    /// The nearest place of a part where it begins the current motion, if it is within reach. This is faster
    /// with a triangle of the part that may be near.
    std::optional<Touch> Find(std::size_t part, Lanes point, float reach, int likelyTriangle = -1) const;

    /// The nearest place that faces the one which was found, as under an arm, if there is one close by.
    std::optional<Touch> FindOpposite(std::size_t part, Lanes point, const Touch& touch) const;

    /// The nearest place on a sharp edge. Vertices on both sides of it may touch nothing else while the
    /// threads between them cut through the body. After one was found, this finds another one that is in
    /// another direction.
    std::optional<Touch> FindEdge(Lanes point, float reach, const Touch* found = nullptr) const;

    /// Whether a sharp edge that was found belongs to a large flat face, as that of a table does.
    bool IsRim(int edge) const { return isRim_[edge]; }

    /// How the place next to a point goes along in the current motion.
    Carriage FindCarriage(Lanes point, Lanes origin) const;

private:
    Faces GetStart() const { return {triangles_, starts_}; }

    struct Part
    {
        TriangleTree tree;
        /// Without a border, so that it has an inside of any depth.
        bool isClosed;
    };

    std::optional<Touch> MakeTouch(const Nearest& nearest, Lanes point) const;
    Lanes FindTurn(int triangle) const;
    void FindCorners();
    /// Takes the flat face of each triangle.
    void FindRims(std::span<const int> faceOf);
    void FindParts();
    void ComputeNormals();

    /// For each vertex here, one of those that it stands for.
    std::vector<int> sources_;
    std::vector<numeric::Triangle> triangles_;
    std::vector<Lanes> starts_;
    std::vector<Lanes> ends_;
    float longestWay_ = 0;

    /// The normal at each corner. Triangles that meet smoothly have it in common.
    std::vector<numeric::Triangle> corners_;
    Lists trianglesAtCorners_;
    std::vector<Lanes> normals_;
    /// Of each triangle at the start.
    std::vector<Lanes> faceNormals_;

    /// A bit for each side of a triangle that has no other triangle.
    std::vector<unsigned char> borders_;
    std::vector<Part> parts_;
    /// As triangles whose last corners are the same.
    std::vector<numeric::Triangle> sharpEdges_;
    /// The same one twice at a border.
    std::vector<numeric::Edge> trianglesAtSharpEdges_;
    std::vector<char> isRim_;
    std::optional<TriangleTree> sharpEdgesTree_;
};

} // namespace orvan::physics::solver
