/*
 * Tests that a viewport client tells its delegates of input before the game may use it. Delegates
 * and game write into one string, so that their order and the values passed on can be read from
 * it.
 */
#include "Source/Kelvor/system/viewport.hpp"

#include <gtest/gtest.h>

TEST(ViewportClient, TellsOfInputBeforeTheGameTakesIt)
{
    std::string log;
    UKelvorViewportClient* const client = NewObject<UKelvorViewportClient>();
    client->OnInputChar.Add([&](FViewport*, std::int32_t controller, TCHAR character)
                            { log += std::to_string(controller) + static_cast<char>(character); });
    // The digits tell the values apart: 4 * 10 + 5 gives 45 here, and 7 * 100 + 8 * 10 + 9 gives
    // 789 for the touch.
    client->OnInputMotion.Add([&](FViewport*, std::int32_t, const FVector& tilt, const FVector&,
                                  const FVector&, const FVector& acceleration)
                              { log += std::to_string(static_cast<int>(tilt.x * 10 + acceleration.z)); });
    client->OnInputTouch.Add([&](FViewport*, std::int32_t, std::uint32_t handle, ETouchType::Type,
                                 const FVector2D&, float, FDateTime time, std::uint32_t touchpad)
                             { log += std::to_string(handle * 100 + time.GetTicks() * 10 + touchpad); });
    const auto enter = [&]
    {
        bool isUsed = client->InputChar(nullptr, 2, u'x');
        isUsed &= client->InputMotion(nullptr, 0, {4, 0, 0}, {}, {}, {0, 0, 5});
        isUsed &= client->InputTouch(nullptr, 0, 7, ETouchType::Moved, {}, 1, FDateTime(8), 9);
        return isUsed;
    };
    EXPECT_FALSE(enter());
    EXPECT_EQ(log, "2x45789");

    log.clear();
    client->useInput = [&]
    {
        log += '!';
        return true;
    };
    EXPECT_TRUE(enter());
    EXPECT_EQ(log, "2x!45!789!");

    log.clear();
    // This silences the delegates only; the game is still asked for all three inputs.
    client->ignoresInput = true;
    EXPECT_TRUE(enter());
    EXPECT_EQ(log, "!!!");
}
