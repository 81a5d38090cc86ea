/*
 * Tests the families with loaded modules that run tasks on order, and the storage library as if it
 * were serving a module. They look at what is left after a module ends, at whether modules and
 * firmware disturb each other, at the limits that keep memory and storage for the firmware, and at
 * the record sizes. A module's own checks are reported as failures of the test that runs it.
 * Memory is compared with a figure taken after a first module has run, so that what stays
 * allocated for good is not taken for a leak.
 */
#include <gtest/gtest.h>

#include "core/kernel/module/serving.h"
#include "core/memory/heap.h"
#include "core/memory/reserve.h"
#include "m2m/m2mb/rm/testing.h"
#include "m2m/m2mb/secure_ms/family/testing.h"
#include "m2m/m2mb/secure_ms/owned.h"
#include "platform/secure/monitor/monitor.h"

namespace {

using m2mb::kDone;
using testing_key_user::Module;
using testing_key_user::run;

class ModuleCryptography : public testing::TestWithParam<key_user::Task> {};

// The digests run first to bring about allocations that outlast a module; after that, one task
// must leave the heap as it found it.
TEST_P(ModuleCryptography, GetsItsResultsAndLeavesNothing) {
    run([] {
        Module().run(key_user::kDigests);
        m2mb_crypto_md(M2MB_CRYPTO_MD_MD5, "a", 1, nullptr);  // the firmware's own buffer stays
        const std::uint32_t in_use = testing_os::heap_in_use();
        Module().run(GetParam());
        EXPECT_EQ(testing_os::heap_in_use(), in_use);
    });
}
INSTANTIATE_TEST_SUITE_P(Tasks, ModuleCryptography,
                         testing::Values(key_user::kCiphers, key_user::kRsa, key_user::kEcc,
                                         key_user::kStorage, key_user::kForeignAddresses));

TEST(ModulesWithKeys, AndTheFirmwareEachGetTheirOwnResult) {
    run([] {
        Module one, other;
        // begin returns at once, so both modules work while the loop below computes digests for
        // the firmware. wait then collects them.
        one.begin(key_user::kOwnKey, 20);
        other.begin(key_user::kOwnKey, 20);
        for (int i = 0; i < 50; ++i) {
            const auto* digest = m2mb_crypto_md(M2MB_CRYPTO_MD_SHA1, "abc", 3, nullptr);
            EXPECT_EQ(testing_crypto::to_hex(digest, 4), "a9993e36");
        }
        one.wait();
        other.wait();
    });
}

// One module takes all it can get. The firmware and a second module must still be served, and the
// first is then unloaded in the middle of making a key.
TEST(ModulesWithKeys, OneThatHoldsAllLeavesRoomAndCanBeStoppedInAComputation) {
    run([] {
        Module().run(key_user::kNothing);
        const auto in_use = std::pair(testing_os::heap_in_use(), heap::record().used);
        {
            Module module;
            module.run(key_user::kTakeAll);
            M2MB_SECURE_MS_T* item;
            M2MB_SECURE_MS_BUFFER_T* buffer;
            ASSERT_EQ(m2mb_secure_ms_open(&item, 1, 5, M2MB_SECURE_MS_CREATE), kDone);
            ASSERT_EQ(m2mb_secure_ms_crypto_alloc(65535, &buffer), kDone);
            m2mb_secure_ms_close(item);
            m2mb_secure_ms_crypto_free(buffer);
            Module().run(key_user::kDigests);

            kron_signal_t computes;
            kron_signal_init(&computes);
            // Signals the first call to the monitor and gives no scripted answer. That call is the
            // sign that the key is being computed.
            secure::script_monitor([&](const secure::Call&) -> std::optional<secure::Scripted> {
                kron_signal_set(&computes, 1);
                return std::nullopt;
            });
            // With 1000 rounds the module is still busy when it goes out of scope below.
            module.begin(key_user::kMakeRsaKey, 1000);
            kron_signal_wait(&computes, 1, kSignalClear);
            // The script refers to `computes`, so it has to be gone before the signal is
            // destroyed.
            secure::script_monitor(nullptr);
            kron_signal_destroy(&computes);
        }
        EXPECT_EQ(std::pair(testing_os::heap_in_use(), heap::record().used), in_use);
        EXPECT_EQ(m2mb_secure_ms_remove_file(1), kDone) << "no handle is open";
        // The task checks its own counts, so it passes again only if the first module's contexts
        // and buffers came back.
        Module().run(key_user::kTakeAll);
    });
}

// False if the item cannot be opened, written or committed. commit takes the item over.
bool stores(std::int32_t file, std::uint16_t id, const std::string& data) {
    m2mb::Item item = m2mb::open_item(file, id, M2MB_SECURE_MS_CREATE);
    return item != nullptr && m2mb_secure_ms_write(item.get(), data.data(), data.size()) == kDone &&
           m2mb::commit(std::move(item));
}

TEST(ModulesWithKeys, LeaveTheFirmwareItsPartOfTheSystemFileAndOfTheHeap) {
    run([] {
        {
            // In this scope the calls count as those of module 1, without a module being loaded.
            const kron_serving module(1);
            std::uint16_t id = 3;
            while (stores(M2MB_SECURE_MS_SYSTEM_FILE, id, std::string(60'000, 'x'))) ++id;
            // Ids 3 to 9 were stored, seven items of 60,000 bytes, and 10 was refused.
            EXPECT_EQ(id, 3 + 7);
        }
        EXPECT_TRUE(stores(M2MB_SECURE_MS_SYSTEM_FILE, 60'000, "a key of the firmware's"));
        EXPECT_EQ(m2mb_secure_ms_manage(M2MB_SECURE_MS_LOCK_0, nullptr), kDone);

        memheap_stats_type stats;
        memheap_get_stats(&heap::record(), &stats);
        // Takes the heap down to about the reserve and 64 bytes. The firmware can still store a
        // byte then, a module cannot.
        const heap::Ptr<char> others(
            static_cast<char*>(heap::malloc(stats.free - heap::kReserve - 64)));
        ASSERT_NE(others, nullptr);
        EXPECT_TRUE(stores(1, 1, "x"));
        const kron_serving module(1);
        EXPECT_FALSE(stores(1, 2, "x"));
    });
}

// Error numbers are kept apart for each module and for the firmware. Module 1 still reads
// NOT_FOUND after module 2 has failed in another way, and the firmware, which had no failure,
// reads NO_ERROR.
TEST(ModulesWithKeys, HearOnlyOfTheirOwnFailures) {
    run([] {
        M2MB_SECURE_MS_T* item;
        {
            const kron_serving one(1);
            EXPECT_NE(m2mb_secure_ms_open(&item, 1, 5, 0), kDone);
        }
        {
            const kron_serving other(2);
            EXPECT_NE(m2mb_secure_ms_open(&item, 100, 5, 0), kDone);
            EXPECT_EQ(m2mb_secure_ms_errno(nullptr), M2MB_SECURE_MS_ILLEGAL_PARAMETER);
        }
        EXPECT_EQ(m2mb_secure_ms_errno(nullptr), M2MB_SECURE_MS_NO_ERROR);
        const kron_serving one(1);
        EXPECT_EQ(m2mb_secure_ms_errno(nullptr), M2MB_SECURE_MS_NOT_FOUND);
    });
}

// A record that is one byte larger than the firmware's is told so.
TEST(ModulesWithKeys, RecordsHaveTheSizesThatModuleLibrariesKnow) {
    run([] {
        // Sizes by subfunction; 0 stands for one that is not served. Each list ends with a 0 for
        // the number after the last, so an operation added without a size here fails the test.
        const std::map<M2MB_FAMILY, std::vector<std::uint16_t>> sizes = {
            {M2MB_FAMILY_CRYPTO,
             {8,  12, 0,  0,  12, 8,  12, 16, 12, 8,  20, 8,  20, 16, 12, 8,  8,  28,
              8,  16, 16, 12, 8,  8,  28, 8,  8,  12, 16, 16, 16, 28, 32, 12, 8,  12,
              16, 16, 16, 16, 16, 28, 32, 16, 8,  16, 16, 16, 16, 16, 24, 24, 52, 24,
              28, 28, 32, 12, 36, 20, 24, 28, 20, 8,  16, 16, 12, 12, 0,  14, 8,  0}},
            {M2MB_FAMILY_SECURE_MS, {16, 20, 16, 16, 8, 8, 8, 8, 8, 8, 0}},
            {M2MB_FAMILY_SECURE_MS_CRYPTO,
             {8, 20, 20, 16, 28, 16, 32, 32, 24, 12, 20, 24, 8, 13, 8, 16, 0}},
        };
        testing_rm::Client client = testing_rm::new_client();
        for (const auto& [family, all] : sizes) {
            for (std::uint32_t subfunction = 0; subfunction < all.size(); ++subfunction) {
                const auto send = [&](std::uint16_t size) {
                    // The first halfword is the size and the rest is zero. 32 halfwords are 64
                    // bytes, enough for the largest record of 52 and the one byte more.
                    std::uint16_t request[32] = {size};
                    M2MB_RESPONSE_T response{};
                    response.size = family == M2MB_FAMILY_CRYPTO && subfunction == 6 ? 12 : 16;
                    return client.send(family, subfunction, request, &response);
                };
                const std::uint16_t size = all[subfunction];
                SCOPED_TRACE(std::to_string(family) + "." + std::to_string(subfunction));
                // Tells that the record was accepted; how the operation itself went would be in
                // the response.
                EXPECT_EQ(send(size), size != 0 ? M2MB_RESULT_SUCCESS : M2MB_REQIND_NOT_SERVED);
                EXPECT_EQ(send(size + 1), size != 0 ? M2MB_REQIND_LARGER : M2MB_REQIND_NOT_SERVED);
            }
        }
    });
}

}  // namespace
