#include "platform/secure/images/images.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "platform/flash/files.h"
#include "platform/flash/testing.h"
#include "platform/log/log.h"
#include "platform/secure/monitor/monitor.h"

namespace {

class Images : public testing::Test {
  protected:
    static std::string read(const std::string& path) {
        return (std::ostringstream() << std::ifstream(path).rdbuf()).str();
    }
    void trust(const std::string& text) {
        std::filesystem::create_directories(secure::store_folder());
        std::ofstream(list) << text;
    }

    const testing_flash::Folder folder;
    const std::string list = folder.path() + "/secure/trusted";
    const std::string file = folder.path() + "/files/firmware/image/tabase.mbn";
    const std::string built = read(secure::built_folder() + "/tabase.mbn");
};

TEST_F(Images, AnImageOfAnotherBuildIsReplacedAndOtherLinesStay) {
    const std::string others = "# mine\n" + std::string(64, 'b') + "  hello.elf\n";
    trust(std::string(64, 'a') + "  tabase.mbn\n" + others);
    secure::renew_image("tabase.mbn");

    EXPECT_TRUE(read(file) == built);
    EXPECT_EQ(read(list).substr(0, others.size()), others);
    const std::string check =
        "cd " + secure::built_folder() + " && sha256sum tabase.mbn >" + folder.path() + "/expected";
    ASSERT_EQ(std::system(check.c_str()), 0);
    EXPECT_EQ(read(list).substr(others.size()), read(folder.path() + "/expected"));
}

TEST_F(Images, ARemovedImageComesBackOnlyWhenItsLineIsDeleted) {
    secure::renew_image("tabase.mbn");
    flash::Path path;
    ASSERT_EQ(flash::Path::parse("/firmware/image/tabase.mbn", &path), fs_error::kNone);
    ASSERT_EQ(flash::remove_file(path), fs_error::kNone);

    secure::renew_image("tabase.mbn");
    EXPECT_FALSE(std::filesystem::exists(file));
    EXPECT_FALSE(secure::is_whole(path.c_str()));
    trust("");
    secure::renew_image("tabase.mbn");
    EXPECT_TRUE(read(file) == built);
    EXPECT_TRUE(secure::is_whole(path.c_str()));
    std::filesystem::resize_file(file, built.size() - 1);
    EXPECT_FALSE(secure::is_whole(path.c_str()));
}

TEST_F(Images, AllComeBackWhereTheFilesWereEmptiedAlsoAfterAPowerCut) {
    const auto renew = [] { secure::renew_images(); };
    const auto images = [](const testing_flash::Folder& device) {
        std::error_code none;
        const std::filesystem::directory_iterator files(device.path() + "/files/firmware/image",
                                                        none);
        return std::distance(begin(files), end(files));
    };
    ASSERT_EQ(folder.start(renew), 0);
    const auto all = images(folder);
    ASSERT_GT(all, 1);
    std::filesystem::remove_all(folder.path() + "/files");

    auto last_cut = all;
    const auto at_cut = [&] {
        const auto now = images(folder);
        if (now == last_cut) return;
        last_cut = now;
        const testing_flash::Folder later;
        copy(folder, later);
        EXPECT_EQ(later.start(renew), 0);
        EXPECT_EQ(images(later), all);
    };
    EXPECT_EQ(folder.start_with_cuts(renew, at_cut), 0);
    EXPECT_EQ(images(folder), all);
}

TEST_F(Images, AnImageThatFindsNoRoomIsNotTrusted) {
    flash::file_capacity(4 * flash::kFileBlock);
    std::string log;
    log_capture(&log);
    secure::renew_image("tabase.mbn");
    log_capture(nullptr);
    EXPECT_EQ(log, "secure world: /firmware/image/tabase.mbn cannot be written\n");
    EXPECT_FALSE(std::filesystem::exists(list));
}

}  // namespace
