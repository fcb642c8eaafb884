#include "runtime/model/communication/envelope.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/data/document.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::comm
{

TEST(Envelope, ARepeatedNodeCountsAsMissing)
{
    EXPECT_TRUE(HasException(Tree("Exception")));
    const TagTree twice = Tree("Exception{Name=x}, Exception{Name=x}, Content, Content");
    EXPECT_FALSE(HasException(twice));
    EXPECT_FALSE(HasContent(twice));
    EXPECT_EQ(DescribeException(twice), "Category=Unknown,Name=UnknownError,Message=\"Error message is not "
                                        "available.\"");
    EXPECT_EQ(DescribeException(Tree("Exception{Name=x, Message='a b', Category=Io}")),
              "Category=Io,Name=x,Message=\"a b\"");

    EXPECT_EQ(InnermostEndpoint(Tree("Relay=1{Relay=2{Relay=3{Slot}}}")), Tree("a=3{Slot}").at(0).tree);
    EXPECT_EQ(InnermostEndpoint(Tree("Relay=1, Relay=2")).Size(), 2u);
}

TEST(Envelope, AResponseGoesToTheSender)
{
    const TagTree request =
        Tree("LocalEndpoint=A{Slot=x, Channel=1{y}}, RemoteEndpoint=B{Slot=z}, Content=1, "
             "Token=t, Schedule{Priority=High}");
    TagTree reply = MakeResponse(request, "C");
    EXPECT_EQ(reply, Tree("LocalEndpoint=C, RemoteEndpoint=A{Slot=x, Channel=1{y}}, Token=t"));
    EXPECT_THROW(MakeResponse(Tree("RemoteEndpoint=B"), "C"), bits::ttree::NavigationError);

    try
    {
        ORVAN_RAISE(diag::IoError, "file opening failed");
    }
    catch (const diag::IoError&)
    {
        reply = SetException(std::move(reply));
        EXPECT_EQ(Text(Resolve(reply, Tag("Exception") / "Name")), "orvan::rt::diag::IoError");
        EXPECT_THROW(SetException(std::move(reply)), bits::ttree::NavigationError);
    }
}

} // namespace orvan::rt::comm
