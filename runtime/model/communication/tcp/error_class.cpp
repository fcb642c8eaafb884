#include "runtime/model/communication/tcp/error_class.hpp"

#include "runtime/bits/container/string/format.hpp"

#include <boost/asio/error.hpp>

#include <algorithm>

namespace orvan::rt::comm::tcp
{

namespace
{

namespace error = boost::asio::error;
namespace errc = boost::system::errc;

struct KnownError
{
    // The same number means different things in different categories.
    boost::system::error_code code;
    ErrorClass errorClass;
};

const KnownError kKnownErrors[] = {
    {error::try_again, ErrorClass::Transient},
    {error::already_started, ErrorClass::Transient},
    {error::already_connected, ErrorClass::Transient},
    {error::host_not_found_try_again, ErrorClass::Transient},

    {error::operation_aborted, ErrorClass::Aborted},

    {error::eof, ErrorClass::Disconnected},
    {error::broken_pipe, ErrorClass::Disconnected},
    {error::timed_out, ErrorClass::Disconnected},
    {error::message_size, ErrorClass::Disconnected},
    {error::network_reset, ErrorClass::Disconnected},
    {error::connection_aborted, ErrorClass::Disconnected},
    {error::connection_reset, ErrorClass::Disconnected},
    {error::shut_down, ErrorClass::Disconnected},
    {error::name_too_long, ErrorClass::Disconnected},

    {error::no_descriptors, ErrorClass::Unavailable},
    {{errc::too_many_files_open_in_system, boost::system::system_category()}, ErrorClass::Unavailable},
    {error::access_denied, ErrorClass::Unavailable},
    {error::no_permission, ErrorClass::Unavailable},
    {error::no_memory, ErrorClass::Unavailable},
    {error::address_in_use, ErrorClass::Unavailable},
    // There is no port left to connect from, until other connections have ended.
    {{errc::address_not_available, boost::system::system_category()}, ErrorClass::Unavailable},
    {error::network_down, ErrorClass::Unavailable},
    {error::network_unreachable, ErrorClass::Unavailable},
    {error::no_buffer_space, ErrorClass::Unavailable},
    {error::connection_refused, ErrorClass::Unavailable},
    {error::host_unreachable, ErrorClass::Unavailable},
    {error::no_recovery, ErrorClass::Unavailable},
};

} // namespace

ErrorClass Classify(const boost::system::error_code& error)
{
    const auto* const known = std::ranges::find(kKnownErrors, error, &KnownError::code);
    return known == std::end(kKnownErrors) ? ErrorClass::Other : known->errorClass;
}

std::string DescribeErrorCode(const boost::system::error_code& error)
{
    return bits::str::CoerceFmt("Code={},Category={},Message=\"{}\"", error.value(), error.category().name(),
                                error.message());
}

} // namespace orvan::rt::comm::tcp
