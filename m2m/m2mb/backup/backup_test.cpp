#include "m2m/m2mb/backup/backup.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "core/storage/efs/efs.h"
#include "core/storage/efs/testing.h"
#include "core/storage/flash/flash_device.h"
#include "m2m/m2mb/os/testing.h"
#include "platform/flash/nand/nand.h"
#include "platform/flash/testing.h"
#include "platform/modules/image.h"

namespace {

using testing_efs::content;

using Bytes = std::vector<std::uint8_t>;

Bytes image_of(std::size_t object_size) {
    Bytes object(object_size);
    for (std::size_t i = 0; i < object.size(); ++i) object[i] = static_cast<std::uint8_t>(i * 31);
    return modules::make_image({}, object);
}

M2MB_BACKUP_CRC_T crc_of(const Bytes& image) {
    M2MB_BACKUP_CRC_T crc;
    std::memcpy(&crc.header, &image[160], 4);
    std::memcpy(&crc.code, &image[124], 4);
    return crc;
}

void put(const char* path, const Bytes& content) {
    EXPECT_EQ(0, efs_put(path, content.data(), content.size(), kEfsCreate | kEfsDirectories, 0660));
}

Bytes raw(std::uint32_t page) {
    Bytes bytes(nand::kPageSize);
    EXPECT_EQ(nand::Result::kDone, nand::open("backup")->read(page, 1, bytes.data()));
    return bytes;
}

M2MB_BACKUP_T* open(void* user_data = nullptr) {
    M2MB_BACKUP_T* backup = nullptr;
    EXPECT_EQ(1, m2mb_backup_init(&backup, nullptr, user_data));
    return backup;
}

// One start of the system.
int run(const testing_flash::Folder& folder, const std::function<void()>& body) {
    return folder.start([&] {
        testing_kernel::run([&] {
            testing_os::start_with(flash_driver);
            body();
        });
    });
}

TEST(Backup, TheSwitchCountsFromTheNextStart) {
    const testing_flash::Folder folder;
    const auto value = [](M2MB_BACKUP_T* backup) {
        std::uint8_t is_on = 9;
        EXPECT_EQ(1, m2mb_backup_get(backup, &is_on));
        return int{is_on};
    };
    EXPECT_EQ(0, run(folder, [&] {
                  M2MB_BACKUP_T* backup = open();
                  EXPECT_EQ("0", content("/m2m/backupen"));
                  M2MB_BACKUP_T* same = nullptr;
                  EXPECT_EQ(0, m2mb_backup_init(&same, nullptr, nullptr));
                  EXPECT_EQ(1, m2mb_backup_set(backup, 7));
                  EXPECT_EQ("1", content("/m2m/backupen"));
                  EXPECT_EQ(0, value(backup));
              }));
    EXPECT_EQ(0, run(folder, [&] {
                  M2MB_BACKUP_T* backup = open();
                  EXPECT_EQ(1, value(backup));
                  EXPECT_EQ(1, m2mb_backup_deinit(backup));
                  EXPECT_EQ(-1, m2mb_backup_set(backup, 0));
                  EXPECT_EQ(1, value(open()));
                  put("/m2m/backupen", {'x'});
              }));
    EXPECT_EQ(0, run(folder, [&] {
                  EXPECT_EQ(0, value(open()));
                  EXPECT_EQ("0", content("/m2m/backupen"));
              }));
}

TEST(Backup, KeepsAnImage) {
    const testing_flash::Folder folder;
    const Bytes image = image_of(300'001);
    const M2MB_BACKUP_CRC_T crc = crc_of(image);
    const std::uint32_t size = image.size();
    ASSERT_EQ(0, run(folder, [&] {
                  put("/m2m/backupen", {'1'});
                  put("/mod/a.bin", image);
                  M2MB_BACKUP_T* backup = open();
                  std::uint8_t matches = 1;
                  EXPECT_EQ(0, m2mb_backup_verify(backup, size, &crc, &matches));
                  EXPECT_EQ(0, matches);
                  EXPECT_EQ(0, m2mb_backup_store(backup, "/mod/none.bin", &crc, size));
                  EXPECT_EQ(1, m2mb_backup_store(backup, "/mod/a.bin", &crc, size));
                  EXPECT_EQ(1, m2mb_backup_verify(backup, size, &crc, &matches));
                  EXPECT_EQ(1, matches);
                  const M2MB_BACKUP_CRC_T other{crc.header, crc.code + 1};
                  EXPECT_EQ(1, m2mb_backup_verify(backup, size, &other, &matches));
                  EXPECT_EQ(0, matches);

                  const Bytes page = raw(0);
                  Bytes header(16);
                  std::memcpy(&header[0], &size, 4);
                  std::memcpy(&header[4], &image[160], 4);
                  std::memcpy(&header[8], &image[124], 4);
                  const std::uint32_t path = modules::body_crc(
                      std::span(reinterpret_cast<const std::uint8_t*>("/mod/a.bin"), 10));
                  std::memcpy(&header[12], &path, 4);
                  EXPECT_EQ(header, Bytes(page.begin(), page.begin() + 16));
                  EXPECT_EQ(Bytes(image.begin(), image.begin() + 100),
                            Bytes(page.begin() + 64, page.begin() + 164));
              }));
    EXPECT_EQ(0, run(folder, [&] {
                  put("/mod/a.bin", {1, 2, 3});
                  M2MB_BACKUP_T* backup = open();
                  EXPECT_EQ(0, m2mb_backup_restore(backup, "/mod/b.bin")) << "another one's";
                  EXPECT_EQ(1, m2mb_backup_restore(backup, "/mod/a.bin"));
                  EXPECT_EQ(std::string(image.begin(), image.end()), content("/mod/a.bin"));

                  EXPECT_EQ(1, m2mb_backup_set(backup, 0));
                  EXPECT_EQ(Bytes(nand::kPageSize, 0xFF), raw(0));
                  EXPECT_EQ(0, m2mb_backup_verify(backup, size, &crc, nullptr));
                  EXPECT_EQ(0, m2mb_backup_restore(backup, "/mod/a.bin"));
                  EXPECT_EQ(image.size(), content("/mod/a.bin").size()) << "left as it is";
              }));
}

TEST(Backup, TrustsNoDamagedCopy) {
    const testing_flash::Folder folder;
    EXPECT_EQ(0, run(folder, [&] {
                  put("/m2m/backupen", {'1'});
                  const Bytes image = image_of(5000);
                  M2MB_BACKUP_T* backup = open();
                  const auto is_valid = [&](std::size_t at, std::uint8_t flip,
                                            int size_change = 0) {
                      Bytes damaged = image;
                      damaged[at] ^= flip;
                      put("/mod/a.bin", damaged);
                      const M2MB_BACKUP_CRC_T crc = crc_of(image);
                      const std::uint32_t size = image.size() + size_change;
                      const int stored = m2mb_backup_store(backup, "/mod/a.bin", &crc, size);
                      EXPECT_EQ(size_change == 0 ? 1 : 0, stored);
                      return m2mb_backup_verify(backup, size, &crc, nullptr) == 1;
                  };
                  EXPECT_TRUE(is_valid(0, 0));
                  EXPECT_FALSE(is_valid(0, 1)) << "preamble";
                  EXPECT_FALSE(is_valid(125, 1)) << "its check of the code";
                  EXPECT_FALSE(is_valid(163, 1)) << "its own check";
                  EXPECT_FALSE(is_valid(image.size() - 1, 1)) << "code";
                  EXPECT_FALSE(is_valid(0, 0, 4)) << "the file is shorter";
                  EXPECT_FALSE(is_valid(0, 0, -4)) << "the file is longer";
                  EXPECT_FALSE(is_valid(0, 0, 100'000'000)) << "no room";
              }));
}

}  // namespace
