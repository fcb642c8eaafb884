#pragma once

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/container/ttree/navigation.hpp"

namespace orvan::rt::exec
{

/// Applies a setting, if it is there. What goes wrong with it names it.
template <typename Action>
void ApplySetting(const TagTree& settings, const const_string& tag, Action apply)
{
    if (const TagTree* const setting = Find(settings, tag))
        diag::Annotate([&] { apply(*setting); }, bits::ttree::QueryInfo(tag));
}

} // namespace orvan::rt::exec
