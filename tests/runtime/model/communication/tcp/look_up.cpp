#include "runtime/bits/os/scoped_change.hpp"
#include "tests/support/gateway.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <dlfcn.h>
#include <netdb.h>
#include <pthread.h>

namespace
{

std::atomic<bool> isSilent = true;

} // namespace

/// The system's function, but that nobody answers for one host.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** result)
{
    if (host && std::string_view(host) == "silent.test")
    {
        isSilent.wait(true);
        return EAI_FAIL;
    }
    static const auto system = reinterpret_cast<decltype(&::getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
    return system(host, service, hints, result);
}

namespace orvan::rt::comm::tcp
{

TEST(TcpLookUp, ASilentNameServerHoldsUpNobodyElse)
{
    testing::LogCapture log;
    {
        testing::GatewayProcess process(log);
        process.Start(
            Tree("Peers{{Resolver{Hostname=silent.test, Port=1}, Connection{Authority=a, ResourceName=b}}, "
                 "{Resolver{Hostname=localhost, Port=1}, Connection{Authority=a, ResourceName=b}}}"));
        EXPECT_TRUE(testing::RunUntil(
            [&] { return testing::HasLogged(log, "Query resolved (Query=localhost:1)"); }, {&process}));
        process.gateway.reset();
        EXPECT_TRUE(testing::HasLogged(log, "(ResolutionsNum=1)"));
    }
    isSilent = false;
    isSilent.notify_all();
}

TEST(TcpLookUp, IsTriedAgainWhenThereIsNoThreadForIt)
{
    testing::LogCapture log;
    testing::GatewayProcess process(log);
    process.Start(
        Tree("Peers{{Resolver{Hostname=localhost, Port=1}, Connection{Authority=a, ResourceName=b}}}"));
    {
        pthread_attr_t usual;
        ::pthread_getattr_default_np(&usual);
        pthread_attr_t impossible = usual;
        ::pthread_attr_setstacksize(&impossible, std::size_t{1} << 47);
        const bits::os::ScopedChange back([&] { ::pthread_setattr_default_np(&usual); });
        ASSERT_EQ(::pthread_setattr_default_np(&impossible), 0);
        EXPECT_TRUE(
            testing::RunUntil([&] { return testing::HasLogged(log, "Query is not resolved"); }, {&process}));
    }
    EXPECT_TRUE(testing::RunUntil([&] { return testing::HasLogged(log, "Query resolved"); }, {&process}));
}

} // namespace orvan::rt::comm::tcp
