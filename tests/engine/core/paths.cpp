/*
 * Checks that an extension is what follows the last dot of the last path element, so the dot in a
 * folder such as A.B doesn't count.
 */
#include "engine/core/paths.hpp"

#include <gtest/gtest.h>

TEST(Paths, TakeTheLastElementsExtension)
{
    const struct
    {
        const char* path;
        const char* extension;
        const char* removed;
        const char* changed;
    } cases[] = {
        {"/Game/A.B/T_Rock.T_Rock", "T_Rock", "/Game/A.B/T_Rock", "/Game/A.B/T_Rock.png"},
        {"C:\\A.B\\picture.exr", "exr", "C:\\A.B\\picture", "C:\\A.B\\picture.png"},
        {"/Game/A.B/Rock", "", "/Game/A.B/Rock", "/Game/A.B/Rock"},
        {"a.tar.gz", "gz", "a.tar", "a.tar.png"},
        {"", "", "", ""},
    };

    for (const auto& [path, extension, removed, changed] : cases)
    {
        EXPECT_EQ(ToConstString(FPaths::GetExtension(path)), extension);
        EXPECT_EQ(ToConstString(FPaths::ChangeExtension(path, "")), removed);
        // A path without an extension stays as it is; ChangeExtension replaces one but doesn't add
        // one.
        EXPECT_EQ(ToConstString(FPaths::ChangeExtension(path, "png")), changed);
    }
}
