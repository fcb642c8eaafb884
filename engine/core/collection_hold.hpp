#pragma once

/// Puts collections of objects off while it lives, on the game thread.
class FCollectionHold
{
public:
    FCollectionHold() { ++depth_; }

    ~FCollectionHold() { --depth_; }

    FCollectionHold(const FCollectionHold&) = delete;
    FCollectionHold& operator=(const FCollectionHold&) = delete;

    static bool IsHeld() { return depth_ > 0; }

private:
    inline static int depth_ = 0;
};
