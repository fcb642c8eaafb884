// What the system says of sockets, and what it is told.

#include "runtime/model/communication/tcp/error_class.hpp"
#include "runtime/model/communication/tcp/socket_options.hpp"
#include "tests/support/tree.hpp"

#include <boost/asio/ip/tcp.hpp>
#include <gtest/gtest.h>

#include <cerrno>

namespace orvan::rt::comm::tcp
{

namespace asio = boost::asio;

TEST(TcpErrorClass, DependsOnTheCategory)
{
    const auto system = [](int code)
    { return boost::system::error_code(code, boost::system::system_category()); };
    EXPECT_EQ(Classify(asio::error::eof), ErrorClass::Disconnected);
    EXPECT_EQ(Classify(system(asio::error::eof)), ErrorClass::Other);
    EXPECT_EQ(Classify(system(ECONNRESET)), ErrorClass::Disconnected);
    EXPECT_EQ(Classify(system(EMFILE)), ErrorClass::Unavailable);
    EXPECT_EQ(Classify(system(EADDRNOTAVAIL)), ErrorClass::Unavailable);
    EXPECT_EQ(Classify(system(ECANCELED)), ErrorClass::Aborted);
    EXPECT_EQ(Classify(asio::error::host_not_found_try_again), ErrorClass::Transient);
    EXPECT_EQ(Classify(asio::error::host_not_found), ErrorClass::Other);
}

TEST(TcpSocketOptions, AreAppliedWhereTheyAreValid)
{
    asio::io_context context;
    asio::ip::tcp::socket socket(context, asio::ip::tcp::v4());
    const auto setup = [&](std::string_view settings)
    { SetupIoObject(socket, ReadSocketOptions(Tree(settings))); };
    setup("ReuseAddress=true, ReceiveBuffer=10000, SendBuffer=-1, ReceiveLowWatermark=5, "
          "SendLowWatermark=1, NoDelay=True, Linger=7, KeepAlive=true, LoopbackFastPath=true");
    const auto get = [&](auto option)
    {
        socket.get_option(option);
        return option;
    };
    EXPECT_TRUE(get(asio::socket_base::reuse_address()).value());
    EXPECT_EQ(get(asio::socket_base::receive_buffer_size()).value(), 10000);
    EXPECT_EQ(get(asio::socket_base::receive_low_watermark()).value(), 5);
    EXPECT_FALSE(get(asio::ip::tcp::no_delay()).value());
    EXPECT_EQ(get(asio::socket_base::linger()).timeout(), 7);
    EXPECT_TRUE(get(asio::socket_base::keep_alive()).value());

    setup("Linger=0");
    EXPECT_FALSE(get(asio::socket_base::linger()).enabled());
    socket.close();
    EXPECT_THROW(setup("NoDelay=true"), boost::system::system_error);
}

} // namespace orvan::rt::comm::tcp
