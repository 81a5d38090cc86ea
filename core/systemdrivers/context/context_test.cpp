/*
 * Checks the record area and the register mapping against a simulated board. Each test goes
 * through run, which starts the kernel, the two drivers and shared memory before the body; the
 * helpers found and allocated turn a failure into null. The tests write directly into record
 * headers to play the part of another processor.
 */
#include "core/systemdrivers/context/context.h"

#include <gtest/gtest.h>

#include <cstring>

#include "core/kernel/testing.h"
#include "core/mproc/smem/smem.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "core/systemdrivers/dal/testing.h"
#include "platform/hw/board.h"
#include "platform/hw/registers.h"

namespace {

constexpr std::uint32_t kMutex = hw::kMutexes + 9 * hw::kMutexStride;

void run(std::function<void()> body) {
    testing_kernel::run([&] {
        ASSERT_EQ(
            testing_dal::start({{nullptr, &chip_info_driver}, {nullptr, &register_mapping_driver}}),
            0);
        ASSERT_EQ(smem_init(), 0);
        body();
    });
}

DalGlbCtxtRecord* found(const char* name) {
    DalGlbCtxtRecord* record = nullptr;
    return dal_context_find(name, &record) == 0 ? record : nullptr;
}

DalGlbCtxtRecord* allocated(const char* name, std::uint32_t size) {
    DalGlbCtxtRecord* record = nullptr;
    return dal_context_allocate(name, size, &record) == 0 ? record : nullptr;
}

TEST(GlobalContext, RecordsFollowTheLock) {
    run([] {
        ASSERT_EQ(dal_context_init(), 0);
        DalGlbCtxtRecord* lock = found("dalspinlock");
        ASSERT_NE(lock, nullptr);
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(lock) % 4096, 0u);
        EXPECT_EQ(lock->size, 32u);
        EXPECT_EQ(lock->lock, 0u);
        EXPECT_EQ(hw::read32(kMutex), 0u);

        DalGlbCtxtRecord* record = allocated("DAL_PLATFORM_INFO", 33);
        // The header is 32 bytes, so the next record starts one header further on. The 33 bytes
        // asked for are rounded up to 48.
        EXPECT_EQ(record, lock + 1);
        EXPECT_EQ(record->size, 48u);
        EXPECT_EQ(std::memcmp(record->name, "DAL_PLATFORM", 12), 0);
        EXPECT_EQ(found("DAL_PLATFORM_INFO"), record);
        EXPECT_EQ(allocated("DAL_PLATFORM_INFO", 500), record);
        // A prefix does not match: the NUL after DAL is compared with the underscore.
        EXPECT_EQ(found("DAL"), nullptr);
        // 4016 bytes are left. One more rounds up to 4032 and is refused, while exactly 4016 fills
        // the area, so that even the smallest record finds no room.
        EXPECT_EQ(allocated("big", 4096 - 32 - 48 + 1), nullptr);
        EXPECT_NE(allocated("big", 4096 - 32 - 48), nullptr);
        EXPECT_EQ(allocated("one more", 1), nullptr);
    });
}

TEST(GlobalContext, DamagedRecordsEndTheWalk) {
    run([] {
        DalGlbCtxtRecord* first = allocated("first", 64);
        DalGlbCtxtRecord* second = allocated("second", 64);
        ASSERT_NE(second, nullptr);
        // 40 is no multiple of 16; the other two are, but reach beyond the area.
        for (const std::uint32_t size : {40u, 0xFFFFFFF0u, 8192u}) {
            first->size = size;
            EXPECT_EQ(found("second"), nullptr) << size;
            EXPECT_EQ(allocated("third", 32), nullptr) << size;
        }
        first->size = 64;
        // The refused allocations wrote nothing, so the repaired size makes the second record
        // reachable again.
        EXPECT_EQ(found("second"), second);
    });
}

TEST(GlobalContext, TakenLockIsGivenUp) {
    run([] {
        DalGlbCtxtRecord* lock = found("dalspinlock");
        ASSERT_NE(lock, nullptr);
        lock->lock = 1;  // by another processor
        EXPECT_EQ(found("dalspinlock"), nullptr);
        // Giving up on the lock word must not leave the hardware mutex taken.
        EXPECT_EQ(hw::read32(kMutex), 0u);
        lock->lock = 0;
        EXPECT_EQ(found("dalspinlock"), lock);
    });
}

// Static or not, the mapping returns the physical address it was given.
TEST(RegisterMap, AddressesArePhysical) {
    run([] {
        std::uint32_t address = 0;
        EXPECT_EQ(DalSys_MemRegionMap(hw::kIdentity, 4, true, 0, &address), 0);
        EXPECT_EQ(address, hw::kIdentity);
        EXPECT_EQ(hw::read32(address) >> 16, 0x2013u);
        EXPECT_EQ(DalSys_MemRegionMap(0x0B120000, 0x2000, false, 0, &address), 0);
        EXPECT_EQ(address, 0x0B120000u);
    });
}

}  // namespace
