/*
 * Composes and checks both sides of the HTTP upgrade to WebSocket. A client sends what
 * ComposeRequest makes and passes the same UpgradeRequest to ReceiveResponse, which needs its key
 * and protocols to judge the answer. A server gets its UpgradeRequest from ReceiveRequest and
 * answers with ComposeAcceptance, or with ComposeRefusal and the status that the error carries.
 * Both Receive functions first test whether the bytes can begin such a message, then take out a
 * complete head, parse it and check its fields; without a complete head they return nothing, so
 * that the caller reads on.
 */
#include "runtime/bits/network/websocket/handshake.hpp"

#include "runtime/bits/container/string/format.hpp"
#include "runtime/bits/container/ttree/serialization/base64.hpp"
#include "runtime/bits/network/websocket/http_head.hpp"
#include "runtime/bits/os/random.hpp"

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/predicate.hpp>
#include <boost/algorithm/string/split.hpp>
#include <boost/algorithm/string/trim.hpp>
#include <cryptopp/sha.h>

#include <algorithm>

namespace orvan::rt::bits::net::websocket
{

namespace
{

constexpr HttpVersion kHttpVersion{1, 1};
constexpr std::uint32_t kSwitchingProtocols = 101;
constexpr const_string kBadRequest = "Bad Request";

/// What proves that a server has understood the request with this key.
std::string MakeAcceptValue(std::string_view key)
{
    // The WebSocket protocol prescribes this text, so both sides compute the same value. The 20
    // bytes of the digest become 28 characters of base64.
    const std::string text = std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
    CryptoPP::byte digest[CryptoPP::SHA1::DIGESTSIZE];
    CryptoPP::SHA1().CalculateDigest(digest, reinterpret_cast<const CryptoPP::byte*>(text.data()),
                                     text.size());
    return ttree::EncodeBase64({reinterpret_cast<const char*>(digest), sizeof(digest)});
}

std::vector<std::string> SplitList(const std::string& value)
{
    std::vector<std::string> tokens;
    // Commas at the ends go too, so that ", a, b," gives two tokens and no empty ones around them.
    const std::string list = boost::trim_copy_if(value, boost::is_any_of(" \t,"));
    boost::split(tokens, list, boost::is_any_of(","));
    for (std::string& token : tokens)
        boost::trim_if(token, boost::is_any_of(" \t"));
    return tokens;
}

bool EqualIgnoringCase(std::string_view left, std::string_view right)
{
    // The classic locale keeps the comparison independent of the global one.
    return boost::iequals(left, right, std::locale::classic());
}

/// Whether the fields say that the protocol changes to WebSocket.
bool IsUpgrade(const std::string& upgrade, const std::string& connection)
{
    // Connection is a list, as in "keep-alive, Upgrade", while Upgrade has to be this one word.
    return EqualIgnoringCase(upgrade, "websocket") &&
           std::ranges::any_of(SplitList(connection),
                               [](const std::string& token) { return EqualIgnoringCase(token, "upgrade"); });
}

bool IsKey(std::string_view text)
{
    const auto isBase64 = [](char character)
    { return boost::is_alnum(std::locale::classic())(character) || character == '+' || character == '/'; };
    // 16 bytes are 128 bits, which at 6 bits a character need 22 characters; "==" fills them up to
    // 24.
    return text.ends_with("==") && std::ranges::count_if(text, isBase64) == 22;
}

// The details travel with the error: CheckRequest adds the status to answer with, CheckResponse
// adds none, as a client sends no refusal.
template <typename... Details>
const std::string& GetField(const HeaderFields& fields, std::string_view name, const Details&... details)
{
    const auto field = fields.find(name);
    if (field == fields.end())
        ORVAN_RAISE(HandshakeError, "missing header field", diag::MakeNameInfo(name), details...);
    return field->second;
}

UpgradeRequest CheckRequest(const RequestHead& head)
{
    const HandshakeStatusInfo badRequest({400, kBadRequest});
    if (head.version != kHttpVersion)
        ORVAN_RAISE(HandshakeError, "invalid http version",
                    HandshakeStatusInfo({505, "HTTP Version Not Supported"}));
    const std::string& host = GetField(head.fields, "host", badRequest);
    // A target without an authority is compared with the host itself and passes.
    if (head.authority.value_or(host) != host)
        ORVAN_RAISE(HandshakeError, "authority mismatch", badRequest);

    const std::string& key = GetField(head.fields, "sec-websocket-key", badRequest);
    const std::string& upgrade = GetField(head.fields, "upgrade", badRequest);
    const std::string& connection = GetField(head.fields, "connection", badRequest);
    const std::string& version = GetField(head.fields, "sec-websocket-version", badRequest);
    // A field sent twice arrives as one joined value, so a version of "13, 13" is refused.
    if (!IsUpgrade(upgrade, connection) || version != "13" || !IsKey(key))
        ORVAN_RAISE(HandshakeError, "invalid header field content", badRequest);

    // The head ends with ReceiveRequest while the request goes on to the caller, so it gets copies
    // of the strings.
    UpgradeRequest request{
        const_string::Copy(host), const_string::Copy(head.path), const_string::Copy(key), {}};
    if (const auto protocols = head.fields.find("sec-websocket-protocol"); protocols != head.fields.end())
    {
        for (const std::string& protocol : SplitList(protocols->second))
            request.protocols.push_back(const_string::Copy(protocol));
    }
    return request;
}

const_string CheckResponse(const ResponseHead& head, const UpgradeRequest& request)
{
    // The status comes first, so that a refusal such as 403 is reported by its number and not as a
    // missing field.
    if (head.status != kSwitchingProtocols)
        ORVAN_RAISE(HandshakeError, "invalid status code", diag::ValueInfo<std::uint32_t>(head.status));
    if (head.version != kHttpVersion)
        ORVAN_RAISE(HandshakeError, "invalid http version");
    if (!IsUpgrade(GetField(head.fields, "upgrade"), GetField(head.fields, "connection")))
        ORVAN_RAISE(HandshakeError, "invalid header field content");
    if (GetField(head.fields, "sec-websocket-accept") != MakeAcceptValue(request.key))
        ORVAN_RAISE(HandshakeError, "invalid accept value");

    const auto protocol = head.fields.find("sec-websocket-protocol");
    if (protocol == head.fields.end())
        return {};
    // The choice has to be one that was asked for, in the same case. The text returned is the
    // request's, as the head doesn't outlive ReceiveResponse.
    const auto chosen = std::ranges::find(request.protocols, std::string_view(protocol->second));
    if (chosen == request.protocols.end())
        ORVAN_RAISE(HandshakeError, "invalid protocol value");
    return *chosen;
}

/// Takes a complete head out of the buffer.
std::optional<std::string> TakeHead(ReceiveBuffer& buffer)
{
    const std::span<const char> received = buffer.Received();
    const std::string_view text(received.data(), received.size());
    const std::optional<std::size_t> size = FindHeadSize(text);
    if (!size)
        return std::nullopt;
    // The view is still read after this, which relies on Drop leaving the bytes in place.
    buffer.Drop(*size);
    return std::string(text.substr(0, *size));
}

} // namespace

const_string MakeHandshakeKey()
{
    // 16 bytes give the 22 characters and "==" that IsKey looks for on the server.
    char bytes[16];
    os::FillRandom(bytes, sizeof(bytes));
    return const_string::Copy(ttree::EncodeBase64({bytes, sizeof(bytes)}));
}

std::string ComposeRequest(const UpgradeRequest& request)
{
    std::string text = str::CoerceFmt("GET {} HTTP/1.1\r\n"
                                      "Host: {}\r\n"
                                      "Upgrade: websocket\r\n"
                                      "Connection: Upgrade\r\n"
                                      "Sec-WebSocket-Key: {}\r\n"
                                      "Sec-WebSocket-Version: 13\r\n",
                                      request.resourceName, request.authority, request.key);
    // Before the first protocol stands the field name, before the others a comma:
    // "Sec-WebSocket-Protocol: a, b".
    std::string_view separator = "Sec-WebSocket-Protocol: ";
    for (const const_string& protocol : request.protocols)
    {
        text.append(separator).append(protocol);
        separator = ", ";
    }
    // The list of protocols has no line end of its own yet, so it takes one more in front of the
    // empty line.
    return text + (request.protocols.empty() ? "\r\n" : "\r\n\r\n");
}

std::string ComposeAcceptance(const UpgradeRequest& request, const const_string& protocol)
{
    std::string text = str::CoerceFmt("HTTP/1.1 101 Switching Protocols\r\n"
                                      "Upgrade: websocket\r\n"
                                      "Connection: Upgrade\r\n"
                                      "Sec-WebSocket-Accept: {}\r\n",
                                      MakeAcceptValue(request.key));
    if (!protocol.empty())
        text += str::CoerceFmt("Sec-WebSocket-Protocol: {}\r\n", protocol);
    return text + "\r\n";
}

std::string ComposeRefusal(const HttpStatus& status)
{
    return str::CoerceFmt("HTTP/1.1 {} {}\r\n\r\n", status.first, status.second);
}

std::optional<UpgradeRequest> ReceiveRequest(ReceiveBuffer& buffer)
{
    const HandshakeStatusInfo badRequest({400, kBadRequest});
    const std::span<const char> received = buffer.Received();
    // Tested on a partial head too, so that a "POST" fails with its first byte instead of being
    // waited for. An empty buffer passes.
    if (!CanBeginRequest({received.data(), received.size()}))
        ORVAN_RAISE(HandshakeError, "invalid request pattern", badRequest);
    if (const std::optional<std::string> text = TakeHead(buffer))
    {
        const std::optional<RequestHead> head = ParseRequestHead(*text);
        if (!head)
            ORVAN_RAISE(HandshakeError, "invalid request syntax", badRequest);
        return CheckRequest(*head);
    }
    // Looked at only when no head was found: one that fills the buffer to the last byte is still
    // taken. Without free room the rest could not arrive.
    if (buffer.Free().empty())
        ORVAN_RAISE(HandshakeError, "request buffer exhaustion",
                    HandshakeStatusInfo({413, "Request Entity Too Large"}));
    return std::nullopt;
}

std::optional<const_string> ReceiveResponse(ReceiveBuffer& buffer, const UpgradeRequest& request)
{
    const std::span<const char> received = buffer.Received();
    if (!CanBeginResponse({received.data(), received.size()}))
        ORVAN_RAISE(HandshakeError, "invalid response pattern");
    if (const std::optional<std::string> text = TakeHead(buffer))
    {
        const std::optional<ResponseHead> head = ParseResponseHead(*text);
        if (!head)
            ORVAN_RAISE(HandshakeError, "invalid response syntax");
        return CheckResponse(*head, request);
    }
    if (buffer.Free().empty())
        ORVAN_RAISE(HandshakeError, "response buffer exhaustion");
    return std::nullopt;
}

} // namespace orvan::rt::bits::net::websocket
