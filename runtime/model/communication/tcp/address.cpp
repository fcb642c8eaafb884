#include "runtime/model/communication/tcp/address.hpp"

#include "runtime/bits/container/string/format.hpp"
#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::rt::comm::tcp
{

TagTree EndpointToAddress(const SocketAddress& socket)
{
    TagTree address;
    DocComposer{address}("TcpAddress", socket.address().to_string())("TcpPort", socket.port());
    return address;
}

SocketAddress AddressToEndpoint(const TagTree& address)
{
    const std::string_view host = Text(Resolve(address, "TcpAddress"));
    boost::system::error_code error;
    const auto parsed = boost::asio::ip::make_address(host, error);
    if (error)
        ORVAN_RAISE(bits::ttree::PayloadError, "invalid tcp address", diag::MakeSourceInfo(host));
    return {parsed, Fetch<std::uint16_t>(address, "TcpPort")};
}

std::string DescribeEndpoint(const SocketAddress& socket)
{
    const std::string host = socket.address().to_string();
    return bits::str::CoerceFmt("{}:{}", socket.address().is_v6() ? "[" + host + "]" : host, socket.port());
}

} // namespace orvan::rt::comm::tcp
