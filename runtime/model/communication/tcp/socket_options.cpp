#include "runtime/model/communication/tcp/socket_options.hpp"

#include "runtime/model/data/document.hpp"

#include <boost/asio/ip/tcp.hpp>
#include <climits>

#include <algorithm>

namespace orvan::rt::comm::tcp
{

using boost::asio::ip::tcp;

namespace
{

template <typename Option, typename Socket>
void SetFlag(Socket& socket, const TagTree& settings, const char* name)
{
    if (const std::optional<bool> value = FetchOptional<bool>(settings, name))
        socket.set_option(Option(*value));
}

template <typename Option, typename Socket>
void SetCount(Socket& socket, const TagTree& settings, const char* name)
{
    if (const std::optional<std::uint32_t> value = FetchOptional<std::uint32_t>(settings, name))
        socket.set_option(Option(static_cast<int>(std::min<std::uint32_t>(*value, INT_MAX))));
}

} // namespace

template <typename Socket>
void SetupIoObject(Socket& socket, const TagTree& settings)
{
    SetFlag<typename Socket::reuse_address>(socket, settings, "ReuseAddress");
    SetCount<typename Socket::receive_buffer_size>(socket, settings, "ReceiveBuffer");
    SetCount<typename Socket::send_buffer_size>(socket, settings, "SendBuffer");
    SetCount<typename Socket::receive_low_watermark>(socket, settings, "ReceiveLowWatermark");
    SetFlag<tcp::no_delay>(socket, settings, "NoDelay");
    if (const std::optional<std::uint32_t> seconds = FetchOptional<std::uint32_t>(settings, "Linger"))
        socket.set_option(typename Socket::linger(*seconds != 0, static_cast<std::uint16_t>(*seconds)));
    SetFlag<typename Socket::keep_alive>(socket, settings, "KeepAlive");
}

template void SetupIoObject(tcp::socket& socket, const TagTree& settings);
template void SetupIoObject(tcp::acceptor& acceptor, const TagTree& settings);

} // namespace orvan::rt::comm::tcp
