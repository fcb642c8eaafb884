/*
 * Checks both sides of the WebSocket opening handshake and the parsing of HTTP heads. Received
 * puts a message into a ReceiveBuffer, from which ReceiveRequest or ReceiveResponse takes the
 * head. An empty optional means that the head is not complete yet, while a HandshakeError means
 * refusal, which RefusalOf turns into text for comparison. The tables of invalid messages change
 * one place in the valid kRequest or kResponse, so a refusal can only come from that change.
 */
#include "runtime/bits/network/websocket/handshake.hpp"

#include "runtime/bits/network/websocket/http_head.hpp"

#include <boost/algorithm/string/replace.hpp>
#include <gtest/gtest.h>

#include <algorithm>

namespace orvan::rt::bits::net::websocket
{

namespace
{

// Composed requests are compared with this text byte for byte, so the order and spelling of the
// fields matter.
constexpr std::string_view kRequest = "GET /chat HTTP/1.1\r\n"
                                      "Host: server.example.com\r\n"
                                      "Upgrade: websocket\r\n"
                                      "Connection: Upgrade\r\n"
                                      "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n"
                                      "Sec-WebSocket-Version: 13\r\n"
                                      "Sec-WebSocket-Protocol: chat, superchat\r\n"
                                      "\r\n";

constexpr std::string_view kResponse = "HTTP/1.1 101 Switching Protocols\r\n"
                                       "Upgrade: websocket\r\n"
                                       "Connection: Upgrade\r\n"
                                       "Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n"
                                       "Sec-WebSocket-Protocol: chat\r\n"
                                       "\r\n";

// The accept value in kResponse is derived from this key, so the two can only be changed together.
const UpgradeRequest kExample{
    "server.example.com", "/chat", "dGhlIHNhbXBsZSBub25jZQ==", {"chat", "superchat"}};

ReceiveBuffer Received(std::string_view text, std::size_t capacity = 1000)
{
    // A capacity of 0 gives a buffer that the text fills to the last byte.
    ReceiveBuffer buffer(std::max(text.size(), capacity));
    std::ranges::copy(text, buffer.Free().begin());
    buffer.Commit(text.size());
    return buffer;
}

std::string TextOf(ReceiveBuffer& buffer)
{
    return {buffer.Received().begin(), buffer.Received().end()};
}

/// The phrase of the refusal, behind the status that a server answers with; empty for no refusal.
template <typename Action>
std::string RefusalOf(Action action)
{
    try
    {
        action();
        return {};
    }
    catch (const HandshakeError& error)
    {
        std::string text;
        // Refused responses carry no status, so their text is the phrase alone.
        if (const auto* const status = boost::get_error_info<HandshakeStatusInfo>(error))
            text = std::to_string(status->first) + " ";
        // Needs a phrase in every HandshakeError, since the pointer is dereferenced.
        return text.append(*boost::get_error_info<diag::PhraseInfo>(error));
    }
}

/// A change to a valid message, and what is said about it.
struct Case
{
    // Only the first occurrence in the message is replaced.
    const char* from;
    const char* to;
    // Empty when the changed message is still valid.
    const char* refusal;
};

} // namespace

TEST(WebSocketHandshake, AgreesWithTheExampleOfTheStandard)
{
    EXPECT_EQ(ComposeRequest(kExample), kRequest);
    EXPECT_EQ(ComposeAcceptance(kExample, "chat"), kResponse);

    ReceiveBuffer buffer = Received(kRequest);
    const std::optional<UpgradeRequest> request = ReceiveRequest(buffer);
    ASSERT_TRUE(request);
    EXPECT_EQ(request->authority, "server.example.com");
    EXPECT_EQ(request->resourceName, "/chat");
    EXPECT_EQ(request->key, kExample.key);
    EXPECT_EQ(request->protocols, kExample.protocols);

    buffer = Received(kResponse);
    EXPECT_EQ(ReceiveResponse(buffer, kExample), "chat");
}

TEST(WebSocketHandshake, LeavesWhatFollowsTheHeadToTheFrames)
{
    // Empty lines ahead of the head are tolerated, whether they end in CR LF or in LF alone.
    const std::string text = "\r\n\n" + std::string(kResponse);
    // Every proper prefix must be reported as incomplete and stay in the buffer whole, so that a
    // later read can simply append to it.
    for (std::size_t size = 0; size < text.size(); ++size)
    {
        ReceiveBuffer buffer = Received(text.substr(0, size));
        ASSERT_EQ(ReceiveResponse(buffer, kExample), std::nullopt) << size;
        EXPECT_EQ(buffer.Received().size(), size);
    }
    // The bytes behind the head are a binary frame with three line feeds as payload. They must not
    // be mistaken for more empty lines of the head.
    ReceiveBuffer buffer = Received(text + "\x82\x03\n\n\n");
    EXPECT_EQ(ReceiveResponse(buffer, kExample), "chat");
    EXPECT_EQ(TextOf(buffer), "\x82\x03\n\n\n");
}

TEST(WebSocketHandshake, RefusesInvalidRequests)
{
    // The first four changes are harmless: a bare line feed, other letter case, a list of
    // connection options and an absolute target that agrees with Host. The authority is compared
    // with its case, so "Server.example.com" is a mismatch. The last case sends the key twice, and
    // the repeated field no longer counts as one valid key.
    const Case cases[] = {
        {"HTTP/1.1\r\n", "HTTP/1.1\n", ""},
        {"Upgrade: websocket", "UPGRADE: WebSocket", ""},
        {"Connection: Upgrade", "Connection: keep-alive, upgrade", ""},
        {"/chat", "http://server.example.com/chat", ""},
        {"GET", "get", "400 invalid request pattern"},
        {"GET", "POST", "400 invalid request pattern"},
        {"/chat", "chat", "400 invalid request syntax"},
        {"HTTP/1.1", "HTTP/1.0", "505 invalid http version"},
        {"/chat", "http://Server.example.com/chat", "400 authority mismatch"},
        {"Host", "X-Host", "400 missing header field"},
        {"Sec-WebSocket-Key", "X-Key", "400 missing header field"},
        {"Upgrade: websocket", "Upgrade: websocket, h2c", "400 invalid header field content"},
        {"Connection: Upgrade", "Connection: close", "400 invalid header field content"},
        {"Version: 13", "Version: 8", "400 invalid header field content"},
        {"ZQ==", "ZQ", "400 invalid header field content"},
        {"Host:", "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nHost:", "400 invalid header field content"},
    };
    for (const auto& [from, to, refusal] : cases)
    {
        ReceiveBuffer buffer = Received(boost::replace_first_copy(std::string(kRequest), from, to));
        // The inner check is needed because an incomplete head raises nothing either, and would
        // otherwise pass for an accepted one.
        EXPECT_EQ(RefusalOf([&] { EXPECT_TRUE(ReceiveRequest(buffer)); }), refusal) << to;
    }
}

TEST(WebSocketHandshake, RefusesInvalidResponses)
{
    // The protocol must be one that kExample offers, in the same case, and an empty value is
    // refused too. Leaving out the whole field is fine, as a server need not choose a protocol;
    // the result must still hold a value then, to differ from an incomplete head.
    const Case cases[] = {
        {"HTTP/1.1", "HTTP/11.1", "invalid response pattern"},
        {"HTTP/1.1", "SSH-2.0", "invalid response pattern"},
        {"Upgrade:", "Upgrade :", "invalid response syntax"},
        {"101 Switching Protocols", "200 OK", "invalid status code"},
        {"HTTP/1.1", "HTTP/1.0", "invalid http version"},
        {"Upgrade: websocket", "Upgrade: h2c", "invalid header field content"},
        {"Sec-WebSocket-Accept", "X-Accept", "missing header field"},
        {"s3pP", "S3pP", "invalid accept value"},
        {"Protocol: chat", "Protocol: Chat", "invalid protocol value"},
        {"Protocol: chat", "Protocol:", "invalid protocol value"},
        {"Sec-WebSocket-Protocol: chat\r\n", "", ""},
    };
    for (const auto& [from, to, refusal] : cases)
    {
        ReceiveBuffer buffer = Received(boost::replace_first_copy(std::string(kResponse), from, to));
        EXPECT_EQ(RefusalOf([&] { EXPECT_TRUE(ReceiveResponse(buffer, kExample)); }), refusal) << to;
    }
}

TEST(WebSocketHandshake, RefusesAHeadThatFillsTheBuffer)
{
    // The last line feed is missing and the buffer has no room for it, so waiting for more bytes
    // could never end. This has to be a refusal and not an empty optional.
    ReceiveBuffer buffer = Received(kRequest.substr(0, kRequest.size() - 1), 0);
    EXPECT_EQ(RefusalOf([&] { ReceiveRequest(buffer); }), "413 request buffer exhaustion");
    buffer = Received(kResponse.substr(0, 100), 0);
    EXPECT_EQ(RefusalOf([&] { ReceiveResponse(buffer, kExample); }), "response buffer exhaustion");
    // A full buffer is no error in itself: a complete head may take its last byte.
    buffer = Received(kRequest, 0);
    EXPECT_TRUE(ReceiveRequest(buffer));
}

TEST(WebSocketHandshake, MakesNewKeysThatServersAccept)
{
    UpgradeRequest request = kExample;
    // Two keys in a row must differ, and the form of a new key must pass the check that
    // ReceiveRequest makes.
    request.key = MakeHandshakeKey();
    EXPECT_NE(request.key, MakeHandshakeKey());
    ReceiveBuffer buffer = Received(ComposeRequest(request));
    EXPECT_EQ(ReceiveRequest(buffer)->key, request.key);
}

TEST(HttpHead, ReadsTargets)
{
    // The authority keeps its port as written, leading zeros included, but the number may not
    // exceed 65535. Refused are an absolute target without a path or a host, a scheme in another
    // case, a fragment and the asterisk.
    const struct
    {
        const char* target;
        // Stays empty when the target is a path alone.
        std::optional<std::string> authority;
        const char* path; ///< null for a malformed target
    } cases[] = {
        {"/a?b=%20&c", std::nullopt, "/a?b=%20&c"},
        {"http://host:00080/chat?x=1", "host:00080", "/chat?x=1"},
        {"http://[::1]:80/", "[::1]:80", "/"},
        {"http://a", {}, nullptr},
        {"http:///", {}, nullptr},
        {"http://a:65536/", {}, nullptr},
        {"Http://a/", {}, nullptr},
        {"/a#b", {}, nullptr},
        {"*", {}, nullptr},
    };

    for (const auto& [target, authority, path] : cases)
    {
        // Leading zeros in the version do not count, so 01.001 reads as 1.1, and bare line feeds
        // may end the lines.
        const auto head = ParseRequestHead("GET " + std::string(target) + " HTTP/01.001\n\n");
        ASSERT_EQ(head.has_value(), path != nullptr) << target;
        // There is neither a head to look into nor a path to compare with.
        if (!head)
            continue;
        EXPECT_EQ(head->authority, authority);
        EXPECT_EQ(head->path, path);
        EXPECT_EQ(head->version, (HttpVersion{1, 1}));
    }
}

TEST(HttpHead, ReadsFields)
{
    // Names are stored in lower case, and values of the same name are joined by ", " in their
    // order, so "a", "c" and nothing become "a, c, ". A line that begins with white space
    // continues the value before it: the line break goes, the white space stays. Blanks before the
    // colon, empty names, control characters, bytes beyond ASCII and a lone CR make the whole head
    // invalid.
    const struct
    {
        const char* lines;
        std::optional<HeaderFields> fields;
    } cases[] = {
        {"", HeaderFields()},
        {"Host: \t a b \r\n", HeaderFields{{"host", "a b"}}},
        {"X:\r\n", HeaderFields{{"x", ""}}},
        {"X: a\r\n  b\n\tc\r\n", HeaderFields{{"x", "a  b\tc"}}},
        {"Up: a\r\nY: b\r\nuP: c\r\nup:\r\n", HeaderFields{{"up", "a, c, "}, {"y", "b"}}},
        {"Host : a\r\n", std::nullopt},
        {": a\r\n", std::nullopt},
        {"X: \x7f\r\n", std::nullopt},
        {"X: \xc3\xa4\r\n", std::nullopt},
        {"X: a\rb\r\n", std::nullopt},
        {"X\r\n", std::nullopt},
    };

    for (const auto& [lines, fields] : cases)
    {
        // Blanks around the status are skipped up to the reason, but the one behind the reason is
        // kept, unlike at the end of a field value.
        const auto head = ParseResponseHead("HTTP/1.1  101 \t Fine \r\n" + std::string(lines) + "\r\n");
        ASSERT_EQ(head.has_value(), fields.has_value()) << lines;
        if (!head)
            continue;
        EXPECT_EQ(head->fields, fields);
        EXPECT_EQ(head->status, 101u);
        EXPECT_EQ(head->reason, "Fine ");
    }
    EXPECT_FALSE(ParseResponseHead("HTTP/1.1 101 \r\n\r\n"));
    // 4294967296 is 2^32 and would become 0 in 32 bits, so an overflowing number must be refused.
    EXPECT_FALSE(ParseResponseHead("HTTP/4294967296.1 101 x\r\n\r\n"));
    // Nothing may follow the empty line that ends the head.
    EXPECT_FALSE(ParseResponseHead("HTTP/1.1 101 x\r\n\r\n\r\n"));
}

} // namespace orvan::rt::bits::net::websocket
