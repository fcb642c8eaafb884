#pragma once

#include "runtime/bits/container/ttree/serialization/formats.hpp"
#include "tests/support/tree.hpp"

#include <functional>

// For tests of the document formats.

namespace orvan
{

/// A node from "=payload{children}".
TagTree Node(std::string_view text);

/// A document with what is hard to write down: blanks, quotes, line ends, NUL, UTF-8 and other binary
/// payloads, long ones and empty ones, on leaves and on nodes with children, and children without tags.
TagTree AwkwardDocument();

/// What a writer writes.
std::string Written(const std::function<void(rt::bits::ttree::ByteSink&)>& write);

/// What is said against a document, with the value that is blamed and the place; empty for no refusal.
std::string RefusalOf(const std::function<void()>& action);

} // namespace orvan
