#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <string_view>

namespace orvan
{

/// Makes a tree of a short text: the children, separated by commas, each a tag with an optional payload
/// behind "=" and optional children in braces. Blanks don't count; quotes hold any other characters. ToText
/// is the inverse.
///
///     Tree("a=1{b, c=2}, 'x y'='1, 2'")
TagTree Tree(std::string_view text);

} // namespace orvan
