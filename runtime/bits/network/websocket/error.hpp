#pragma once

#include "runtime/bits/error/error.hpp"

#include <utility>

namespace orvan::rt::bits::net::websocket
{

// clang-format off
struct HandshakeError : virtual diag::ParseError {};
struct FramingError : virtual diag::ParseError {};

// clang-format on

/// An HTTP status and its reason phrase.
using HttpStatus = std::pair<std::uint32_t, const_string>;

/// What a server has to refuse the handshake with.
using HandshakeStatusInfo = boost::error_info<struct HandshakeStatusInfoTag, HttpStatus>;

} // namespace orvan::rt::bits::net::websocket
