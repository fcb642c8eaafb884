#pragma once

#include "physics/solver/body_surface.hpp"
#include "physics/solver/cloth_state.hpp"

namespace orvan::physics::solver
{

/// A vertex in a sub-step.
struct Particle
{
    Lanes position;
    /// Where it was before.
    Lanes previous;
};

/// What a vertex may run into in the course of a step. Bodies don't give way.
///
/// A vertex that is too deep by d is projected out, and friction holds back its slip s along the surface: all
/// of it if |s| < mu_s d, else mu_d d of it. Its place before is moved along, so that this doesn't make it
/// faster. All of this is from Macklin et al., "Unified particle physics for real-time applications", 2014.
class BodyContacts
{
public:
    /// Looks as far as the vertex may get on its way.
    void Find(Lanes position, float way, std::span<const BodySurface* const> bodies);

    /// Looks everywhere the next time, as the vertex or a body may be somewhere else.
    void LookEverywhere() { reach_ = std::numeric_limits<float>::infinity(); }

    void Clear() { bodiesNum_ = 0; }

    bool IsEmpty() const { return bodiesNum_ == 0; }

    /// How the nearest body turns there in the step, if any is near.
    Lanes GetTurn() const { return IsEmpty() ? Lanes{} : bodies_[0].turn; }

    /// Pushes the vertex out of all bodies where they are when this part of the step has passed; the sub-step
    /// is another part of it. Returns how far, all in all.
    float Push(Particle& particle, float progress, float substep, float edgeDistance,
               const Material& material) const;

private:
    struct Contact
    {
        Lanes point;
        /// Of the point, in the whole step.
        Lanes motion;
        Lanes normal;
        Lanes turn;
        float height;
        /// Whether it is a sharp edge, which must stay out of the spaces between vertices as well.
        bool isEdge;
        // Where it was found.
        const BodySurface* body;
        std::size_t part;
        int triangle;
    };

    static constexpr int kMostBodies = 4;

    /// The nearest triangle of a part that was found, or -1.
    int GetTriangle(const BodySurface* body, std::size_t part) const;
    void FindOnPart(Lanes position, float reach, const BodySurface* body, std::size_t part,
                    int likelyTriangle);
    void FindOnEdges(Lanes position, const BodySurface* body);
    void Add(const Touch& touch, const BodySurface* body, std::size_t part);

    /// How far away to look for bodies. A vertex is noticed long before it gets this deep into one, unless
    /// one of them was put somewhere else.
    float reach_ = std::numeric_limits<float>::infinity();
    int bodiesNum_ = 0;
    /// The deepest one comes first.
    Contact bodies_[kMostBodies];
};

void PushOffFloor(Particle& particle, const Floor& floor, const Material& material);

} // namespace orvan::physics::solver
