#include "m2m/m2mb/backup/partition.h"

#include <algorithm>

#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("m2mb_backup", TC_BACKUP);

namespace backup {

Partition::Partition() {
    fota_flash_info info;
    if (m2mb_fota_base_flash_open(&flash_, "0:BACKUP") != 0) return;
    if (m2mb_fota_base_flash_get_info(flash_, &info) != 0) return;
    size_ = info.usable_blocks * info.block_kb * 1024;
    if (size_ == 0) {
        TRACE(ERROR, "PartitionSize failure");
        return;
    }
    page_size_ = info.page_kb * 1024;
    block_pages_ = info.block_kb / info.page_kb;
}

Partition::~Partition() {
    if (flash_ != nullptr) m2mb_fota_base_flash_close(&flash_);
}

bool Partition::read(std::uint32_t offset, std::span<std::uint8_t> out) const {
    return fota_flash_read_bytes(flash_, offset, out.size(), out.data()) == kFotaFlashOk;
}

bool Partition::read_header(Header* out) const {
    std::uint8_t bytes[kHeaderSize];
    if (!read(0, bytes)) return false;
    ByteReader in(bytes);
    out->size = in.le32();
    out->crc.header = in.le32();
    out->crc.code = in.le32();
    out->path_crc = in.le32();
    return true;
}

bool Partition::erase_copy() const { return m2mb_fota_base_flash_erase_blocks(flash_, 0, 1) == 0; }

Writer::Writer(const Partition& partition)
    : partition_(partition),
      buffer_(static_cast<std::uint8_t*>(m2mb_os_malloc(partition.page_size()))) {}

bool Writer::m2mb_backup_write_partition(std::span<const std::uint8_t> data) {
    while (!data.empty()) {
        const std::size_t count =
            std::min<std::size_t>(data.size(), partition_.page_size() - used_);
        std::copy_n(data.begin(), count, buffer_.get() + used_);
        used_ += count;
        data = data.subspan(count);
        if (used_ == partition_.page_size() && !write_page()) return false;
    }
    return true;
}

bool Writer::m2mb_backup_write_last_block() {
    if (used_ == 0) return true;
    std::fill(buffer_.get() + used_, buffer_.get() + partition_.page_size(), 0xFF);
    return write_page();
}

bool Writer::write_page() {
    const std::uint32_t block_pages = partition_.block_pages();
    if (page_ % block_pages == 0 &&
        m2mb_fota_base_flash_erase_blocks(partition_.flash(), page_ / block_pages, 1) != 0) {
        return false;
    }
    used_ = 0;
    return m2mb_fota_base_flash_write_pages(partition_.flash(), page_++, 1, buffer_.get()) == 0;
}

}  // namespace backup
