#include "m2m/fota/make_package/package_writer.h"

#include <gtest/gtest.h>

namespace {

using namespace std::string_literals;

TEST(PackageWriter, PutsEachFieldInItsPlace) {
    fota::PackageImage image = fota::raw_image(16, "abc").from("a");
    image.header.reboot_after = 1;
    image.header.apps_marker = 0xAABB;
    image.header.kcf_erase_from = -2;
    image.header.restore_marker = 0xCCDD;
    const std::string bytes = fota::Package{"old", "new", {image}}.bytes();

    ASSERT_EQ(739u, bytes.size());
    EXPECT_EQ("UPD_PKG\0"s, bytes.substr(36, 8));
    EXPECT_EQ("old\0"s + "new\0"s, bytes.substr(50, 4) + bytes.substr(114, 4));
    const fota::Digest digest = fota::sha256(&bytes[446], 290);
    EXPECT_EQ(std::string(digest.begin(), digest.end()), bytes.substr(190, 32));
    EXPECT_EQ("\x22\1\0\0\1\0"s, bytes.substr(446, 6));
    EXPECT_EQ("\x10\0\1\0\0\0\3\0\0\0\xCA\x97\x81\x12"s, bytes.substr(480 + 16, 14));
    EXPECT_EQ("\xBA\x78\x16\xBF", bytes.substr(480 + 58, 4));
    EXPECT_EQ("\3\0\0\0\xE0\2\0\0\0\0\1\0\1\0\1\0\1\0\1\0\xBB\xAA\xFE\xFF\xDD\xCC"s,
              bytes.substr(480 + 218, 26));
    EXPECT_EQ("abc", bytes.substr(736));
}

TEST(PackageWriter, TakesOnlyImagesThatFollowFromEachOther) {
    const auto image = [](const char* from, const char* to) {
        return fota::raw_image(1, to).from(from);
    };
    std::vector<fota::PackageImage> images{image("1", "2"), fota::raw_image(16, "q"),
                                           image("2", "3"), image("3", "4")};
    ASSERT_TRUE(fota::set_checks(images));
    std::string checks;
    for (const auto& [header, payload, last_word] : images) {
        checks += std::to_string(header.check_source) + std::to_string(header.check_target) + ' ';
    }
    EXPECT_EQ("10 01 00 01 ", checks);

    images = {image("1", "2"), image("3", "4")};
    EXPECT_FALSE(fota::set_checks(images));
}

TEST(PackageWriter, PacksWholeBlocks) {
    EXPECT_EQ("CompressorX\0\0\0\0\0"s + "\4\0\0\0\x08\0\0\0"s + "\x15xyz\xFF\x11\0\0"s +
                  std::string(8, '\0'),
              fota::packed_image(1, "xyz", 4).payload);
}

}  // namespace
