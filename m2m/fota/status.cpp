/*
 * Keeps the status block of an update in two copies, at the start of the first two flash blocks of
 * its partition. Readers take the first valid copy, and a write replaces the other one first, so a
 * power cut during it leaves one whole copy. One mutex covers reads, writes and the check at boot.
 * That check reads the same copies through the page calls of the flash driver, and passes on what
 * it finds through the pending flag alone.
 */
#include "m2m/fota/status.h"

#include <optional>

#include "m2m/fota/base.h"
#include "m2m/fota/ico_buffer.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("m2mb_fota_api.c", TC_FOTA);

namespace {

constexpr std::uint32_t kSize = sizeof(t_fota_stat);
constexpr int kBootTries = 10;

enum Step : int {
    kBlockTooSmall = -1,
    kNotOpen = -2,
    kNoMemory = -3,
    kNotWritten = -4,
    kNotRead = -5
};

struct {
    m2mb::StaticMutex mutex;  // nobody reads between the writes of the two copies
    bool is_pending = false;
} g;

// The order of the words in flash, shared by `decode` and `encode`. Ten little-endian words take
// 20 bytes, and the reserved bytes and the magic follow; another order here would misread blocks
// that are already stored.
constexpr std::uint16_t t_fota_stat::*kWords[] = {
    &t_fota_stat::state,       &t_fota_stat::state_inv,   &t_fota_stat::trace_verbose,
    &t_fota_stat::trace_speed, &t_fota_stat::agent_phase, &t_fota_stat::image_param,
    &t_fota_stat::spare_a,     &t_fota_stat::spare_b,     &t_fota_stat::restore_mode,
    &t_fota_stat::is_intact,
};

t_fota_stat decode(const std::uint8_t* bytes) {
    ByteReader in(bytes, kSize);
    t_fota_stat block;
    for (const auto word : kWords) block.*word = in.le16();
    in.copy(block.reserved.data(), block.reserved.size());
    block.magic = in.le32();
    return block;
}

void encode(const t_fota_stat& block, std::uint8_t* bytes) {
    ByteWriter out(bytes, kSize);
    for (const auto word : kWords) out.le16(block.*word);
    out.bytes(block.reserved);
    out.le32(block.magic);
}

struct Copy {
    std::uint32_t index;
    t_fota_stat block;
};

// The first copy that is valid, else the first that can be read. `read(index)` gives a copy's
// bytes, or null.
std::optional<Copy> choose_copy(const auto& read) {
    std::optional<Copy> readable;
    for (const std::uint32_t index : {0u, 1u}) {
        const std::uint8_t* bytes = read(index);
        if (bytes == nullptr) continue;
        const Copy copy{index, decode(bytes)};
        if (copy.block.is_valid()) return copy;
        // Remembered but not returned yet, as the second copy may still be valid.
        if (!readable) readable = copy;
    }
    return readable;
}

std::optional<Copy> current_copy(const fota::Partition& partition) {
    std::uint8_t bytes[kSize];
    // Both copies pass through the same buffer, which works because each is decoded before the
    // next is read.
    return choose_copy([&](std::uint32_t index) {
        const std::uint32_t offset = index * partition.block_size();
        const int done =
            m2mb_fota_base_partition_data_read(fota::kStatusPartition, offset, bytes, kSize);
        return done ? bytes : nullptr;
    });
}

std::optional<Copy> read_at_boot(fota_flash flash) {
    fota_flash_info info;
    // A page size of 0 is refused here because it is a divisor below.
    if (fota_flash_get_info(flash, &info) != kFotaFlashOk || info.page_kb == 0) return {};
    const fota::IcoBuffer page(info.page_kb * 1024);  // the smallest page holds the block
    if (page.get() == nullptr) return {};
    return choose_copy([&](std::uint32_t index) {
        // Copy 1 starts at the second block. With blocks of 128 KB and pages of 2 KB, that is page
        // 64.
        const std::uint32_t first = index * (info.block_kb / info.page_kb);
        return fota_flash_read_pages(flash, first, 1, page.get()) == kFotaFlashOk ? page.get()
                                                                                  : nullptr;
    });
}

// The step number goes only to the log; callers get the same `kFailed` for all of them.
int fail(int step) {
    TRACE(ERROR, "Error %d", step);
    return m2mb::kFailed;
}

}  // namespace

