#include "m2m/fota/base.h"

#include <algorithm>
#include <iterator>

#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_fota_base.c", TC_FOTA);

namespace {

using fota::Partition;

constexpr std::uint32_t kBackupBlocks = 10;  // behind the package area

// Which step of an operation has failed, for the log. The flash layer's results stand beside them.
enum Step : int {
    kNullArgument = -1,
    kNoSize = -2,
    kNoMemory = -3,
    kUnknownId = -4,
    kNotOpen = -5,
    kOutside = -6,
    kUnaligned = -7,
    kRamReadNull = -10,
    kRamReadId = -11,
    kRamWriteNull = -20,
    kRamWriteId = -21,
};

std::uint32_t g_area_offset;  // 0 until it is known

int fail(int step) {
    TRACE(ERROR, "Error %d", step);
    return m2mb::kFailed;
}

int done_unless(int step) { return step == 0 ? m2mb::kDone : fail(step); }

int check_range(const Partition& partition, std::uint32_t offset, std::uint32_t size) {
    if (!partition.ok()) return kNotOpen;
    return partition.holds(offset, size) ? 0 : kOutside;
}

int check_block(const Partition& partition, std::uint32_t offset) {
    if (const int wrong = check_range(partition, offset, partition.block_size())) return wrong;
    return offset % partition.block_size() == 0 ? 0 : kUnaligned;
}

int erase(const Partition& partition, std::uint32_t offset) {
    const std::uint32_t block = (partition.start() + offset) / partition.block_size();
    return m2mb_fota_base_flash_erase_blocks(partition.flash(), block, 1);
}

int write(const Partition& partition, std::uint32_t offset, const void* data, std::uint32_t size) {
    const std::uint32_t page = partition.page_size();
    return m2mb_fota_base_flash_write_pages(partition.flash(), (partition.start() + offset) / page,
                                            size / page, data);
}

int read(const Partition& partition, std::uint32_t offset, void* buffer, std::uint32_t size) {
    return m2mb_fota_base_flash_result_map(
        fota_flash_read_bytes(partition.flash(), partition.start() + offset, size, buffer));
}

}  // namespace

namespace fota {

Partition::Partition(std::uint32_t id) {
    fota_flash_info info;
    if (!m2mb_fota_base_partition_name_get(id, &name_) ||
        !m2mb_fota_base_offset_adjust(id, &start_) ||
        !done_unless(m2mb_fota_base_flash_open(&flash_, name_)) ||
        !done_unless(m2mb_fota_base_flash_get_info(flash_, &info))) {
        return;
    }
    page_size_ = info.page_kb * 1024;
    block_size_ = info.block_kb * 1024;
    if (page_size_ == 0 || block_size_ == 0) {
        TRACE(ERROR, "Bad info");
        return;
    }
    const std::uint32_t whole = info.usable_blocks * block_size_;
    const std::uint32_t around = id == kPackageArea ? start_ + kBackupBlocks * block_size_ : 0;
    size_ = whole - std::min(whole, around);
    if (size_ == 0) TRACE(ERROR, "PartitionSize failure");
}

Partition::~Partition() {
    if (flash_ != nullptr) m2mb_fota_base_flash_close(&flash_);
}

Buffer erased_buffer(std::uint32_t size) {
    FreeIcoBuffer free;
    std::uint8_t* bytes = nullptr;
    ico_buf_alloc(&free.region, &bytes, size);
    if (bytes != nullptr) std::memset(bytes, kErased, size);
    return Buffer(bytes, free);
}

}  // namespace fota

int m2mb_fota_base_partition_name_get(std::uint32_t id, const char** name) {
    if (name == nullptr) return fail(kNullArgument);
    const auto* row = std::ranges::find(fota::kPartitionNames, id, &fota::PartitionName::id);
    if (row == std::end(fota::kPartitionNames)) return fail(kUnknownId);
    *name = row->name;
    return m2mb::kDone;
}

int m2mb_fota_base_partition_info_get(std::uint32_t id, std::uint32_t* block_size,
                                      std::uint32_t* size) {
    std::uint32_t page_size;
    return m2mb_fota_base_partition_info_get_extended(id, block_size, size, &page_size);
}

int m2mb_fota_base_partition_info_get_extended(std::uint32_t id, std::uint32_t* block_size,
                                               std::uint32_t* size, std::uint32_t* page_size) {
    if (block_size == nullptr || size == nullptr || page_size == nullptr)
        return fail(kNullArgument);
    const Partition partition(id);
    if (!partition.ok()) return fail(kNotOpen);
    *block_size = partition.block_size();
    *size = partition.size();
    *page_size = partition.page_size();
    return m2mb::kDone;
}

int m2mb_fota_base_offset_adjust(std::uint32_t id, std::uint32_t* offset) {
    const char* name;
    if (offset == nullptr) return fail(kNullArgument);
    if (id != fota::kPackageArea) return m2mb_fota_base_partition_name_get(id, &name);
    if (g_area_offset == 0) g_area_offset = Partition(fota::kApps).size();
    if (g_area_offset == 0) return fail(kNotOpen);
    if (*offset > UINT32_MAX - g_area_offset) return fail(kOutside);
    *offset += g_area_offset;
    return m2mb::kDone;
}

