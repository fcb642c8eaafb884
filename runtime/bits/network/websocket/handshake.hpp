#pragma once

#include "runtime/bits/network/websocket/error.hpp"
#include "runtime/bits/network/websocket/receive_buffer.hpp"

#include <optional>
#include <string>
#include <vector>

// The exchange that turns an HTTP connection into a WebSocket: a client sends its request, a server answers.
// Each side reads into a buffer and asks after every read whether the other's message is complete. It is
// taken out of the buffer then; what is left there belongs to the first frames.

namespace orvan::rt::bits::net::websocket
{

/// What a client asks for.
struct UpgradeRequest
{
    const_string authority;
    const_string resourceName;
    const_string key; ///< 16 random bytes in base64, which the server has to answer to
    std::vector<const_string> protocols;
};

const_string MakeHandshakeKey();

std::string ComposeRequest(const UpgradeRequest& request);
/// With an empty protocol none is agreed.
std::string ComposeAcceptance(const UpgradeRequest& request, const const_string& protocol);
std::string ComposeRefusal(const HttpStatus& status);

/// The client's request, once it is complete. Raises HandshakeError, with the status to refuse it with, for
/// an invalid one and for one that doesn't fit into the buffer.
std::optional<UpgradeRequest> ReceiveRequest(ReceiveBuffer& buffer);

/// The protocol that the server has chosen, or an empty text if it chose none, once its answer is complete.
/// Raises HandshakeError for an invalid answer and for a refusal.
std::optional<const_string> ReceiveResponse(ReceiveBuffer& buffer, const UpgradeRequest& request);

} // namespace orvan::rt::bits::net::websocket
