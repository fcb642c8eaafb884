#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace orvan::rt::bits::net::websocket
{

struct HttpVersion
{
    std::uint32_t major;
    std::uint32_t minor;

    bool operator==(const HttpVersion&) const = default;
};

/// By lower-case name. The values of a field that is there several times are joined by ", ".
using HeaderFields = std::map<std::string, std::string, std::less<>>;

struct RequestHead
{
    std::optional<std::string> authority; ///< only of a target with "http://"
    std::string path;                     ///< with the query, as it was sent
    HttpVersion version;
    HeaderFields fields;
};

struct ResponseHead
{
    HttpVersion version;
    std::uint32_t status;
    std::string reason;
    HeaderFields fields;
};

/// Whether these first bytes can be those of a GET request, or of a response.
bool CanBeginRequest(std::string_view text);
bool CanBeginResponse(std::string_view text);

/// The size of the first head in a text, with the empty line at its end and any before it. Nothing if the
/// head isn't complete.
std::optional<std::size_t> FindHeadSize(std::string_view text);

/// Reads one whole head; nothing if it is malformed. Lines may end in CR LF or LF.
std::optional<RequestHead> ParseRequestHead(std::string_view text);
std::optional<ResponseHead> ParseResponseHead(std::string_view text);

} // namespace orvan::rt::bits::net::websocket
