/*
 * Tests that an attached object finds its world through the level it was given, and forgets it
 * when the world is destroyed.
 */
#include "Source/Kelvor/system/world_object.hpp"

#include "engine/core/log.hpp"
#include "engine/object/class.hpp"

#include <gtest/gtest.h>

TEST(AttachedObject, FindsTheWorldOfWhatItWasGiven)
{
    int lines = 0;
    const FLogOutput output =
        std::exchange(GLogOutput, [&](const auto&, auto, std::string_view) { ++lines; });
    UWorld& world = UWorld::CreateWorld(EWorldType::Editor);
    UKelvorAttachedObject* const object = NewObject<UKelvorAttachedObject>();
    // Keeps the object through the collection that follows the end of the world.
    object->AddToRoot();
    EXPECT_EQ(object->GetWorld(), nullptr);
    CallFunction(object, "Setup", world.persistentLevel);
    EXPECT_EQ(object->GetWorld(), &world);
    world.DestroyWorld();
    CollectGarbage();
    EXPECT_EQ(object->GetWorld(), nullptr);
    EXPECT_EQ(lines, 0);
    // Only a Setup without an object is worth a line in the log.
    CallFunction(object, "Setup", nullptr);
    EXPECT_EQ(lines, 1);
    GLogOutput = output;
    object->RemoveFromRoot();
    CollectGarbage();
}
