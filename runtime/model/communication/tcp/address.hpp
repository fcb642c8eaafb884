#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <boost/asio/ip/tcp.hpp>

#include <string>

namespace orvan::rt::comm::tcp
{

/// An IP address and a port.
using SocketAddress = boost::asio::ip::tcp::endpoint;

/// The routing to the connection with this remote side: "TcpAddress" and "TcpPort".
TagTree EndpointToAddress(const SocketAddress& socket);

/// Raises NavigationError or PayloadError for a routing without a valid address.
SocketAddress AddressToEndpoint(const TagTree& address);

/// The address as log records show it: 127.0.0.1:80 or [::1]:80.
std::string DescribeEndpoint(const SocketAddress& socket);

} // namespace orvan::rt::comm::tcp