void t_fota_stat::set_state(std::uint16_t next) {
    const t_fota_stat fresh;
    state = next;
    // The inverse is stored beside the state and has to change with it: 0xFF15 goes with 0x00EA.
    state_inv = ~next;
    // What belongs to the step just left is reset. The trace settings, `image_param` and
    // `restore_mode` are kept for the steps to come.
    agent_phase = fresh.agent_phase;
    spare_a = fresh.spare_a;
    spare_b = fresh.spare_b;
    reserved = fresh.reserved;
    // The first image starts with untouched partitions. Later indices leave the word alone, so a 0
    // noted during image 1 still stands at image 2, and states beyond the images reset it.
    if (next == fota::kFirstImage) is_intact = 1;
    if (next > fota::kLastImage) is_intact = fresh.is_intact;
}

t_fota_stat t_fota_stat::erased() {
    std::array<std::uint8_t, kSize> bytes;
    bytes.fill(fota::kErased);
    return decode(bytes.data());
}

int m2mb_fota_stat_read(t_fota_stat* out) {
    const Lock lock(g.mutex);
    const fota::Partition partition(fota::kStatusPartition);
    if (!partition.ok()) return fail(kNotOpen);
    const auto copy = current_copy(partition);
    // Only two unreadable copies are an error. A copy that can be read but is not valid gives the
    // caller a fresh block.
    if (!copy) return fail(kNotRead);
    *out = copy->block.is_valid() ? copy->block : t_fota_stat{};
    return m2mb::kDone;
}

int m2mb_fota_stat_write(const t_fota_stat* block) {
    const Lock lock(g.mutex);
    const fota::Partition partition(fota::kStatusPartition);
    if (!partition.ok()) return fail(kNotOpen);
    if (partition.block_size() < kSize) {
        TRACE(ERROR, "BlockSize too small");
        return fail(kBlockTooSmall);
    }
    // A whole block is written at a time, so the bytes behind the status block are filled as
    // erased.
    const fota::Buffer bytes = fota::erased_buffer(partition.block_size());
    if (bytes == nullptr) return fail(kNoMemory);
    encode(*block, bytes.get());

    // The copy that readers go by is changed when the other one is whole.
    const auto current = current_copy(partition);
    const std::uint32_t last = current ? current->index : 0;
    // If copy 0 is current, the order is 1, then 0; if copy 1 is, 0 comes first. A failure at the
    // first write returns at once and leaves the current copy as it was.
    for (const std::uint32_t index : {1 - last, last}) {
        const std::uint32_t offset = index * partition.block_size();
        if (!m2mb_fota_base_partition_block_write(fota::kStatusPartition, offset, bytes.get())) {
            return fail(kNotWritten);
        }
    }
    return m2mb::kDone;
}

int fota_stat_boot_check() {
    const Lock lock(g.mutex);
    // A partition that cannot be opened and a block that is unreadable or invalid are both tried
    // again, up to ten times. A valid block ends the loop whatever its state.
    for (int tries = 0; tries < kBootTries; ++tries) {
        fota_flash flash;
        if (fota_flash_open(&flash, "0:T_FOTA_STAT") != kFotaFlashOk) continue;
        const auto copy = read_at_boot(flash);
        fota_flash_close(&flash);
        if (!copy || !copy->block.is_valid()) continue;
        // A state up to the last image means that an installation is due or was interrupted.
        if (copy->block.state <= fota::kLastImage) fota_pending_flag_set();
        break;
    }
    // Returns 0 even when all tries have failed; the flag then keeps its value, false unless it
    // was set before.
    return 0;
}

void fota_pending_flag_set() { g.is_pending = true; }
int fota_pending_flag_get() { return g.is_pending; }
