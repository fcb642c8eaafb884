#include "runtime/bits/network/websocket/handshake.hpp"

#include <algorithm>
#include <cstdlib>

namespace orvan::rt::bits::net::websocket
{

namespace
{

ReceiveBuffer Received(std::string_view text)
{
    ReceiveBuffer buffer(text.size() + 1);
    std::ranges::copy(text, buffer.Free().begin());
    buffer.Commit(text.size());
    return buffer;
}

/// What a side makes of any bytes, or nothing if it refuses them in its proper way.
template <typename Receive>
auto TryReceive(std::string_view text, Receive receive) -> decltype(receive(std::declval<ReceiveBuffer&>()))
{
    ReceiveBuffer buffer = Received(text);
    try
    {
        return receive(buffer);
    }
    catch (const HandshakeError&)
    {
        return std::nullopt;
    }
}

} // namespace

} // namespace orvan::rt::bits::net::websocket

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan::rt::bits::net::websocket;
    // The request of the standard's example, so that its answer can be found.
    const UpgradeRequest example{"host", "/", "dGhlIHNhbXBsZSBub25jZQ==", {"chat"}};
    TryReceive({bytes, size}, [&](ReceiveBuffer& buffer) { return ReceiveResponse(buffer, example); });

    const auto request = TryReceive({bytes, size}, ReceiveRequest);
    if (!request)
        return 0;
    const auto again = TryReceive(ComposeRequest(*request), ReceiveRequest);
    // The host isn't compared: one that is given twice may end in a blank, which doesn't survive.
    if (!again || again->resourceName != request->resourceName || again->key != request->key ||
        again->protocols != request->protocols)
        std::abort();
    return 0;
}
