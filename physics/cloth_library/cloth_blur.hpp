#pragma once

#include "physics/cloth_library/numbering.hpp"
#include "physics/cloth_library/restored_body.hpp"
#include "physics/common/blur.hpp"

namespace orvan::physics::rir
{

/// Blurs a value over all cloth. There is an element for each vertex of all bodies.
class ClothBlur
{
public:
    ClothBlur();

    /// To be called when there is other cloth, or edges have other lengths.
    void Reset() { blur_.reset(); }

    void Run(std::span<float> values, float distance, unsigned iterations,
             std::span<const RestoredBody> bodies, const Numbering& numbering);

private:
    TagTree configuration_;
    ObjectTree objects_;
    TagTree mesh_;
    std::unique_ptr<BlurAlgorithm> blur_;
};

} // namespace orvan::physics::rir
