#include "runtime/model/communication/tcp/address.hpp"

#include "runtime/bits/container/string/format.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::rt::comm::tcp
{

TagTree EndpointToAddress(const boost::asio::ip::tcp::endpoint& endpoint)
{
    TagTree address;
    DocComposer{address}("TcpAddress", endpoint.address().to_string())("TcpPort", endpoint.port());
    return address;
}

boost::asio::ip::tcp::endpoint AddressToEndpoint(const TagTree& address)
{
    const std::string_view host = Text(Resolve(address, "TcpAddress"));
    return {boost::asio::ip::make_address(host), Fetch<std::uint16_t>(address, "TcpPort")};
}

std::string DescribeEndpoint(const boost::asio::ip::tcp::endpoint& endpoint)
{
    const std::string host = endpoint.address().to_string();
    return bits::str::CoerceFmt("{}:{}", endpoint.address().is_v6() ? "[" + host + "]" : host,
                                endpoint.port());
}

} // namespace orvan::rt::comm::tcp
