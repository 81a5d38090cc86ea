#include "core/storage/flash/flash_device.h"

#include <gtest/gtest.h>

#include <string>

#include "core/kernel/testing.h"
#include "core/systemdrivers/dal/testing.h"
#include "platform/flash/nand/faults.h"
#include "platform/flash/testing.h"

namespace {

constexpr std::uint32_t kPage = 2048;

using Interface = FlashInterface;

// One transfer between the pages and a text, cut into buffers of these many pages.
template <typename Operation>
int transfer(DalDeviceHandle* flash, Operation operation, std::string& text,
             const std::vector<std::uint32_t>& buffer_pages, const std::vector<FlashRange>& pages) {
    std::vector<FlashBuffer> buffers;
    char* next = text.data();
    for (std::uint32_t count : buffer_pages) {
        buffers.push_back({next, count * kPage});
        next += count * kPage;
    }
    return dal_call(flash, operation, buffers, pages);
}

int write(DalDeviceHandle* flash, std::string text, const std::vector<std::uint32_t>& buffer_pages,
          const std::vector<FlashRange>& pages) {
    return transfer(flash, &Interface::write_pages, text, buffer_pages, pages);
}

std::string pages_of(const char* letters) {
    std::string text;
    for (; *letters != '\0'; ++letters) text.append(kPage, *letters);
    return text;
}

// The pages' letters, "." for an erased one.
std::string read(DalDeviceHandle* flash, const std::vector<std::uint32_t>& buffer_pages,
                 const std::vector<FlashRange>& pages, int result = 0) {
    std::uint32_t count = 0;
    for (std::uint32_t buffer : buffer_pages) count += buffer;
    std::string text(count * kPage, '\0'), letters;
    EXPECT_EQ(transfer(flash, &Interface::read_pages, text, buffer_pages, pages), result);
    for (std::uint32_t i = 0; i < count; ++i) {
        const char letter = text[i * kPage];
        EXPECT_EQ(text.substr(i * kPage, kPage), std::string(kPage, letter));
        letters += letter == '\xFF' ? '.' : letter;
    }
    return letters;
}

// A test with the partition "ico", 12 blocks.
void run(const std::function<void(DalDeviceHandle*)>& body) {
    const testing_flash::Folder folder;
    testing_kernel::run([&] {
        ASSERT_EQ(testing_dal::start({{nullptr, &flash_driver}}), 0);
        DalDeviceHandle* flash;
        ASSERT_EQ(DalSys_DeviceAttach(0x2000050, &flash), 0);
        ASSERT_EQ(dal_call(flash, &Interface::open_partition, "0:ICO"), 0);
        body(flash);
        EXPECT_EQ(DalSys_DeviceDetach(flash), 0);
    });
}

TEST(FlashDevice, OpensPartitionsByName) {
    run([](DalDeviceHandle* flash) {
        FlashPartition ico;
        ASSERT_EQ(dal_call(flash, &Interface::information, &ico), 0);
        EXPECT_STREQ(ico.name, "0:ICO");
        EXPECT_EQ(ico.block_count, 12u);
        EXPECT_EQ(ico.pages_per_block, 64u);
        EXPECT_EQ(ico.page_size, 2048u);

        DalDeviceHandle* other;
        ASSERT_EQ(DalSys_DeviceAttach(0x200013F, &other), 0);
        EXPECT_NE(dal_call(other, &Interface::open_partition, "none"), 0);
        EXPECT_NE(dal_call(other, &Interface::information, &ico), 0);
        EXPECT_NE(dal_call(other, &Interface::close_partition), 0);
        EXPECT_EQ(dal_call(other, &Interface::open_partition, "ico"), 0);
        EXPECT_NE(dal_call(other, &Interface::open_partition, "apps"), 0);
        EXPECT_EQ(write(flash, pages_of("a"), {1}, {{5, 1}}), 0);
        EXPECT_EQ(read(other, {1}, {{5, 1}}), "a");
        EXPECT_EQ(dal_call(other, &Interface::close_partition), 0);
        EXPECT_EQ(dal_call(other, &Interface::open_partition, "apps"), 0);
        EXPECT_EQ(read(other, {1}, {{5, 1}}), ".");
        EXPECT_EQ(DalSys_DeviceDetach(other), 0);
    });
}

TEST(FlashDevice, MovesPagesBetweenBuffersAndRanges) {
    run([](DalDeviceHandle* flash) {
        EXPECT_EQ(write(flash, pages_of("abcdef"), {1, 0, 4, 1}, {{62, 3}, {0, 0}, {10, 3}}), 0);
        EXPECT_EQ(read(flash, {5}, {{61, 5}}), ".abc.");
        EXPECT_EQ(read(flash, {2, 2}, {{12, 1}, {11, 1}, {10, 1}, {64, 1}}), "fedc");

        const FlashRange blocks[] = {{1, 2}, {5, 1}};
        EXPECT_EQ(dal_call(flash, &Interface::erase_blocks, blocks), 0);
        EXPECT_EQ(read(flash, {5}, {{61, 5}}), ".ab..");
    });
}

TEST(FlashDevice, TellsWhatIsTheBlocksFault) {
    run([](DalDeviceHandle* flash) {
        std::uint32_t state;
        const auto state_of = [&](std::uint32_t block) {
            return dal_call(flash, &Interface::block_state, block, &state) == 0 ? state : 0;
        };
        const auto erase = [&](FlashRange blocks) {
            return dal_call(flash, &Interface::erase_blocks, {&blocks, 1});
        };
        EXPECT_EQ(state_of(3), 1u);
        EXPECT_EQ(dal_call(flash, &Interface::set_block_state, 3, 2), 0);
        EXPECT_EQ(state_of(3), 2u);
        EXPECT_EQ(erase({3, 1}), -1);
        EXPECT_EQ(write(flash, pages_of("a"), {1}, {{3 * 64, 1}}), -1);

        nand::faults.program = 2;
        EXPECT_EQ(write(flash, pages_of("abc"), {3}, {{0, 3}}), -1);
        EXPECT_EQ(read(flash, {1, 1}, {{0, 1}, {2, 1}}), "a.");
        nand::faults.erase = 1;
        EXPECT_EQ(erase({0, 1}), -1);
        nand::faults.reads = true;
        EXPECT_EQ(read(flash, {1, 1}, {{0, 1}, {2, 1}}, -5), "a.");
        nand::faults.reads = false;
    });
}

TEST(FlashDevice, RefusesWrongArgumentsWithoutBlamingABlock) {
    run([](DalDeviceHandle* flash) {
        constexpr std::uint32_t kPages = 12 * 64;
        const std::string one = pages_of("a"), two = pages_of("ab");
        EXPECT_EQ(write(flash, two, {2}, {{kPages - 1, 2}}), -2);
        EXPECT_EQ(write(flash, two, {2}, {{0, 1}, {kPages, 1}}), -2);
        EXPECT_EQ(write(flash, two, {2}, {{0xFFFFFFFF, 2}}), -2);
        EXPECT_EQ(write(flash, two, {2}, {{0, 1}}), -2);
        EXPECT_EQ(write(flash, one, {1}, {{0, 2}}), -2);
        EXPECT_EQ(read(flash, {1}, {{0, 1}}), ".");

        const FlashRange page = {0, 1};
        const FlashBuffer none = {nullptr, kPage};
        EXPECT_EQ(dal_call(flash, &Interface::read_pages, {&none, 1}, {&page, 1}), -2);
        const FlashRange blocks = {11, 2};
        EXPECT_EQ(dal_call(flash, &Interface::erase_blocks, {&blocks, 1}), -2);
        std::uint32_t state;
        EXPECT_EQ(dal_call(flash, &Interface::block_state, 12, &state), -2);
        EXPECT_EQ(dal_call(flash, &Interface::set_block_state, 12, 2), -2);
        EXPECT_EQ(dal_call(flash, &Interface::set_block_state, 0, 3), -2);
    });
}

}  // namespace
