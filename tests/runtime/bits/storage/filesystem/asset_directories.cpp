/*
 * Checks that the store and var directories, and their local counterparts, lie below the parents
 * that the configuration names.
 */
#include "runtime/bits/storage/filesystem/asset_directories.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::bits::fs
{

TEST(AssetDirectories, LieBelowTheConfiguredParents)
{
    const TagTree configuration = Tree("Runtime{Filesystem{AssetsDirectory=/assets{"
                                       "StoreParentDirectory=%TMP%, LocalStoreParentDirectory=/local}}}");
    // The expected path goes through CoercePath as well, so the test does not depend on what %TMP%
    // stands for.
    EXPECT_EQ(GetStoreDirectory(configuration), CoercePath("%TMP%/store"));
    EXPECT_EQ(GetVarDirectory(configuration), CoercePath("%TMP%/var"));
    EXPECT_EQ(GetLocalStoreDirectory(configuration), "/local/store");
    EXPECT_EQ(GetLocalVarDirectory(configuration), "/local/var");

    // A missing parent is an error and not replaced by a default.
    EXPECT_THROW(GetVarDirectory(Tree("Runtime{Filesystem{AssetsDirectory=/assets}}")),
                 ttree::NavigationError);
}

} // namespace orvan::rt::bits::fs
