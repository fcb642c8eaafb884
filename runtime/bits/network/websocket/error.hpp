#pragma once

#include "runtime/bits/error/error.hpp"

#include <utility>

namespace orvan::rt::bits::net::websocket
{

// clang-format off
struct HandshakeError : virtual diag::ParseError {};
struct FramingError : virtual diag::ParseError {};
// clang-format on

/// The HTTP status and its reason phrase with which a handshake is refused.
using HandshakeStatusInfo =
    boost::error_info<struct HandshakeStatusInfoTag, std::pair<std::uint32_t, const_string>>;

} // namespace orvan::rt::bits::net::websocket
