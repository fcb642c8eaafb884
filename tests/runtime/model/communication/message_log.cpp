#include "runtime/bits/os/scoped_change.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/data/serializer.hpp"
#include "tests/support/router.hpp"
#include "tests/support/temporary_folder.hpp"

#include <gmock/gmock.h>

namespace orvan::rt::comm
{

namespace
{

using ::testing::Contains;
using testing::Receiver;
using testing::RouterFixture;
using ::testing::StartsWith;
using testing::TemporaryFolder;

/// The contents of the messages that a router logs with one filter, of all that are sent here.
std::string Log(const std::string& filter)
{
    const TemporaryFolder folder;
    RouterFixture process("Logging{Format=Json, Directory='" + folder.Path().string() +
                          "/new/folder', Filters{" + filter + "}}");
    const auto serializer = CreateDocSerializer();
    Register(process.objects, serializer.get());
    Receiver receiver;
    process.router->Connect("A", receiver);
    process.router->Connect("B", receiver);
    for (const char* message :
         {"LocalEndpoint=A, RemoteEndpoint=B, Id=1, Content",
          "LocalEndpoint=A, RemoteEndpoint=B.x, Id=2, Content",
          "LocalEndpoint=B, RemoteEndpoint=A, Id=3, Content",
          "LocalEndpoint=A, RemoteEndpoint=B, Id=4, Exception", "LocalEndpoint=A, RemoteEndpoint=B, Id=5",
          "LocalEndpoint=A, RemoteEndpoint=B, Id=6, Schedule{Deadline{Seconds=-1}}"})
        process.Send(message);
    process.router->Dispatch();
    EXPECT_EQ(receiver.Take().size(), 5u);

    std::string logged;
    for (int number = 1;; ++number)
    {
        const auto file = folder / ("new/folder/router-" + std::to_string(number) + ".tjn");
        if (!exists(file))
            return logged;
        logged += Text(Resolve(serializer->Load(file), "Id"));
    }
}

} // namespace

TEST(MessageLog, WritesWhatAFilterWants)
{
    const struct
    {
        const char* filters;
        const char* expected;
    } cases[] = {
        {"x{Route=B, Inbound=true, Contentful=true}", "1"},
        {"x{Route=B, Outbound=true, Contentful=true}", "3"},
        {"x{Route=B, Inbound=true, Exceptional=true}", "4"},
        {"x{Route=B, Inbound=true, Empty=true}", "1456"},
        {"x{Route=B, Inbound=true, Outbound=true, Empty=true, Expired=false}", "1345"},
        {"x{Route=B, Inbound=true, Empty=true, Expired=False}", "1456"},
        {"x{Route=B, Inbound=true}", ""},
        {"x{Route=B, Inbound=true, Contentful=true}, {Route=A, Outbound=true, Contentful=true}", "12"},
    };

    for (const auto& [filters, expected] : cases)
        EXPECT_EQ(Log(filters), expected) << filters;
}

TEST(MessageLog, WritesToTheCurrentFolderWithoutAnother)
{
    const TemporaryFolder folder;
    const bits::os::ScopedChange back([former = boost::filesystem::current_path()] { current_path(former); });
    current_path(folder.Path());
    RouterFixture process("Logging{Directory='', Filters{x{Route=A, Inbound=true, Empty=true}}}");
    const auto serializer = CreateDocSerializer();
    Register(process.objects, serializer.get());
    process.Send("LocalEndpoint=A, RemoteEndpoint=A");
    process.router->Dispatch();
    EXPECT_TRUE(exists(folder / "router-1.tyn"));
}

TEST(MessageLog, DeliversWhatItCannotWrite)
{
    const TemporaryFolder folder;
    folder.Write("file", "");
    RouterFixture process("Logging{Directory='" + folder.Path().string() +
                          "/file', Filters{x{Route=A, Inbound=true, Empty=true}}}");
    Receiver receiver;
    process.router->Connect("A", receiver);
    process.Send("LocalEndpoint=A, RemoteEndpoint=A");
    process.router->Dispatch();
    EXPECT_EQ(receiver.Take().size(), 1u);
    EXPECT_THAT(process.log.Take(), Contains(StartsWith("ERROR Runtime.Communication.Router: ")));
    EXPECT_THROW(CreateRouter(process.objects, Tree("Logging{Format=Toml}")), diag::CastError);
}

} // namespace orvan::rt::comm
