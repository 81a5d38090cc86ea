// What an update stands on: partitions by number (package/partitions.h) and byte offset, buffers,
// and the pin that shows it at work. The calls answer 1, or 0 after a log line.
#pragma once

#include <cstdint>
#include <cstring>
#include <memory>

#include "m2m/fota/flash.h"
#include "m2m/fota/ico_buffer.h"
#include "m2m/fota/package/partitions.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/result/result.h"

int m2mb_fota_base_partition_name_get(std::uint32_t id, const char** name);
// In bytes. The package area's size is its own, not that of the partition in which it lies.
int m2mb_fota_base_partition_info_get(std::uint32_t id, std::uint32_t* block_size,
                                      std::uint32_t* size);
int m2mb_fota_base_partition_info_get_extended(std::uint32_t id, std::uint32_t* block_size,
                                               std::uint32_t* size, std::uint32_t* page_size);
// From an offset in the package area to one in its flash partition; others stay.
int m2mb_fota_base_offset_adjust(std::uint32_t id, std::uint32_t* offset);

// All of these fail for a range that does not lie inside the partition or area.
int m2mb_fota_base_partition_data_read(std::uint32_t id, std::uint32_t offset, void* buffer,
                                       std::uint32_t size);
// Whole pages, into a block that was erased.
int m2mb_fota_base_partition_data_write(std::uint32_t id, std::uint32_t offset, const void* data,
                                        std::uint32_t size);
// Erases the block that holds the offset.
int m2mb_fota_base_partition_block_unlock(std::uint32_t id, std::uint32_t offset);
// One block, at a block's beginning. The write erases it first.
int m2mb_fota_base_partition_block_write(std::uint32_t id, std::uint32_t offset, const void* data);
int m2mb_fota_base_partition_block_read(std::uint32_t id, std::uint32_t offset, void* buffer);
int m2mb_fota_base_partition_block_erase(std::uint32_t id, std::uint32_t offset);

// For `fota::kRam` alone. The address is not checked: it must never come from a package.
int m2mb_fota_base_ram_read(std::uint32_t id, std::uint32_t address, void* buffer,
                            std::uint32_t size);
int m2mb_fota_base_ram_write(std::uint32_t id, std::uint32_t address, const void* data,
                             std::uint32_t size);

int m2mb_fota_base_alloc(std::uint32_t size, void** out);  // from the module layer's heap
int m2mb_fota_base_free(void* buffer);                     // 0 for null

int m2mb_fota_base_led_init();
int m2mb_fota_base_led_toggle();  // 0 before the init
int m2mb_fota_base_led_blink();   // toggles at most once a second

int m2mb_fota_base_disable_lpm();                      // this board has no low-power mode to leave
inline constexpr char kFotaUpiVersion[] = "10.6.2.1";  // the installer's
int m2mb_fota_base_upi_version_get(char* text);        // with room for that text

namespace fota {

inline constexpr std::uint8_t kErased = 0xFF;

inline bool is_erased(const std::uint8_t* bytes, std::uint32_t size) {
    return bytes[0] == kErased && std::memcmp(bytes, bytes + 1, size - 1) == 0;
}

// Open for a scope. Opening asks for the state of every block, so whoever has much to do holds one:
// the calls above then share it. Three flash partitions can be open in the whole system.
class Partition {
  public:
    explicit Partition(std::uint32_t id);
    ~Partition();
    Partition(const Partition&) = delete;
    Partition& operator=(const Partition&) = delete;

    bool ok() const { return size_ != 0; }
    std::uint32_t size() const { return size_; }
    std::uint32_t block_size() const { return block_size_; }
    std::uint32_t page_size() const { return page_size_; }
    bool holds(std::uint64_t offset, std::uint64_t count) const {
        return ok() && offset + count <= size_;
    }

    const char* name() const { return name_; }
    fota_flash flash() const { return flash_; }
    std::uint32_t start() const { return start_; }  // in the flash partition

  private:
    const char* name_ = nullptr;
    fota_flash flash_ = nullptr;
    std::uint32_t start_ = 0, size_ = 0, block_size_ = 0, page_size_ = 0;
};

// Not from a heap, which customer modules may have filled.
using Buffer = std::unique_ptr<std::uint8_t[], FreeIcoBuffer>;
Buffer erased_buffer(std::uint32_t size);  // all 0xFF; empty when there is no memory

}  // namespace fota
