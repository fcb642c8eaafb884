#include "numeric/geometry/parts.hpp"

#include "runtime/bits/container/ttree/error.hpp"

namespace orvan::numeric::geometry
{

using namespace rt;
using namespace rt::bits;

namespace
{

/// Checks something about an array, and names it if that fails.
template <typename Check>
void CheckArray(const ttree::Path& array, Check check)
{
    try
    {
        check();
    }
    catch (boost::exception& error)
    {
        error << ttree::QueryInfo(array.ToText());
        throw;
    }
}

} // namespace

void NamePart(boost::exception& error, const ttree::Path& list, std::int64_t ordinal)
{
    if (!boost::get_error_info<diag::NameInfo>(error)) // else an inner part has been named
        error << diag::MakeNameInfo(std::string(list.ToText()) + ".*[" + std::to_string(ordinal) + "]");
}

void CheckIndices(std::span<const int> indices, std::size_t size, const ttree::Path& array)
{
    CheckArray(array, [&] { CheckIndices(indices, size); });
}

void CheckLength(std::size_t size, std::size_t count, const ttree::Path& array)
{
    CheckArray(array, [&] { CheckLength(size, count); });
}

} // namespace orvan::numeric::geometry
