#pragma once

#include "physics/engine/ray.hpp"

namespace orvan::physics
{

/// Holds a particle of a cloth, until it is destroyed. The cloth must outlive it.
class Grip
{
public:
    virtual ~Grip() = default;

    /// Lets the particle go.
    virtual void Release() = 0;

    /// Moves the particle to where the ray meets the plane that SetupPointer has set. Without one, or without
    /// such a point, it stays.
    virtual void DragByPointer(const Ray& pointer) = 0;

    virtual void Move(const Vector3& position) = 0;

    /// Sets the plane to drag in: through the particle, across the ray. False if the particle isn't held.
    virtual bool SetupPointer(const Ray& pointer) = 0;
};

} // namespace orvan::physics
