/*
 * Checks how errors behave once thrown: which handlers catch them, whether their details survive
 * the way to another thread, and what text describes them. FailDeepInside raises a QueryError with
 * a phrase, a query and a position, and IsCaughtAs tells whether a handler for a given type
 * receives it. Descriptions are requested inside a handler, while the exception is still current.
 */
#include "runtime/bits/container/ttree/error.hpp"

#include <boost/exception_ptr.hpp>
#include <gtest/gtest.h>

#include <thread>

namespace orvan::rt
{

namespace
{

[[noreturn]] void FailDeepInside()
{
    ORVAN_RAISE(bits::ttree::QueryError, "closing bracket expected",
                bits::ttree::QueryInfo(const_string::Copy("a[1")), diag::PositionInfo(3));
}

// The catch-all turns a mismatch into false, so that the exception does not leave the function. No
// return is needed after the call, as it cannot come back normally.
template <typename Base>
bool IsCaughtAs()
{
    try
    {
        FailDeepInside();
    }
    catch (const Base&)
    {
        return true;
    }
    catch (...)
    {
        return false;
    }
}

} // namespace

TEST(Error, IsCaughtByEachOfItsFamilies)
{
    // A handler for a base class matches only if that base is unambiguous. If the error inherited
    // std::exception twice without virtual inheritance, the handler for it would be passed over.
    EXPECT_TRUE(IsCaughtAs<bits::ttree::QueryError>());
    EXPECT_TRUE(IsCaughtAs<bits::ttree::NavigationError>());
    EXPECT_TRUE(IsCaughtAs<bits::ttree::AccessError>());
    EXPECT_TRUE(IsCaughtAs<diag::ArgumentError>());
    EXPECT_TRUE(IsCaughtAs<diag::ValueError>());
    EXPECT_TRUE(IsCaughtAs<diag::LogicError>());
    EXPECT_TRUE(IsCaughtAs<diag::Error>());
    EXPECT_TRUE(IsCaughtAs<boost::exception>());
    EXPECT_TRUE(IsCaughtAs<std::logic_error>());
    EXPECT_TRUE(IsCaughtAs<std::exception>());
    EXPECT_FALSE(IsCaughtAs<diag::RuntimeError>());
}

TEST(Error, FatalErrorsPassHandlersForStandardExceptions)
{
    // The inner handler would swallow the error if it derived from std::exception, and
    // EXPECT_THROW would then see nothing.
    EXPECT_THROW(
        {
            try
            {
                diag::ThrowError(diag::PureCallError());
            }
            catch (const std::exception&)
            {
            }
        },
        diag::FatalError);
}

TEST(Error, CrossesThreadsWithAllItsDetails)
{
    boost::exception_ptr captured;
    // An exception that left the thread's function would end the program, so it is captured there.
    // The join comes before captured is read, which rules out a race.
    std::thread(
        [&]
        {
            try
            {
                FailDeepInside();
            }
            catch (...)
            {
                captured = boost::current_exception();
            }
        })
        .join();

    try
    {
        boost::rethrow_exception(captured);
    }
    catch (const bits::ttree::QueryError& error)
    {
        // The text of what() names the broad kind alone; the details are looked up by type, and
        // one that was not attached gives a null pointer.
        EXPECT_STREQ(error.what(), "logic error");
        EXPECT_EQ(*boost::get_error_info<diag::PhraseInfo>(error), "closing bracket expected");
        EXPECT_EQ(*boost::get_error_info<bits::ttree::QueryInfo>(error), "a[1");
        EXPECT_EQ(*boost::get_error_info<diag::PositionInfo>(error), 3);
        EXPECT_EQ(boost::get_error_info<diag::SizeInfo>(error), nullptr);

        const std::string text = diag::DescribeCurrentException();
        // Searching backwards from position 0 can match just the start of the text, where the
        // place of the raise must stand.
        EXPECT_EQ(text.rfind("tests/runtime/bits/error/error.cpp(", 0), 0u) << text;
        EXPECT_NE(text.find("Throw in function "), std::string::npos) << text;
        EXPECT_NE(text.find("\nstd::exception::what: logic error\n"), std::string::npos) << text;
        EXPECT_NE(text.find("QueryInfoTag*] = a[1\n"), std::string::npos) << text;
    }
}

TEST(Error, DescribesWhatIsNoError)
{
    try
    {
        throw 5;
    }
    catch (...)
    {
        EXPECT_EQ(diag::DescribeCurrentException(), "No diagnostic information available.");
    }
    try
    {
        throw std::length_error("too long");
    }
    catch (...)
    {
        EXPECT_EQ(diag::DescribeCurrentException(),
                  "Dynamic exception type: std::length_error\nstd::exception::what: too long\n");
    }
}

} // namespace orvan::rt
