#pragma once

#include "numeric/geometry/vector.hpp"

#include <chrono>
#include <memory>
#include <optional>
#include <span>
#include <vector>

// Cloth on moving bodies, computed step by step.
//
// Lengths are in centimetres, times in seconds. Vertices and triangles are numbered as they were handed in.
// Numbers that aren't finite and arrays of a wrong length raise diag::ArgumentError, and nothing has changed:
// a single one of them would spread over the whole cloth. Triangles, pairs and the like that name a vertex
// which isn't there are left out.

namespace orvan::physics::solver
{

using numeric::Edge;
using numeric::Triangle;
using numeric::Vector3;

struct RayHit
{
    /// The corner of the triangle hit that is next to the ray.
    int vertex;
    int triangle;
    /// In lengths of the ray's direction.
    float distance;
};

/// What bodies and cloths have in common. Both belong to their solver, and last as long.
class Shape
{
public:
    Shape() = default;
    Shape(const Shape&) = delete;
    Shape& operator=(const Shape&) = delete;
    virtual ~Shape() = default;

    virtual std::size_t GetVerticesNum() const = 0;

    /// These fill arrays with an element for each vertex.
    virtual void GetPositions(std::span<Vector3> positions) const = 0;
    virtual void GetVelocities(std::span<Vector3> velocities) const = 0;

    /// The nearest triangle on the ray. The direction may have any length but 0.
    virtual std::optional<RayHit> CastRay(const Vector3& origin, const Vector3& direction) const = 0;

    /// Takes away all speed. A body stays where it is.
    virtual void Stop() = 0;

    /// Whether it meets other shapes. At first it does.
    virtual void EnableCollisions(bool areOn) = 0;
};

/// Nothing can be taken out of a solver, but put farther away than this, in any direction. Cloth has no
/// precision left there, and no body takes it along.
inline constexpr float kFarthest = 5e5f;

inline bool HasLeft(const Vector3& position)
{
    return !(Length(position) <= kFarthest);
}

/// Tells a body's jumps from its motions. A jump is fast and sudden, as when an animation starts over. What
/// gathers its speed, as a sprinter's foot does, only moves.
class JumpDetector
{
public:
    /// To be called for each motion of the body in turn. It is at rest before the first, and after a jump.
    bool Detect(std::span<const Vector3> start, std::span<const Vector3> end, float seconds);

private:
    /// Of each vertex in the last motion, or none at rest.
    std::vector<Vector3> velocities_;
};

/// Something solid that moves as it is told and that cloth can't enter.
///
/// Any closed mesh will do, such as one made for drawing: its triangles may have any size, its vertices may
/// be doubled along edges and seams, and it may have several parts. Normals point outwards.
class Collider : public Shape
{
public:
    /// Moves every vertex in a straight line, to arrive after this time of steps. 0 puts it there at once,
    /// without a push for the cloth that is on it. Then, and in a jump, it takes along what it wears.
    virtual void Move(std::span<const Vector3> positions, float seconds) = 0;

    /// Puts it there at once, and doesn't take along what it wears.
    virtual void Put(std::span<const Vector3> positions) = 0;
};

/// What a cloth is made of at a vertex. The defaults are cotton.
struct Material
{
    /// The inverse of the mass, 1 for usual cloth. A vertex with 0 stays where it is put.
    float inverseMass = 1;
    /// From 0 to 1.
    float stretchStiffness = 1;
    /// From 0 to 1, silk to felt.
    float bendingStiffness = 0.5f;
    float thickness = 0.1f;
    /// Against bodies and other cloth: what slows a sliding cloth, and what a resting one withstands.
    float dynamicFriction = 0.5f;
    float staticFriction = 0.6f;
    /// How much the air takes hold, 1 for usual cloth.
    float airFriction = 1;
    /// How much vertices calm each other, from 0 to 1.
    float damping = 0.2f;
};

/// Where a vertex belongs on a body or on another cloth.
struct Snap
{
    int vertex;
    /// The other's triangle, the weights of its corners, and the height over it along its normal.
    int triangle;
    Vector3 weights;
    float height;
    /// How strongly the vertex is drawn there, from 0 to 1, and how far away it may be.
    float strength;
    float distance;
};

/// An edge that is folded.
struct Pleat
{
    /// The edge, and the opposite corners of the two triangles there.
    int start, end, firstApex, secondApex;
    /// Between the front sides of the triangles. Pi is flat, and below 0 it is measured between the back
    /// sides.
    float angle;
};

struct GripSettings
{
    /// Vertices that are up to this many edges away are held, too.
    int rings = 3;
    /// How strongly the outermost and the caught vertex follow, from 0 to 1.
    float minimumStrength = 0.1f;
    float maximumStrength = 0.7f;
};

/// What a cloth carries somewhere, where it touches cloth.
struct Load
{
    /// Counts vertices and sides of triangles, as they were handed in.
    int place;
    Vector3 force;
};

class Cloth : public Shape
{
public:
    /// A material for each vertex.
    virtual void SetMaterials(std::span<const Material> materials) = 0;

