#pragma once

#include "physics/solver/body_surface.hpp"
#include "physics/solver/cloth_state.hpp"
#include "physics/solver/point_grid.hpp"

namespace orvan::physics::solver
{

/// What a vertex may run into in the course of a short step. Other vertices are numbered through all cloths.
struct Contacts
{
    struct OnBody
    {
        Lanes point;
        /// Of the point, in the whole step.
        Lanes motion;
        Lanes normal;
        float height;
        /// Whether it is a sharp edge, which must stay out of the spaces between vertices as well.
        bool isEdge;
        // Where it was found.
        const BodySurface* body;
        std::size_t part;
        int triangle;
    };

    /// A point on a triangle of another cloth.
    struct OnCloth
    {
        int corners[3];
        float weights[3];
        /// 1 when the vertex belongs on the triangle's front side, and -1 for the other one.
        float side;
    };

    static constexpr int kMostBodies = 3;
    static constexpr int kMostNeighbours = 15;

    /// How far away to look for bodies. A vertex is noticed long before it gets this deep into one, unless
    /// one of them was put somewhere else.
    float reach = std::numeric_limits<float>::infinity();
    int bodiesNum = 0;
    int clothsNum = 0;
    /// Of the same cloth, but not near the vertex on it.
    int neighboursNum = 0;
    int neighbours[kMostNeighbours];
    OnCloth cloths[2];
    OnBody bodies[kMostBodies];
};

void FindBodies(std::span<Contacts> contacts, std::span<const Lanes> positions,
                std::span<const BodySurface* const> bodies);

/// Finds what lies directly over and under each vertex. The grid is room to work in.
void FindCloths(std::span<Contacts> contacts, std::span<const Lanes> positions,
                std::span<const ClothState* const> cloths, bool withThemselves, PointGrid& grid);

} // namespace orvan::physics::solver
