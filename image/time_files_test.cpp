/*
 * Puts eight bytes through the installed hooks and gets them back in the test kernel; a get must
 * fail before the put, and also when it asks for 4 of the 8.
 */
#include "image/time_files.h"

#include <gtest/gtest.h>

#include "core/kernel/testing.h"
#include "core/services/time/time.h"
#include "platform/flash/testing.h"

namespace {

TEST(TimeFiles, KeepWhatIsPut) {
    testing_flash::Folder folder;
    time_files_install();
    testing_kernel::run([] {
        constexpr char kPath[] = "/nvm/alpha/item_file/time/ats_1";
        std::uint64_t offset = 7;
        EXPECT_NE(time_outlet.get_file(kPath, &offset, sizeof offset), 0);
        EXPECT_EQ(time_outlet.put_file(kPath, &offset, sizeof offset), 0);
        // Cleared, so that the 7 can come only from the file.
        offset = 0;
        EXPECT_EQ(time_outlet.get_file(kPath, &offset, sizeof offset), 0);
        EXPECT_EQ(offset, 7u);
        EXPECT_NE(time_outlet.get_file(kPath, &offset, 4), 0);
    });
}

}  // namespace
