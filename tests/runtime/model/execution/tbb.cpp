#include "runtime/model/execution/tbb.hpp"

#include "tests/support/tree.hpp"

#include <gtest/gtest.h>
#include <tbb/global_control.h>
#include <tbb/info.h>

namespace orvan::rt::exec
{

TEST(TbbController, LimitsTheThreadsWhileItLives)
{
    const auto getLimit = []
    { return tbb::global_control::active_value(tbb::global_control::max_allowed_parallelism); };
    const std::size_t processors = tbb::info::default_concurrency();
    const std::size_t before = getLimit();

    const struct
    {
        const char* configuration;
        std::size_t concurrency;
        std::size_t limit;
    } cases[] = {
        {"Threads=1", 1, 1},
        {"Threads=1000", processors, 1000},
        {"", processors, before},
        {"Threads=0", processors, before},
        {"Threads=-1", processors, before},
        {"Threads=-7", processors, before},
        {"Threads=2x", processors, before},
    };

    for (const auto& [configuration, concurrency, limit] : cases)
    {
        const auto controller = CreateTbbController(Tree(configuration));
        EXPECT_EQ(controller->GetConcurrency(), concurrency) << configuration;
        EXPECT_EQ(getLimit(), limit) << configuration;
    }
    EXPECT_EQ(getLimit(), before);
}

} // namespace orvan::rt::exec
