// The partition with the copy: a header of 64 bytes, then the image.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/fota/flash.h"
#include "m2m/m2mb/backup/backup.h"
#include "m2m/m2mb/os/owned.h"

namespace backup {

inline constexpr std::uint32_t kHeaderSize = 64;

struct Header {
    std::uint32_t size;  // of the image
    M2MB_BACKUP_CRC_T crc;
    std::uint32_t path_crc;  // all ones in a copy of an older firmware
};

// Open for a scope.
class Partition {
  public:
    Partition();
    ~Partition();
    Partition(const Partition&) = delete;
    Partition& operator=(const Partition&) = delete;

    std::uint32_t size() const { return size_; }  // bytes; 0: it cannot be used
    std::uint32_t page_size() const { return page_size_; }
    std::uint32_t block_pages() const { return block_pages_; }
    fota_flash flash() const { return flash_; }

    bool read(std::uint32_t offset, std::span<std::uint8_t> out) const;
    bool read_header(Header* out) const;
    bool erase_copy() const;

  private:
    fota_flash flash_ = nullptr;
    std::uint32_t size_ = 0;
    std::uint32_t page_size_ = 0;
    std::uint32_t block_pages_ = 0;
};

// Writes from the partition's start on. Each block is erased before its first page.
class Writer {
  public:
    explicit Writer(const Partition& partition);

    bool ok() const { return buffer_ != nullptr; }  // false: no memory
    bool m2mb_backup_write_partition(std::span<const std::uint8_t> data);
    bool m2mb_backup_write_last_block();  // what is left, filled up with 0xFF

  private:
    bool write_page();

    const Partition& partition_;
    m2mb::Ptr<std::uint8_t[]> buffer_;
    std::uint32_t used_ = 0;
    std::uint32_t page_ = 0;
};

}  // namespace backup
