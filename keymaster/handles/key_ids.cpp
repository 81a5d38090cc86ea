/*
 * Keeps a table of 64-bit key ids in area 2 of the sector storage, with a copy in memory. The
 * first lookup or addition reads the whole table into the cache, and later ones search that. An
 * addition changes the cache and then writes back just the sector concerned. addkeyId() gives a
 * new key its id and enters it in the table, and km_check_key_id() later asks whether it is still
 * there. Both rely on the key's rollback_resistant flag to tell whether the table matters for it.
 */
#include "keymaster/handles/key_ids.h"

#include <utility>

#include "keymaster/services/services.h"
#include "platform/bytes/bytes.h"
#include "platform/secure/tabase/device.h"

using namespace km;

namespace {

// The areas lie at sectors 0 to 7, 8 to 15 and 16 to 39. A common distance of 8 is enough because
// only the last area is longer than that.
constexpr std::uint32_t kAreaSectors[] = {8, 8, 24};
constexpr std::uint32_t kAreaDistance = 8;  // sectors
constexpr std::uint32_t kKeyIdArea = 2;
// An id of 0 can't be stored, as its entry would count as free; addkeyId() refuses to draw one.
constexpr std::uint64_t kFreeEntry = 0;

using Table = std::array<std::uint8_t, kAreaSectors[kKeyIdArea] * kVaultSectorBytes>;

constinit struct {
    bool available;
    std::uint64_t partition_handle, area_handle;
    // Owned; null until the table has been read successfully, and again after
    // km_rpmb_cache_free().
    Table* cache;
} g{};

int check_access(std::uint32_t area, Bytes buffer, std::uint32_t sector) {
    if (buffer.data() == nullptr) return kInvalidArgument;
    if (g.partition_handle == 0 || g.area_handle == 0) {
        KM_LOG("Partition not opened for writing!");
        return kStorageNotOpen;
    }
    // Has to come before the area is used as an index into kAreaSectors below.
    if (area >= std::size(kAreaSectors)) {
        KM_LOG("Invalid Partition: %u", area);
        return kInvalidArgument;
    }
    if (buffer.size() % kVaultSectorBytes != 0) {
        KM_LOG("Invalid buflen: %u", buffer.size());
        return kInvalidArgument;
    }
    // Added in 64 bits, so a sector near UINT32_MAX can't wrap around and pass. In area 1, sector
    // 6 with 1024 bytes gives 6 + 2 = 8 and fits, while sector 7 gives 9 and does not.
    if (std::uint64_t{sector} + buffer.size() / kVaultSectorBytes > kAreaSectors[area]) {
        KM_LOG("Invalid partition_offset: %u", sector);
        KM_LOG("partition_len: %u", kAreaSectors[area]);
        KM_LOG("buflen: %u", buffer.size());
        return kInvalidArgument;
    }
    return kOk;
}

// The offset of the first entry with this id.
std::optional<std::size_t> find_entry(std::uint64_t key_id) {
    // Needs a filled cache, so the callers run rpmb_alloc_read() first. The offset counts bytes:
    // the third entry is at 16.
    ByteReader entries(*g.cache);
    for (std::size_t offset = 0; entries.left() != 0; offset += sizeof key_id) {
        if (entries.le64() == key_id) return offset;
    }
    return std::nullopt;
}

}  // namespace

void km::enable_key_id_store(std::uint64_t partition_handle, std::uint64_t area_handle) {
    g.partition_handle = partition_handle;
    g.area_handle = area_handle;
    g.available = true;
}

int km_rpmb_read_sectors(std::uint32_t area, MutableBytes buffer, std::uint32_t sector) {
    if (!g.available) return kOk;
    if (const int error = check_access(area, buffer, sector)) return error;
    const long failed = vault_stor_read_sectors(area * kAreaDistance + sector,
                                                buffer.size() / kVaultSectorBytes, buffer.data());
    if (failed == 0) return kOk;
    KM_LOG("vault_stor_read_sectors() failed=%ld!", failed);
    return kStorageFailure;
}

int km_rpmb_write_sectors(std::uint32_t area, Bytes buffer, std::uint32_t sector) {
    if (!g.available) return kOk;
    if (const int error = check_access(area, buffer, sector)) return error;
    const long failed = vault_stor_write_sectors(area * kAreaDistance + sector,
                                                 buffer.size() / kVaultSectorBytes, buffer.data());
    if (failed == 0) return kOk;
    KM_LOG("vault_stor_write_sectors() failed=%ld!", failed);
    return kStorageFailure;
}

int rpmb_alloc_read() {
    if (g.cache != nullptr) return kOk;
    Ptr<Table> table = make<Table>();
    if (!table) return kNoMemory;
    if (const int error = km_rpmb_read_sectors(kKeyIdArea, *table, 0)) return error;
    // The cache is set only after a complete read. If reading fails, the table is freed and the
    // next call tries again.
    g.cache = table.release();
    return kOk;
}

int km_check_key_id_rpmb(std::uint64_t key_id) {
    if (!g.available) return kOk;
    if (const int error = rpmb_alloc_read()) return error;
    if (!find_entry(key_id)) {
        KM_LOG("key id not present %s: %llu", __func__, key_id);
        return kInvalidKeyBlob;
    }
    KM_LOG("key_id in %s: %llu", __func__, key_id);
    return kOk;
}

int km_add_key_id_rpmb(std::uint64_t key_id) {
    if (!g.available) return kOk;
    if (const int error = rpmb_alloc_read()) return error;
    // The first free entry is the first one that holds 0.
    const auto offset = find_entry(kFreeEntry);
    if (!offset) return kKeyIdTableFull;

    const MutableBytes table = *g.cache;
    ByteWriter(table.subspan(*offset)).le64(key_id);
    // Offset 520 lies in sector 1, so bytes 512 to 1023 are written. Entries of 8 bytes never
    // cross a sector border, so one sector is enough.
    const std::uint32_t sector = *offset / kVaultSectorBytes;
    const int result = km_rpmb_write_sectors(
        kKeyIdArea, table.subspan(sector * kVaultSectorBytes, kVaultSectorBytes), sector);
    // The cache already holds the new id although the write failed. Dropping it makes the next
    // call read the table from storage.
    if (result != kOk) km_rpmb_cache_free();  // it no longer tells what is stored
    return result;
}

void km_rpmb_cache_free() { Ptr<Table> freed(std::exchange(g.cache, nullptr)); }

int addkeyId(bool generated, KeyContext& context) {
    context.key_id = random_id();
    if (context.key_id == 0) return KM_FAILURE(kPlatformFailure);
    // Imported keys get an id too, but it is not entered in the table.
    if (!generated || !g.available) return kOk;
    const int result = km_add_key_id_rpmb(context.key_id);
    context.key.rollback_resistant = result == kOk;
    // A full table does not stop the key from being made; it just isn't rollback resistant. Any
    // other error is passed on.
    return result == kKeyIdTableFull ? kOk : result;
}

int km_check_key_id(const KeyContext& context, bool is_public) {
    // Without the flag the id was never entered, so looking it up would refuse a valid key.
    if (!context.key.rollback_resistant || is_public) return kOk;
    KM_LOG("operation->keyblob.keyId: %llu", context.key_id);
    const int result = km_check_key_id_rpmb(context.key_id);
    if (result != kOk) KM_LOG("Failed in km_check_key_id_rpmb:%d", result);
    return result;
}
