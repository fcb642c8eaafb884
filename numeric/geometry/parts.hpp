#pragma once

#include "numeric/geometry/bounds.hpp"
#include "runtime/bits/container/ttree/path.hpp"

#include <boost/exception/exception.hpp>

// Errors in a mesh or a garment say where: in which of its parts, and in which array of that.

namespace orvan::numeric::geometry
{

/// Names a part in an error that names none yet: "Components.*[1]".
void NamePart(boost::exception& error, const rt::bits::ttree::Path& list, std::int64_t ordinal);

/// Calls a function with each part of a list, which stands at the path: with its tag and its tree. An error
/// from it names the part.
template <typename List, typename Function>
void ForEachPart(List& list, const rt::bits::ttree::Path& path, const Function& function)
{
    std::int64_t ordinal = 0;
    for (auto& part : list)
    {
        try
        {
            function(part);
        }
        catch (boost::exception& error)
        {
            NamePart(error, path, ordinal);
            throw;
        }
        ++ordinal;
    }
}

/// Raises LookupError for an index in the array at a path that isn't below the size.
void CheckIndices(std::span<const int> indices, std::size_t size, const rt::bits::ttree::Path& array);
/// Raises LookupError unless the array at a path, which is of the size, has an element for each of `count`.
void CheckLength(std::size_t size, std::size_t count, const rt::bits::ttree::Path& array);

} // namespace orvan::numeric::geometry
