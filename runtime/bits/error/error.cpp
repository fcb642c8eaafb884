/*
 * Turns exceptions and type descriptions into readable text, with Boost doing the formatting. The
 * exception being handled is rethrown to find its class and passed to the matching overload.
 */
#include "runtime/bits/error/error.hpp"

#include <boost/core/demangle.hpp>
#include <boost/exception/diagnostic_information.hpp>

#include <cassert>
#include <exception>

namespace orvan::rt::diag
{

std::string TypeName(const std::type_info& type)
{
    return boost::core::demangle(type.name());
}

std::string DescribeCurrentException()
{
    assert(std::current_exception());
    try
    {
        // Without a current exception this would end the program, hence the assertion. Boost's
        // class is tried first, since an error may belong to both.
        throw;
    }
    catch (const boost::exception& error)
    {
        return DescribeException(error);
    }
    catch (const std::exception& error)
    {
        return DescribeException(error);
    }
    catch (...)
    {
        // Boost would name the type of a thrown number here, which says nothing to a reader.
        return "No diagnostic information available.";
    }
}

std::string DescribeException(const boost::exception& error)
{
    return boost::diagnostic_information(error);
}

std::string DescribeException(const std::exception& error)
{
    return boost::diagnostic_information(error);
}

} // namespace orvan::rt::diag
