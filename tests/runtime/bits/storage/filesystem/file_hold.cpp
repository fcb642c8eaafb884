/*
 * Checks that HoldFile returns the file that is at the path, while another thread keeps removing
 * it.
 */
#include "runtime/bits/storage/filesystem/file_hold.hpp"

#include "tests/support/temporary_folder.hpp"

#include <gtest/gtest.h>

#include <thread>

namespace orvan::rt::bits::fs
{

TEST(HoldFile, HoldsWhatThePathLeadsToWhileOthersPurge)
{
    const testing::TemporaryFolder folder;
    const boost::filesystem::path path = folder / "log";
    const std::jthread purger(
        [&](const std::stop_token& end)
        {
            while (!end.stop_requested())
                RemoveUnlessHeld(path);
        });
    for (int count = 0; count < 5000; ++count)
    {
        const os::FileDescriptor hold = HoldFile(path);
        // A file purged between opening and holding would leave a descriptor that the path no
        // longer leads to.
        ASSERT_TRUE(hold.IsAt(path.c_str()));
    }
}

} // namespace orvan::rt::bits::fs
