/*
 * Checks that splitting a stream into reads of different sizes doesn't change the frames found in
 * it. The input is read byte by byte, then in steps of up to 3000, and both texts must match.
 */
#include "runtime/bits/network/websocket/error.hpp"
#include "runtime/bits/network/websocket/framing.hpp"

#include <algorithm>
#include <cstdlib>
#include <string>

namespace orvan::rt::bits::net::websocket
{

namespace
{

/// All that is found in bytes which arrive in reads of this size, in one text.
std::string FindFrames(std::string_view bytes, std::size_t step)
{
    std::string found;
    Packetizer packetizer(ReceiveBuffer(0), {.initialBuffer = 0, .minimalBuffer = 0, .maximalBuffer = 10000});
    try
    {
        while (!bytes.empty())
        {
            const std::span<char> room = packetizer.GetStreamBuffer();
            const std::size_t count = std::min({step, room.size(), bytes.size()});
            // Without room nothing would be taken from bytes, and the loop would never end.
            if (count == 0)
                std::abort();
            std::ranges::copy(bytes.substr(0, count), room.begin());
            bytes.remove_prefix(count);
            packetizer.Consume(count);
            // One read may complete several frames. The mark after each payload makes a difference
            // in isFinal show in the text.
            while (const auto frame = packetizer.Yield())
                found.append(frame->payload).append(frame->isFinal ? "\n" : "\r");
        }
    }
    catch (const FramingError&)
    {
        // Being part of the text, a refusal must come after the same frames in both runs.
        found += "refused";
    }
    return found;
}

} // namespace

} // namespace orvan::rt::bits::net::websocket

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan::rt::bits::net::websocket;
    if (FindFrames({bytes, size}, 1) != FindFrames({bytes, size}, 3000))
        std::abort();
    return 0;
}
