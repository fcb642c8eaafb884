/*
 * Checks that frames built by OutboundFrame carry the right bytes and come back unchanged from
 * Packetizer. Feed plays the socket: it asks GetStreamBuffer for room, copies bytes into it,
 * reports them with Consume and then calls Yield until no frame is left. The tests vary payload
 * sizes, read sizes and buffer limits, and expect an exception where a limit is crossed.
 */
#include "runtime/bits/network/websocket/framing.hpp"

#include "runtime/bits/network/websocket/error.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace orvan::rt::bits::net::websocket
{

using namespace std::string_literals;

namespace
{

constexpr MaskingKey kKey{'\x37', '\xfa', '\x21', '\x3d'};

std::string BytesOf(const OutboundFrame& frame)
{
    return std::string(frame.Header()).append(frame.Payload());
}

Packetizer MakePacketizer(std::uint32_t maximalBuffer = 1 << 20)
{
    // The buffer starts small, so the larger frames in these tests cannot fit unless it grows.
    return Packetizer(ReceiveBuffer(0),
                      {.initialBuffer = 16, .minimalBuffer = 8, .maximalBuffer = maximalBuffer});
}

/// Feeds bytes as a socket would, at most `step` a read, and returns the payloads of the frames.
std::vector<std::string> Feed(Packetizer& packetizer, std::string_view bytes, std::size_t step)
{
    std::vector<std::string> payloads;
    while (!bytes.empty())
    {
        const std::span<char> room = packetizer.GetStreamBuffer();
        // Empty room would make the count 0 and this loop endless, so there must be room again
        // once Yield has no more frames.
        const std::size_t count = std::min({step, room.size(), bytes.size()});
        std::ranges::copy(bytes.substr(0, count), room.begin());
        bytes.remove_prefix(count);
        packetizer.Consume(count);
        // One read can complete several frames, so all are drained before the next read.
        while (const std::optional<Frame> frame = packetizer.Yield())
            payloads.emplace_back(frame->payload);
    }
    return payloads;
}

} // namespace

TEST(WebSocketFraming, WritesTheLengthInTheShortestForm)
{
    // Each size sits at an edge: up to 125 the length is in the second byte, up to 65535 in two
    // more bytes, beyond that in eight. The s suffix keeps the zero bytes in the literals.
    const struct
    {
        std::size_t size;
        std::string header;
    } cases[] = {
        {0, "\x82\x00"s},
        {125, "\x82\x7d"s},
        {126, "\x82\x7e\x00\x7e"s},
        {65535, "\x82\x7e\xff\xff"s},
        {65536, "\x82\x7f\0\0\0\0\0\x01\0\0"s},
    };

    for (const auto& [size, header] : cases)
    {
        EXPECT_EQ(OutboundFrame(Opcode::Binary, std::string(size, 'x')).Header(), header);
        const OutboundFrame masked(Opcode::Binary, std::string(size, 'x'), kKey);
        // The key adds 4 bytes. The mask bit changes the second byte too, so only the sizes are
        // compared.
        EXPECT_EQ(masked.Header().size(), header.size() + 4);
        Packetizer packetizer = MakePacketizer();
        EXPECT_EQ(Feed(packetizer, BytesOf(masked), 100000), std::vector{std::string(size, 'x')});
    }
}

TEST(WebSocketFraming, AgreesWithTheExampleOfTheStandard)
{
    // 0x81 is a final text frame and 0x85 the mask bit with length 5. The key follows, then the
    // masked text: 'H' is 0x48, and 0x48 ^ 0x37 = 0x7f.
    const std::string bytes = "\x81\x85\x37\xfa\x21\x3d\x7f\x9f\x4d\x51\x58";
    EXPECT_EQ(BytesOf(OutboundFrame(Opcode::Text, "Hello", kKey)), bytes);

    Packetizer packetizer = MakePacketizer();
    std::ranges::copy(bytes, packetizer.GetStreamBuffer().begin());
    packetizer.Consume(bytes.size());
    const std::optional<Frame> frame = packetizer.Yield();
    ASSERT_TRUE(frame);
    EXPECT_TRUE(frame->isFinal);
    EXPECT_EQ(frame->opcode, Opcode::Text);
    EXPECT_EQ(frame->payload, "Hello");
}

TEST(WebSocketFraming, FindsFramesHoweverTheyAreCutIntoReads)
{
    std::vector<std::string> payloads;
    std::string bytes;
    for (const std::size_t size : {3, 0, 300, 17, 70000, 1})
    {
        std::string payload(size, '\0');
        // Steps of 7 from a start that depends on the size make shifted or mixed up bytes visible.
        std::generate(payload.begin(), payload.end(), [next = size]() mutable { return char(next++ * 7); });
        payloads.push_back(payload);
        bytes += BytesOf(OutboundFrame(Opcode::Binary, payload, kKey));
    }
    for (const std::size_t step : {1, 5, 1000, 1000000})
    {
        Packetizer packetizer = MakePacketizer();
        EXPECT_EQ(Feed(packetizer, bytes, step), payloads) << step;
    }
}

TEST(WebSocketFraming, TakesFramesUpToTheMaximalBuffer)
{
    const auto frame = [](std::size_t size)
    { return BytesOf(OutboundFrame(Opcode::Binary, std::string(size, 'x'))); };
    Packetizer packetizer = MakePacketizer(1000);
    // A header of 4 bytes and 996 of payload fill the 1000 exactly. With 997 the header alone must
    // raise the error.
    EXPECT_EQ(Feed(packetizer, frame(996), 10).size(), 1u);
    EXPECT_THROW(Feed(packetizer, frame(997).substr(0, 4), 4), FramingError);

    // The largest length there is must not wrap around.
    packetizer = MakePacketizer(1000);
    EXPECT_THROW(Feed(packetizer, "\x82\x7f\xff\xff\xff\xff\xff\xff\xff\xff", 10), FramingError);
}

TEST(WebSocketFraming, SkipsWhatIsTooLargeForTheBufferOnly)
{
    const std::string small = BytesOf(OutboundFrame(Opcode::Binary, "small"));
    const std::string large = BytesOf(OutboundFrame(Opcode::Binary, std::string(5000, 'x'), kKey));
    // The masked header takes 2 + 2 + 4 bytes, which leaves 992 for the payload.
    const std::string beginning(1000 - 8, 'x'); // behind the header
    for (const std::size_t step : {1, 7, 100000})
    {
        Packetizer packetizer(ReceiveBuffer(0), {.maximalBuffer = 1000, .largestSkipped = 5000});
        // A large frame yields its beginning once; its remainder is dropped exactly up to the next
        // header.
        EXPECT_EQ(Feed(packetizer, small + large + small + large, step),
                  (std::vector<std::string>{"small", beginning, "small", beginning}))
            << step;
        // The length 0x1389 is 5001, one more than may be skipped.
        EXPECT_THROW(Feed(packetizer, "\x82\x7e\x13\x89", step), FramingError);
    }
}

TEST(WebSocketFraming, TakesNoMoreBytesThanItHadRoomFor)
{
    Packetizer packetizer = MakePacketizer();
    const std::size_t room = packetizer.GetStreamBuffer().size();
    EXPECT_THROW(packetizer.Consume(room + 1), diag::ArgumentError);
    // The refused call must leave the buffer as it was.
    EXPECT_EQ(packetizer.GetStreamBuffer().size(), room);
}

} // namespace orvan::rt::bits::net::websocket
