#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <boost/asio/ip/tcp.hpp>

#include <string>

namespace orvan::rt::comm::tcp
{

/// The routing to the connection with this remote endpoint: "TcpAddress" and "TcpPort".
TagTree EndpointToAddress(const boost::asio::ip::tcp::endpoint& endpoint);

/// Raises NavigationError, PayloadError or boost::system::system_error for a routing without a valid address.
boost::asio::ip::tcp::endpoint AddressToEndpoint(const TagTree& address);

/// The endpoint as log records show it: 127.0.0.1:80 or [::1]:80.
std::string DescribeEndpoint(const boost::asio::ip::tcp::endpoint& endpoint);

} // namespace orvan::rt::comm::tcp
