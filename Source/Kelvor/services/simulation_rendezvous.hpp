#pragma once

#include "Source/Kelvor/system/tarsk.hpp"

#include <functional>

namespace orvan::kelvor
{

/// Delivers messages until the condition holds. The options say for how long, and whether giving up is an
/// error; without them nothing is waited for. Also returns when a handler has released the service.
void Rendezvous(const UKelvorTarskBase& service, const TagTree* options, const std::function<bool()>& isMet);

} // namespace orvan::kelvor
