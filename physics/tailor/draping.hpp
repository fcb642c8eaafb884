#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <cstdint>

// A garment may be draped in stages. Its seams, elastics, pleats, buttons and zippers take effect in the
// stage that their "Precedence" names; until then the cloth around them keeps the shape in which it was
// arranged.

namespace orvan::physics
{

/// Moves each vertex to the middle of those that stand for it in the components. A vertex that no component
/// has stays where it is.
void GatherComponentsPositions(TagTree& garment);

/// Makes a garment ready for its first stage. Returns the number of stages.
std::uint32_t PrepareDrapingStages(TagTree& garment);

/// Puts a garment into one of its stages, which come one after another from 0 on. Names what it changed in
/// `changes`, where none of that may be yet. Returns whether this was the last stage, after which everything
/// is in effect.
bool ApplyDrapingStage(TagTree& garment, std::uint32_t stage, TagTree& changes);

} // namespace orvan::physics