int m2mb_fota_base_partition_data_read(std::uint32_t id, std::uint32_t offset, void* buffer,
                                       std::uint32_t size) {
    if (id == fota::kRam) return m2mb_fota_base_ram_read(id, offset, buffer, size);
    if (size == 0) {
        TRACE(ERROR, "Size failure: %ld", long(size));
        return fail(kNoSize);
    }
    const Partition partition(id);
    if (const int wrong = check_range(partition, offset, size)) return fail(wrong);
    TRACE(DEBUG, "[%s] Rd Data Addr:0x%08X Size:0x%08X", partition.name(),
          partition.start() + offset, size);
    return done_unless(read(partition, offset, buffer, size));
}

int m2mb_fota_base_partition_data_write(std::uint32_t id, std::uint32_t offset, const void* data,
                                        std::uint32_t size) {
    const Partition partition(id);
    if (const int wrong = check_range(partition, offset, size)) return fail(wrong);
    if (size % partition.page_size() != 0) {
        TRACE(ERROR, "Bad size");
        return fail(kUnaligned);
    }
    if (offset % partition.page_size() != 0) {
        TRACE(ERROR, "Bad DataOffset");
        return fail(kUnaligned);
    }
    TRACE(DEBUG, "[%s] Wr Data Addr:0x%08X Size:0x%08X", partition.name(),
          partition.start() + offset, size);
    return done_unless(write(partition, offset, data, size));
}

int m2mb_fota_base_partition_block_unlock(std::uint32_t id, std::uint32_t offset) {
    const Partition partition(id);
    if (const int wrong = check_range(partition, offset, 1)) return fail(wrong);
    TRACE(DEBUG, "[%s] Un Block Addr:0x%08X", partition.name(), partition.start() + offset);
    return done_unless(erase(partition, offset));
}

int m2mb_fota_base_partition_block_write(std::uint32_t id, std::uint32_t offset, const void* data) {
    const Partition partition(id);
    std::uint32_t size = partition.block_size();
    if (id == fota::kRam && partition.ok()) return m2mb_fota_base_ram_write(id, offset, data, size);
    if (data == nullptr) return fail(kNullArgument);
    if (const int wrong = check_block(partition, offset)) return fail(wrong);
    TRACE(DEBUG, "[%s] Wr Block Addr:0x%08X", partition.name(), partition.start() + offset);
    if (const int failed = erase(partition, offset)) return fail(failed);

    // Pages of 0xFF at the block's end are as they should be already.
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    const std::uint32_t page = partition.page_size();
    while (size != 0 && fota::is_erased(bytes + size - page, page)) size -= page;
    return size == 0 ? m2mb::kDone : done_unless(write(partition, offset, data, size));
}

int m2mb_fota_base_partition_block_read(std::uint32_t id, std::uint32_t offset, void* buffer) {
    const Partition partition(id);
    if (const int wrong = check_block(partition, offset)) return fail(wrong);
    TRACE(DEBUG, "[%s] Rd Block Addr:0x%08X", partition.name(), partition.start() + offset);
    return done_unless(read(partition, offset, buffer, partition.block_size()));
}

int m2mb_fota_base_partition_block_erase(std::uint32_t id, std::uint32_t offset) {
    const Partition partition(id);
    if (!partition.ok()) return fail(kNotOpen);
    const fota::Buffer block = fota::erased_buffer(partition.block_size());
    if (block == nullptr) return fail(kNoMemory);
    return m2mb_fota_base_partition_block_write(id, offset, block.get());
}

int m2mb_fota_base_ram_read(std::uint32_t id, std::uint32_t address, void* buffer,
                            std::uint32_t size) {
    if (buffer == nullptr) return fail(kRamReadNull);
    if (id != fota::kRam) return fail(kRamReadId);
    TRACE(DEBUG, "[RAM] Rd Data Addr:0x%08X Size:0x%08X", address, size);
    std::memcpy(buffer, reinterpret_cast<const void*>(address), size);
    return m2mb::kDone;
}

int m2mb_fota_base_ram_write(std::uint32_t id, std::uint32_t address, const void* data,
                             std::uint32_t size) {
    if (data == nullptr) return fail(kRamWriteNull);
    if (id != fota::kRam) return fail(kRamWriteId);
    TRACE(DEBUG, "[RAM] Wr Data Addr:0x%08X Size:0x%08X", address, size);
    std::memcpy(reinterpret_cast<void*>(address), data, size);
    return m2mb::kDone;
}

int m2mb_fota_base_alloc(std::uint32_t size, void** out) {
    if (out == nullptr) return fail(kNullArgument);
    if (size == 0) return fail(kNoSize);
    *out = m2mb_os_malloc(size);
    return *out != nullptr ? m2mb::kDone : fail(kNoMemory);
}

int m2mb_fota_base_free(void* buffer) {
    return m2mb::done_if(buffer != nullptr && m2mb_os_free(buffer) == M2MB_OS_SUCCESS);
}

int m2mb_fota_base_disable_lpm() { return m2mb::kDone; }

int m2mb_fota_base_upi_version_get(char* text) {
    if (text == nullptr) return fail(kNullArgument);
    std::strcpy(text, kFotaUpiVersion);
    return m2mb::kDone;
}
