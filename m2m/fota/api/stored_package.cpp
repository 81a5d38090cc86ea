#include "m2m/fota/api/stored_package.h"

#include <algorithm>

#include "m2m/fota/api/breaks.h"
#include "m2m/fota/api/context.h"
#include "m2m/fota/base.h"
#include "m2m/fota/status.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_fota_api.c", TC_FOTA);

namespace {

using fota::Partition;

constexpr std::uint32_t kLeastChunk = 8192;

enum Step : int {
    kNotOpen = -1,
    kOtherBlocks = -2,
    kOtherPages = -3,
    kTooSmall = -4,
    kNoMemory = -5,
    kNotErased = -6,
    kNotRead = -7,
    kNotWritten = -8,
    kCallerEnds = -9,
};

int fail(int step) {
    TRACE(ERROR, "Error %d", step);
    return m2mb::kFailed;
}

template <typename Header>
std::optional<Header> read_header(std::uint32_t offset) {
    std::uint8_t bytes[Header::kSize];
    if (!m2mb_fota_base_partition_data_read(fota::kPackageArea, offset, bytes, sizeof bytes)) {
        return {};
    }
    return Header::decode(bytes);
}

// Whole pages.
std::uint32_t chunk_size(const Partition& partition) {
    const std::uint32_t page = partition.page_size();
    return (kLeastChunk + page - 1) / page * page;
}

int check_fit(const Partition& from, const Partition& to) {
    if (!from.ok() || !to.ok()) return kNotOpen;
    if (from.block_size() != to.block_size()) {
        TRACE(ERROR, "Error FromBlockSize 0x%08X, ToBlockSize 0x%08X", from.block_size(),
              to.block_size());
        return kOtherBlocks;
    }
    if (from.page_size() != to.page_size()) {
        TRACE(ERROR, "Error FromLpaSize 0x%08X, ToLpaSize 0x%08X", from.page_size(),
              to.page_size());
        return kOtherPages;
    }
    if (from.size() > to.size()) {
        TRACE(ERROR, "Error FromPartitionSize: 0x%08X, ToPartitionSize: 0x%08X", from.size(),
              to.size());
        return kTooSmall;
    }
    return 0;
}

}  // namespace

namespace fota {

std::optional<upd_pkg_header> read_package_header() { return read_header<upd_pkg_header>(0); }

std::optional<upd_pkg_image_header> read_image_header(std::uint16_t index) {
    // The index behind the last would be a state word of another meaning.
    if (index >= kLastImage) return {};
    return read_header<upd_pkg_image_header>(upd_pkg_image_header::offset(index));
}

M2MB_FOTA_RESULT back_up(std::uint8_t action) {
    if (action == M2MB_FOTA_CHECK_TARGET) return M2MB_FOTA_SUCCESS;
    if (action != M2MB_FOTA_CHECK_SOURCE) {
        TRACE(ERROR, "Bad action %d", action);
        return M2MB_FOTA_BAD_ACTION;
    }
    TRACE(LOG, "Start Partition Backup");
    if (!m2mb_fota_partition_copy(kApps, kAppsBackup)) {
        TRACE(ERROR, "AGENT Partition copy Error");
        return M2MB_FOTA_BACKUP_FAILED;
    }
    TRACE(LOG, "End Partition Backup");
    return M2MB_FOTA_SUCCESS;
}

}  // namespace fota

int m2mb_fota_partition_copy(std::uint32_t from, std::uint32_t to) {
    if (from == fota::kRam || to == fota::kRam) return fail(kNotOpen);
    const Partition source(from), target(to);
    if (const int wrong = check_fit(source, target)) return fail(wrong);
    const fota::Buffer chunk = fota::erased_buffer(chunk_size(source));
    if (chunk == nullptr) return fail(kNoMemory);
    if (to == fota::kPackageArea && !fota::note_area_write()) return fail(kNotWritten);
    fota::Breaks breaks;
    for (std::uint32_t offset = 0, size; offset < source.size(); offset += size) {
        const std::uint32_t in_block = offset % source.block_size();
        size = std::min(chunk_size(source), source.block_size() - in_block);
        if (!breaks.go_on(size)) return fail(kCallerEnds);
        if (in_block == 0 && !m2mb_fota_base_partition_block_unlock(to, offset)) {
            return fail(kNotErased);
        }
        if (!m2mb_fota_base_partition_data_read(from, offset, chunk.get(), size)) {
            return fail(kNotRead);
        }
        if (fota::is_erased(chunk.get(), size)) continue;
        if (!m2mb_fota_base_partition_data_write(to, offset, chunk.get(), size)) {
            return fail(kNotWritten);
        }
    }
    return m2mb::kDone;
}

int m2mb_fota_partition_sha256(std::uint32_t id, std::uint32_t length, std::uint32_t offset,
                               std::uint8_t* digest) {
    if (id == fota::kRam || digest == nullptr) return fail(kNotOpen);
    const Partition partition(id);
    if (!partition.holds(offset, length)) return fail(kNotRead);
    const fota::Buffer chunk = fota::erased_buffer(chunk_size(partition));
    if (chunk == nullptr) return fail(kNoMemory);
    fota::Sha256 hash;
    fota::Breaks breaks;
    while (length != 0) {
        const std::uint32_t size = std::min(length, chunk_size(partition));
        if (!breaks.go_on(size)) return fail(kCallerEnds);
        if (!m2mb_fota_base_partition_data_read(id, offset, chunk.get(), size)) {
            return fail(kNotRead);
        }
        hash.add(chunk.get(), size);
        offset += size;
        length -= size;
    }
    std::ranges::copy(hash.finish(), digest);
    return m2mb::kDone;
}
