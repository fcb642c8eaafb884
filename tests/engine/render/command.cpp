/*
 * Tests the queue that carries commands to the render thread: their order, the thread they run on,
 * pausing, flushing, and use while the process exits. Two global FRenderCommand objects enqueue
 * lambdas that append letters to the fixture's string, so that string shows what has run and in
 * which order. It has no lock, so the tests read it after a flush, while the queue is paused, or
 * from inside a command. The fixture's destructor puts the global state of FRenderThread back for
 * the next test.
 */
#include "engine/render/command.hpp"

#include "engine/object/object.hpp"

#include <gtest/gtest.h>

#include <cstdlib>
#include <iostream>
#include <string>
#include <thread>

namespace
{

FRenderCommand write("Write");
FRenderCommand other("Other");

class RenderThread : public testing::Test
{
protected:
    ~RenderThread() override
    {
        FRenderThread::Resume();
        FRenderThread::SetThreaded(true);
        FRenderThread::onCommand = nullptr;
    }

    void Write(char letter)
    {
        write.Enqueue([this, letter](FRHICommandList&) { text += letter; });
    }

    std::string text;
};

TEST_F(RenderThread, RunsCommandsInOrder)
{
    std::string names;
    FRenderThread::onCommand = [&](const char* name) { names += name; };
    std::thread::id thread;
    Write('a');
    other.Enqueue(
        [&](FRHICommandList&)
        {
            thread = std::this_thread::get_id();
            Write('b'); // at once
            text += 'c';
        });
    Write('d');
    FRenderThread::Flush();
    EXPECT_EQ(text, "abcd");
    // The nested Write is reported before Other, which shows that the callback comes after a
    // command has finished: 'a', then 'b' inside Other, then Other itself, then 'd'.
    EXPECT_EQ(names, "WriteWriteOtherWrite");
    EXPECT_NE(thread, std::this_thread::get_id());
}

TEST_F(RenderThread, StaysPausedButForAFlush)
{
    FRenderThread::Pause();
    for (int i = 0; i < 10000; ++i)
        Write('a');
    FRenderThread::EndFrame();
    FRenderThread::EndFrame();
    CollectGarbage(); // flushes
    EXPECT_EQ(text.size(), 10000u);
    Write('b');
    EXPECT_EQ(text.back(), 'a') << "it is still paused";
    FRenderThread::Resume();
    FRenderThread::Flush();
    EXPECT_EQ(text.back(), 'b');
}

TEST_F(RenderThread, RunsAtOnceWithoutAThread)
{
    FStat::EndFrame();
    Write('a');
    FRenderThread::SetThreaded(false);
    const std::thread::id here = std::this_thread::get_id();
    write.Enqueue(
        [&](FRHICommandList&)
        {
            EXPECT_EQ(std::this_thread::get_id(), here);
            // Switching the thread off must first run what was queued, so 'a' is already there.
            EXPECT_EQ(text, "a");
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        });
    FStat::EndFrame();
    EXPECT_GE(write.GetStatistic().GetLastFrame(), 10000);
    EXPECT_EQ(write.GetStatistic().GetGroup().name, std::string("Render Thread Commands"));
}

TEST(RenderThreadDeathTest, LetsOthersEndAfterIt)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");

    struct FLate
    {
        ~FLate()
        {
            write.Enqueue([](FRHICommandList&) { std::cerr << "drawn"; });
            CollectGarbage();
        }
    };

    const auto end = []
    {
        // Statics are destroyed in reverse order of construction. This one exists before the
        // thread starts, so its destructor runs after those of statics that the start constructs.
        static FLate late;
        write.Enqueue([](FRHICommandList&) {}); // starts the thread
        std::exit(0);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "drawn");
}

} // namespace
