/*
 * Tests the limits on open operations and the table of key ids, through requests and a few direct
 * calls on the sectors. The Handles tests run with the id store off. The KeyIds tests switch it on
 * and prepare the stored table themselves, so that they know which entry the next key takes.
 */
#include "keymaster/entry/testing.h"
#include "keymaster/handles/key_ids.h"
#include "platform/secure/tabase/device.h"

namespace {

using namespace testing_keyrix;

const Pairs kKey = {{kLabelAlgorithm, kHmac},
                    {kLabelKeySize, 64},
                    {kLabelPurpose, kVerify},
                    {kLabelDigest, kSha1},
                    {kLabelMacLength, 64}};
// Index of the blob byte that tells whether the key is rollback resistant.
constexpr std::size_t kRollbackResistant = 257;
// 24 sectors of 512 bytes, room for 1536 ids of 8 bytes.
constexpr std::size_t kTableBytes = 12288;

using Handles = Keyrix;

TEST_F(Handles, TheSeventeenthOperationWaitsForARelease) {
    const Data blob = *generate(kKey);
    std::vector<trix::Ref> open;
    for (int i = 0; i < 16; ++i) {
        ASSERT_EQ(begin(kVerify, blob, {}), kOk);
        open.push_back(std::move(operation));
    }
    EXPECT_EQ(begin(kVerify, blob, {}), -31);

    // A second reference keeps the operation alive, so dropping the first frees no slot. Only when
    // both are gone does the next begin succeed.
    trix::Ref second = trix::Ref::retained(open[3].get());
    open[3] = {};
    EXPECT_EQ(begin(kVerify, blob, {}), -31);
    second = {};
    EXPECT_EQ(begin(kVerify, blob, {}), kOk);
}

TEST_F(Handles, ModulesLeaveTheFirmwareTwoOperationsAndTheMemoryForThem) {
    const Data firmwares = *generate(kKey);
    caller.uid = 0x500D;
    const Data blob = *generate(kKey);
    std::vector<trix::Ref> open;
    while (begin(kVerify, blob, {}) == kOk) open.push_back(std::move(operation));
    EXPECT_EQ(open.size(), 14u);
    open.clear();

    Pairs any_size = kKey;
    std::erase_if(any_size, [](const Pair& pair) { return pair.label == kLabelKeySize; });
    // Keys of 3000, 1500, 750 bytes and so on down to 23 are opened until begin fails, so that
    // small operations fill what the large ones left. The firmware must still be able to begin
    // afterwards.
    for (std::size_t size = 3000; size >= 16; size /= 2) {
        const Answer imported = import_key(any_size, kRaw, Data(size, 'k'));
        while (imported.result == kOk && begin(kVerify, imported.data, {}) == kOk)
            open.push_back(std::move(operation));
    }
    caller.uid = 0;
    EXPECT_EQ(begin(kVerify, firmwares, {}), kOk);
}

TEST_F(Handles, NoKeyIsRollbackResistantWhileTheStoreIsOff) {
    EXPECT_EQ((*generate(kKey))[kRollbackResistant], 0);
    EXPECT_FALSE(std::ifstream(path("secure/sectors")).is_open());
}

struct KeyIds : Keyrix {
    // Any handles other than 0 pass the check for an open store.
    KeyIds() { enable_key_id_store(1, 1); }
    void fill(std::size_t entries) {
        Data table(kTableBytes);
        // Bytes of 0xEE make an entry taken; the entries after them stay 0 and therefore free.
        std::fill_n(table.begin(), 8 * entries, 0xEE);
        // Area 2 begins at sector 2 * 8 = 16. The write goes past the application, which has to
        // restart to read the table again instead of using its cache.
        ASSERT_EQ(vault_stor_write_sectors(16, 24, table.data()), 0);
        restart();
        kept_heap = kTableBytes;
    }
};

TEST_F(KeyIds, AKeyWorksUntilItsIdLeavesTheTable) {
    // 64 entries of 8 bytes fill sector 16 exactly, so the next id becomes the first entry of
    // sector 17.
    fill(64);
    const Data blob = *generate(kKey);
    EXPECT_EQ(blob[kRollbackResistant], 1);
    EXPECT_EQ((*import_key(kKey, kRaw, Data(8)))[kRollbackResistant], 0);
    Data sector(512);
    ASSERT_EQ(vault_stor_read_sectors(17, 1, sector.data()), 0);
    // The other 504 bytes are 0, which also shows that the imported key took no entry.
    EXPECT_EQ(sector, part(blob, 16, 8) + Data(504));

    restart();
    EXPECT_EQ(characteristics(blob).result, kOk);
    // Writing the whole table anew removes the key's id.
    fill(64);
    EXPECT_EQ(characteristics(blob), -33);
    EXPECT_EQ(begin(kVerify, blob, {}), -33);
}

TEST_F(KeyIds, AFullTableStillGivesKeys) {
    // Leaves one of the 1536 entries free: the first key takes it, and the second is still made
    // but is not rollback resistant.
    fill(1535);
    EXPECT_EQ((*generate(kKey))[kRollbackResistant], 1);
    EXPECT_EQ((*generate(kKey))[kRollbackResistant], 0);
}

TEST_F(KeyIds, SectorsOutsideAnAreaAndAFailingStoreAreRefused) {
    Data sectors(1024);
    // Two sectors from sector 6 end exactly at the 8 of area 1; from sector 7 they would need a
    // ninth.
    EXPECT_EQ(km_rpmb_read_sectors(1, sectors, 6), kOk);
    EXPECT_EQ(km_rpmb_read_sectors(1, sectors, 7), -38);
    // The sum of sector and length must not wrap around to a small number.
    EXPECT_EQ(km_rpmb_write_sectors(2, sectors, UINT32_MAX), -38);
    EXPECT_EQ(km_rpmb_write_sectors(3, sectors, 0), -38);
    EXPECT_EQ(km_rpmb_write_sectors(0, Data(500), 0), -38);
    use_store("no/such/folder");
    EXPECT_EQ(generate(kKey), -8);
    enable_key_id_store(0, 0);
    // The failed read before this left no cache behind, so this request goes to the store again
    // and meets the closed handles.
    EXPECT_EQ(generate(kKey), -14);
}

}  // namespace
