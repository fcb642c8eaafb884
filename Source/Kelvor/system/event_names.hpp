#pragma once

#include "engine/core/text.hpp"

namespace orvan::kelvor::events
{

// The events of the module's components that scripts implement.
inline const FName HandleOnRegister = "HandleOnRegister";
inline const FName HandleOnTick = "HandleOnTick";
inline const FName HandleOnUnregister = "HandleOnUnregister";
inline const FName HandleOnUpdateTransform = "HandleOnUpdateTransform";
inline const FName HandlePostEditChangeProperty = "HandlePostEditChangeProperty";
inline const FName HandlePostEditComponentMove = "HandlePostEditComponentMove";

} // namespace orvan::kelvor::events
