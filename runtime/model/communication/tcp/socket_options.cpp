/*
 * Reads socket options from settings and applies those that are present. An absent setting becomes
 * an empty optional, which is skipped when the options are applied, so the system's value stays.
 * The template that applies them is defined here and instantiated at the end for two socket types;
 * another type needs its own line there, or it won't link.
 */
#include "runtime/model/communication/tcp/socket_options.hpp"

#include "runtime/model/diagnostics/settings.hpp"

#include <boost/asio/ip/tcp.hpp>
#include <climits>

#include <algorithm>

namespace orvan::rt::comm::tcp
{

using boost::asio::ip::tcp;

namespace
{

template <typename Option, typename Socket>
void Set(Socket& socket, const std::optional<bool>& value)
{
    if (value)
        socket.set_option(Option(*value));
}

template <typename Option, typename Socket>
void Set(Socket& socket, const std::optional<std::uint32_t>& value)
{
    // The option holds an int, so a count of 3000000000 is capped at 2147483647 instead of turning
    // negative.
    if (value)
        socket.set_option(Option(static_cast<int>(std::min<std::uint32_t>(*value, INT_MAX))));
}

} // namespace

SocketOptions ReadSocketOptions(const TagTree& settings, const std::unique_ptr<diag::log::Logger>& logger)
{
    const auto flag = [&](const char* name)
    { return diag::log::FetchOptional<bool>(logger, settings, name, "the system's"); };
    const auto count = [&](const char* name)
    { return diag::log::FetchOptional<std::uint32_t>(logger, settings, name, "the system's"); };
    return {
        .reuseAddress = flag("ReuseAddress"),
        .receiveBuffer = count("ReceiveBuffer"),
        .sendBuffer = count("SendBuffer"),
        .receiveLowWatermark = count("ReceiveLowWatermark"),
        .noDelay = flag("NoDelay"),
        .linger = count("Linger"),
        .keepAlive = flag("KeepAlive"),
    };
}

// The socket must be open already. The first option that the system refuses raises an error, and
// those after it are not set.
template <typename Socket>
void SetupIoObject(Socket& socket, const SocketOptions& options)
{
    Set<typename Socket::reuse_address>(socket, options.reuseAddress);
    Set<typename Socket::receive_buffer_size>(socket, options.receiveBuffer);
    Set<typename Socket::send_buffer_size>(socket, options.sendBuffer);
    Set<typename Socket::receive_low_watermark>(socket, options.receiveLowWatermark);
    Set<tcp::no_delay>(socket, options.noDelay);
    // This option takes a switch and a time together, so Set doesn't fit: 0 turns lingering off,
    // and 5 turns it on for five seconds.
    if (options.linger)
        socket.set_option(
            typename Socket::linger(*options.linger != 0, static_cast<std::uint16_t>(*options.linger)));
    Set<typename Socket::keep_alive>(socket, options.keepAlive);
}

template void SetupIoObject(tcp::socket& socket, const SocketOptions& options);
template void SetupIoObject(tcp::acceptor& acceptor, const SocketOptions& options);

} // namespace orvan::rt::comm::tcp
