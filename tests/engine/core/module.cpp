/*
 * Checks that the first load under a name creates and starts a module, and that later loads return
 * that same object or throw if it has another type.
 */
#include "engine/core/module.hpp"

#include <gtest/gtest.h>

namespace
{

struct CountingModule : IModuleInterface
{
    int starts = 0;

    void StartupModule() override { ++starts; }
};

struct OtherModule : IModuleInterface
{
};

} // namespace

TEST(Module, StartsOnce)
{
    auto& module = FModuleManager::LoadModuleChecked<CountingModule>("Counting");
    EXPECT_EQ(&FModuleManager::LoadModuleChecked<CountingModule>("Counting"), &module);
    EXPECT_EQ(module.starts, 1);
    EXPECT_THROW(FModuleManager::LoadModuleChecked<OtherModule>("Counting"), std::bad_cast);
    // Ends the reference above, so it comes last.
    FModuleManager::modules.erase("Counting");
}