    /// Three for each triangle: from its first corner to the second, to the third, and back.
    virtual void SetEdgeLengths(std::span<const float> lengths) = 0;

    // These take the place of what was set before.
    virtual void SetPleats(std::span<const Pleat> pleats) = 0;
    virtual void SetSnaps(const Collider& body, std::span<const Snap> snaps) = 0;
    /// Holds more vertices, on another cloth, which is drawn as much. They are free again with the others.
    virtual void AddSnaps(const Cloth& other, std::span<const Snap> snaps) = 0;
    /// Holds the two vertices of each pair together, as a closed button does.
    virtual void SetFasteners(std::span<const Edge> pairs) = 0;

    /// Whether the cloth meets itself, if the parameters let cloth do so.
    virtual void EnableSelfCollisions(bool areOn) = 0;

    /// Puts the cloth there, at rest. A body that was put elsewhere before doesn't take it along any more.
    virtual void SetPositions(std::span<const Vector3> positions) = 0;
    virtual void MoveVertex(int vertex, const Vector3& displacement) = 0;
    virtual void PushVertex(int vertex, const Vector3& velocity) = 0;

    /// Takes hold of a vertex where it is, and lets go of the one held before.
    virtual void Grip(int vertex, const GripSettings& settings) = 0;
    /// Draws the vertex held to a position, and does nothing without one.
    virtual void MoveGrip(const Vector3& position) = 0;
    virtual void ReleaseGrip() = 0;

    /// From now on, this cloth lies over the other one. At first each lies over those that were added before
    /// it.
    virtual void PutOver(const Cloth& inner) = 0;

    /// These last from step to step. A cloth with the same mesh, positions, velocities and loads goes on in
    /// the same way, to the bit, until it has come to rest.
    virtual std::vector<Load> GetLoads() const = 0;
    virtual void SetLoads(std::span<const Load> loads) = 0;

    // Results of the last step, with an element for each vertex.
    /// The mean length of the edges there against what it is at rest: above 1 where cloth is stretched.
    virtual void GetTensions(std::span<float> tensions) const = 0;
    /// What presses the vertex away from bodies, in g/(cm s^2).
    virtual void GetPressures(std::span<float> pressures) const = 0;
};

struct Floor
{
    Vector3 point;
    /// Of any length. Without one, there is no floor.
    Vector3 normal = {0, 1, 0};

    friend bool operator==(const Floor&, const Floor&) = default;
};

struct Parameters
{
    Vector3 gravity = {0, -981, 0};
    Vector3 wind = {};
    /// How fast cloth takes on the air's velocity, as a share in a second. It is much faster across its
    /// surface.
    float drag = 0.2f;
    /// Cloth goes on in shorter steps when there are more than 20. It doesn't get stiffer.
    int iterations = 20;
    /// By how much cloth may be faster than the fastest vertex of all bodies, in cm/s, so that it keeps up
    /// with its wearer. While none moves, this counts against the world. A jump has no speed.
    float velocityLimit = 600;
    bool selfCollision = true;
    bool snapping = true;
    std::optional<Floor> floor;

    friend bool operator==(const Parameters&, const Parameters&) = default;
};

/// Whether a step may be that long, in seconds. Speeds can't be told from the ways of much shorter ones.
constexpr bool IsTimeStep(float seconds)
{
    return seconds >= 1e-4f && seconds <= 1;
}

/// What the last step spent its time on.
struct Timings
{
    using Duration = std::chrono::steady_clock::duration;

    Duration cloth = {};
    Duration findingContacts = {};
    Duration contacts = {};
    Duration other = {};
};

/// One thread at a time uses a solver and its shapes. It works on all threads, with the same results on any
/// number of them.
class Solver
{
public:
    Solver() = default;
    Solver(const Solver&) = delete;
    Solver& operator=(const Solver&) = delete;
    virtual ~Solver() = default;

    virtual Collider& AddCollider(std::span<const Vector3> positions,
                                  std::span<const Triangle> triangles) = 0;

    /// Edges are as long as they are in these positions until their lengths are set.
    virtual Cloth& AddCloth(std::span<const Vector3> positions, std::span<const Triangle> triangles) = 0;

    virtual void SetParameters(const Parameters& parameters) = 0;
    virtual const Parameters& GetParameters() const = 0;

    /// How fast cloth may be against the world, with the speeds that bodies had in the last step.
    virtual float GetVelocityLimit() const = 0;

    /// Goes on by a time for which IsTimeStep holds. Once all cloth has only stirred for some seconds, it
    /// rests until a body moves or anything else is changed, and steps cost next to nothing.
    virtual void Step(float seconds) = 0;

    virtual const Timings& GetTimings() const = 0;
};

std::unique_ptr<Solver> CreateSolver();

} // namespace orvan::physics::solver
