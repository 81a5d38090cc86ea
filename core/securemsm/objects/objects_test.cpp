/*
 * Checks the object table by counting references: `count` is the invoke function of every object
 * here, so the balance shows whether each retain has its release. The tests cover the shares of
 * modules and firmware, ownership and ids out of range, and the last user's leave.
 */
#include "core/securemsm/objects/objects.h"

#include <gtest/gtest.h>

#include "core/kernel/testing.h"

namespace {

int references;

// Whatever is not a retain counts as a release.
std::int32_t count(void*, std::uint32_t op, trix_arg*, trix_counts) {
    references += op == kTrixRetain ? 1 : -1;
    return 0;
}

TEST(DriverObjects, The65thIsRefusedAndModulesLeaveRoomForTheFirmware) {
    testing_kernel::run([] {
        ASSERT_EQ(drv_obj_table_init(), 0);
        std::int32_t id;
        for (int i = 0; i < 64; ++i) {
            // A module gets twelve, the last eight of 48 only one that has none, then nobody.
            if (const int refused = i == 12 ? 1 : i == 40 ? 4 : i == 48 ? 99 : 0) {
                // Owner 1 is refused a thirteenth entry, owner 4 a fifth because it is no
                // newcomer, and owner 99 because modules hold all 48.
                EXPECT_EQ(drv_obj_open(count, nullptr, refused, &id), -93);
            }
            // Owners 1 to 3 get twelve each and owner 4 gets four. Then come eight newcomers, 40
            // to 47, and the firmware takes the last 16.
            const int owner = i < 40 ? 1 + i / 12 : i < 48 ? i : 0;
            ASSERT_EQ(drv_obj_open(count, nullptr, owner, &id), 0);
            EXPECT_EQ(id, 100 + i);
        }
        EXPECT_EQ(drv_obj_open(count, nullptr, 0, &id), -93);
        EXPECT_EQ(references, 64);
    });
}

TEST(DriverObjects, OnlyItsOwnerClosesAnEntry) {
    testing_kernel::run([] {
        ASSERT_EQ(drv_obj_table_init(), 0);
        std::int32_t id;
        ASSERT_EQ(drv_obj_open(count, nullptr, 7, &id), 0);
        EXPECT_EQ(drv_obj_close(id, 0), 1);
        EXPECT_FALSE(drv_obj_of(8, id));
        EXPECT_TRUE(drv_obj_of(7, id));
        EXPECT_EQ(drv_obj_close(id, 7), 0);
        // Also shows that the refused lookup for owner 8 kept no reference.
        EXPECT_EQ(references, 0);
        trix_object object;
        // The closed id, the neighbours of 100 to 163, and negative numbers.
        for (const std::int32_t wrong : {id, 99, 164, -1, INT32_MIN}) {
            EXPECT_EQ(drv_obj_recover(wrong, &object), -92);
        }
    });
}

TEST(DriverObjects, TheLastUserReleasesWhatIsLeft) {
    testing_kernel::run([] {
        ASSERT_EQ(drv_obj_table_init(), 0);
        ASSERT_EQ(drv_obj_table_init(), 0);
        std::int32_t id;
        ASSERT_EQ(drv_obj_open(count, nullptr, 0, &id), 0);
        drv_obj_table_deinit();
        EXPECT_EQ(references, 1);
        drv_obj_table_deinit();
        EXPECT_EQ(references, 0);
    });
}

}  // namespace
