#pragma once

#include <boost/system/error_code.hpp>

#include <string>

namespace orvan::rt::comm::tcp
{

/// What the failure of a network operation means for what it belongs to.
enum class ErrorClass
{
    Transient,    ///< the operation can be repeated
    Aborted,      ///< we have given it up ourselves
    Disconnected, ///< the other side is gone
    Unavailable,  ///< the system or the network can't do it now
    Other,
};

ErrorClass Classify(const boost::system::error_code& error);

/// The error as log records show it.
std::string DescribeErrorCode(const boost::system::error_code& error);

} // namespace orvan::rt::comm::tcp
