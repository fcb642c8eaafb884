#pragma once

#include "physics/cloth_library/saved_body.hpp"

// Bodies as scenes get them: a saved one, or a mesh that was never simulated.

namespace orvan::physics::rir
{

/// Makes what is saved of a body out of its mesh or garment document.
SavedBody MakeBody(unsigned bodyType, const TagTree& mesh);

/// What GetShape of such a body would return. The document's payload names its kind, and a scene that another
/// process simulates takes the same one.
TagTree MakeShape(const TagTree& mesh);

/// The name that a shape has for its kind. Raises diag::CastError "shape type coercion failed".
const_string CoerceShapeType(unsigned bodyType);

} // namespace orvan::physics::rir
