#include "core/services/dnt_nv_efs/dnt_nv_efs.h"

#include <gtest/gtest.h>

#include <string>

#include "core/storage/efs/testing.h"
#include "platform/flash/testing.h"
#include "platform/testing/fatal.h"

namespace {

using testing_efs::content;

constexpr dnt_nv_item kItems[] = {
    {"err_fatal_action", 1, 0}, {"timeout_value", 1, 0}, {"detect_enable", 1, 0}};

class NvItems : public testing::Test {
    testing_flash::Folder folder_;
};

TEST_F(NvItems, AreListedCreatedAndRead) {
    const std::string list = "/nv/item_files/conf/dnt_err2.conf";
    efs_put(list.c_str(), "old", 3, kEfsCreate | kEfsDirectories, 0777);

    ASSERT_EQ(dnt_nv_efs_register(0, 10, 12, kItems, "err"), 1);
    EXPECT_EQ(content("/nv/item_files/conf/dnt_err0.conf"),
              "/nv/item_files/dnt/err/err_fatal_action");
    EXPECT_EQ(content(list), "/nv/item_files/dnt/err/detect_enable");

    std::uint8_t value = 7;
    EXPECT_EQ(dnt_nv_efs_read_item(10, 1, &value), 1);
    EXPECT_EQ(dnt_nv_efs_create_item(0, kItems, "err", '0'), 1);
    EXPECT_EQ(dnt_nv_efs_create_item(0, kItems, "err", '1'), 1);
    EXPECT_EQ(dnt_nv_efs_read_item(10, 1, &value), 0);
    EXPECT_EQ(value, '0');

    EXPECT_EQ(dnt_nv_efs_read_item(10, 2, &value), 3);
    EXPECT_EQ(dnt_nv_efs_read_item(13, 1, &value), 3);
    EXPECT_EQ(dnt_nv_efs_read_item(9, 1, &value), 3);
}

TEST_F(NvItems, ARefusedGroupRecordsNothing) {
    EXPECT_EQ(dnt_nv_efs_register(1, 0, 2, kItems, "err"), 0);
    EXPECT_EQ(dnt_nv_efs_register(0, 2, 1, kItems, "err"), 0);
    EXPECT_EQ(dnt_nv_efs_register(0, 0, 2, nullptr, "err"), 0);
    EXPECT_EQ(dnt_nv_efs_find_group(0), nullptr);
    EXPECT_EQ(content("/nv/item_files/conf/dnt_err0.conf"), "(none)");
}

TEST_F(NvItems, ALongDirectoryIsCut) {
    ASSERT_EQ(dnt_nv_efs_register(0, 0, 0, kItems, "abcdefghijk"), 1);
    EXPECT_STREQ(dnt_nv_efs_find_group(0)->directory, "abcdefghi");
    EXPECT_EQ(content("/nv/item_files/conf/dnt_err0.conf"),
              "/nv/item_files/dnt/abcdefghi/err_fatal_action");
}

TEST_F(NvItems, APathThatDoesNotFitIsFatal) {
    const std::string directory(100, 'd');
    EXPECT_FATAL(dnt_nv_efs_create_item(0, kItems, directory.c_str(), '0'), "dnt_nv_efs:294");
}

}  // namespace
