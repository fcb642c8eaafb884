#include "runtime/model/execution/proactor.hpp"

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <gtest/gtest.h>

#include <chrono>
#include <stdexcept>
#include <thread>

namespace orvan::rt::exec
{

using namespace std::chrono_literals;

namespace
{

constexpr auto kForever = std::chrono::nanoseconds::max();

/// A proactor that always has something to wait for.
class ProactorTest : public ::testing::Test
{
protected:
    ProactorTest()
    {
        proactor_->Schedule(kForever, [] {});
    }

    void Post(std::function<void()> handler)
    {
        boost::asio::post(proactor_->GetContext(), std::move(handler));
    }

    std::unique_ptr<Proactor> proactor_ = CreateProactor();
};

} // namespace

TEST(Proactor, WithoutWorkIsStoppedForGood)
{
    for (const PollMode mode : {PollMode::NonBlocking, PollMode::Blocking})
    {
        const std::unique_ptr<Proactor> proactor = CreateProactor();
        EXPECT_EQ(proactor->Poll(mode), PollStatus::Stopped);
        proactor->Schedule(0ns, [] { FAIL(); });
        EXPECT_EQ(proactor->Poll(mode, 1), PollStatus::Stopped);
    }
}

TEST_F(ProactorTest, TellsWhetherWorkIsLeft)
{
    int calls = 0;
    for (int i = 0; i < 5; ++i)
        Post([&] { ++calls; });

    EXPECT_EQ(proactor_->Poll(PollMode::NonBlocking, 0), PollStatus::MoreWork);
    EXPECT_EQ(calls, 0);
    EXPECT_EQ(proactor_->Poll(PollMode::NonBlocking, 1), PollStatus::MoreWork);
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(proactor_->Poll(PollMode::Blocking, 2), PollStatus::MoreWork);
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(proactor_->Poll(PollMode::NonBlocking, std::nullopt, 0ns), PollStatus::Idle);
    EXPECT_EQ(calls, 5);
    EXPECT_EQ(proactor_->Poll(PollMode::NonBlocking, 1), PollStatus::Idle);
    EXPECT_EQ(proactor_->Poll(PollMode::Blocking, 1, 1ms), PollStatus::MoreWork);
    EXPECT_EQ(proactor_->Poll(PollMode::Blocking, std::nullopt, 1ms), PollStatus::MoreWork);
}

TEST_F(ProactorTest, EndsABlockingPollWithItsBudget)
{
    int calls = 0;
    std::function<void()> repeat = [&]
    {
        ++calls;
        std::this_thread::sleep_for(1ms);
        Post(repeat);
    };
    Post(repeat);
    EXPECT_EQ(proactor_->Poll(PollMode::Blocking, 1000, 1ms), PollStatus::MoreWork);
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(proactor_->Poll(PollMode::Blocking, std::nullopt, 1ms), PollStatus::MoreWork);
    EXPECT_EQ(calls, 2);
}

TEST_F(ProactorTest, RunsWhatAHandlerSchedulesInALaterPoll)
{
    int calls = 0;
    std::function<void()> retry = [&]
    {
        ++calls;
        proactor_->Schedule(0ns, retry);
    };
    proactor_->Schedule(-1s, retry);
    EXPECT_EQ(calls, 0);
    EXPECT_EQ(proactor_->Poll(PollMode::NonBlocking), PollStatus::Idle);
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(proactor_->Poll(PollMode::NonBlocking, 10), PollStatus::Idle);
    EXPECT_EQ(calls, 2);

    // A blocking poll waits for what its own handlers schedule.
    EXPECT_EQ(proactor_->Poll(PollMode::Blocking, 10), PollStatus::MoreWork);
    EXPECT_EQ(calls, 12);
}

TEST(Proactor, WaitsForAScheduledHandlerThatIsItsOnlyWork)
{
    const std::unique_ptr<Proactor> proactor = CreateProactor();
    bool isDone = false;
    proactor->Schedule(0ns, [&] { proactor->Schedule(1ms, [&] { isDone = true; }); });
    while (proactor->Poll(PollMode::NonBlocking) != PollStatus::Stopped)
        std::this_thread::yield();
    EXPECT_TRUE(isDone);
}

TEST_F(ProactorTest, CanBeStoppedFromAnotherThread)
{
    std::thread other;
    Post([&] { other = std::thread([&] { proactor_->Stop(); }); });
    EXPECT_EQ(proactor_->Poll(PollMode::Blocking), PollStatus::Stopped);
    other.join();
    EXPECT_EQ(proactor_->Poll(PollMode::NonBlocking, 0), PollStatus::Stopped);
}

TEST_F(ProactorTest, GoesOnAfterAHandlerHasThrown)
{
    bool isDone = false;
    Post([] { throw std::runtime_error("lost"); });
    Post([&] { isDone = true; });
    EXPECT_THROW(proactor_->Poll(PollMode::NonBlocking), std::runtime_error);
    EXPECT_EQ(proactor_->Poll(PollMode::NonBlocking), PollStatus::Idle);
    EXPECT_TRUE(isDone);
}

TEST_F(ProactorTest, MayBeDestroyedByAHandler)
{
    for (const PollMode mode : {PollMode::NonBlocking, PollMode::Blocking})
    {
        for (const std::optional<std::uint32_t> limit : {std::optional<std::uint32_t>(), {5}})
        {
            for (const bool closes : {false, true})
            {
                const auto pending = std::make_shared<bool>();
                proactor_ = CreateProactor();
                proactor_->Schedule(1h, [pending] {});
                Post(
                    [&]
                    {
                        proactor_->Schedule(0ns, [pending] { *pending = true; });
                        if (closes)
                            proactor_->Close();
                        proactor_.reset();
                    });
                EXPECT_EQ(proactor_->Poll(mode, limit), PollStatus::Stopped);
                EXPECT_FALSE(*pending);
                EXPECT_EQ(pending.use_count(), 1);
            }
        }
    }
}

TEST_F(ProactorTest, RunsOnlyWhatHasCompletedWhenItIsClosed)
{
    const auto pending = std::make_shared<bool>();
    int calls = 0;
    std::function<void()> repeat = [&]
    {
        ++calls;
        Post(repeat);
    };
    proactor_->Schedule(1h, [pending] { *pending = true; });
    Post(repeat);
    proactor_->Stop();
    proactor_->Close();
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(proactor_->Poll(PollMode::Blocking), PollStatus::Stopped);

    proactor_.reset();
    EXPECT_FALSE(*pending);
    EXPECT_EQ(pending.use_count(), 1);
}

} // namespace orvan::rt::exec
