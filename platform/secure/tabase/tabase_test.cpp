/*
 * Checks the library's heaps, its key derivation and the file of the device's secret by calling it
 * directly. The selected application and the attached host are state of the library that carries
 * over from one step to the next, so the order of calls within a test matters. The renameat2
 * defined here lets a test choose the way in which the secret gets its name.
 */
#include "platform/secure/tabase/tabase.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include "platform/bytes/bytes.h"
#include "platform/flash/testing.h"
#include "platform/secure/tabase/host.h"

namespace {

bool lacks_renameat2 = false;  // as the file systems of some hosts do

}  // namespace

// The library finds this one before the host's.
extern "C" int renameat2(int, const char* from, int, const char* to, unsigned) noexcept {
    if (!lacks_renameat2) return std::rename(from, to);
    // This error sends the library to link, its way for file systems without the flag.
    errno = EINVAL;
    return -1;
}

namespace {

void start(std::uint32_t application, std::uint32_t heap_size) {
    tabase_start_record record{};
    record.version = kTabaseStartVersion;
    record.heap_size = heap_size;
    tabase_select(application);
    ASSERT_EQ(tabase_init(&record), 0);
}

// 0 when nothing was derived.
std::uint64_t derive(const std::string& store, std::string_view label, std::string_view context) {
    tabase_host host{};
    host.store = store.c_str();
    // Attaching has to drop the secret held so far, or the last test would not notice that the
    // file was cut.
    tabase_attach(&host);
    std::uint8_t key[8] = {};
    vault_kdf(nullptr, 32, label.data(), label.size(), context.data(), context.size(), key, 8);
    return ByteReader(key, 8).be64();
}

TEST(Tabase, EachApplicationHasAHeapOfItsOwnSize) {
    start(1, 100);
    void* first = vault_malloc(60);
    EXPECT_NE(first, nullptr);
    // 60 + 41 is 101, one more than the heap.
    EXPECT_EQ(vault_malloc(41), nullptr);

    start(2, 100);
    EXPECT_NE(vault_malloc(100), nullptr);
    // The death is that of a child process, so the block is still there to be freed below.
    EXPECT_DEATH(vault_free(first), "");
    tabase_release();

    tabase_select(1);
    // Neither the refused 41 bytes nor the release of application 2 has changed this count.
    EXPECT_EQ(tabase_heap_used(), 60u);
    vault_free(first);
    EXPECT_NE(vault_malloc(100), nullptr);
    tabase_release();
}

// Stored keys are lost when this value changes.
TEST(Tabase, DerivesWithTheLengthsOfLabelAndContext) {
    const testing_flash::Folder folder;
    std::ofstream(folder.path() + "/secret") << std::string(32, 'k');
    EXPECT_EQ(derive(folder.path(), "ab", "c"), 0x303b39b388a35e54u);
    EXPECT_NE(derive(folder.path(), "a", "bc"), 0x303b39b388a35e54u);
}

TEST(Tabase, DrawsTheSecretOnceAndNeverReplacesIt) {
    const testing_flash::Folder folder;
    const std::string one = folder.path() + "/one";
    const std::uint64_t key = derive(one, "label", "");
    lacks_renameat2 = true;
    const std::uint64_t other = derive(folder.path() + "/other", "label", "");
    EXPECT_NE(other, 0u);
    EXPECT_NE(other, key);
    EXPECT_EQ(derive(one, "label", ""), key);

    std::filesystem::resize_file(one + "/secret", 31);
    EXPECT_EQ(derive(one, "label", ""), 0u);
    EXPECT_EQ(std::filesystem::file_size(one + "/secret"), 31u);
}

}  // namespace
