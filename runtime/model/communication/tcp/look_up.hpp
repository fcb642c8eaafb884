#pragma once

#include "runtime/model/communication/tcp/address.hpp"

#include <boost/asio/awaitable.hpp>
#include <boost/asio/steady_timer.hpp>

#include <string>
#include <vector>

namespace orvan::rt::comm::tcp
{

/// Whom to look up, and whether the names are numbers.
struct HostQuery
{
    std::string host;
    std::string service;
    boost::asio::ip::tcp::resolver::flags flags = boost::asio::ip::tcp::resolver::address_configured;
};

struct HostAnswer
{
    boost::system::error_code error;
    std::vector<SocketAddress> endpoints;
};

/// Looks up a host. The pause is taken for the wait; to cancel it gives the lookup up.
///
/// A name server that is silent holds up neither other lookups nor the end of the process, as the one of asio
/// would.
boost::asio::awaitable<HostAnswer> LookUp(HostQuery query, boost::asio::steady_timer& pause);

} // namespace orvan::rt::comm::tcp
