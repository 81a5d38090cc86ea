// What the sources of this folder share.
#pragma once

#include "core/memory/dsm/dsm.h"

namespace dsm {

// Holds the lock of a pool or of a watermark queue.
class LockGuard {
  public:
    explicit LockGuard(kron_mutex_t*& lock) : lock_(&lock) { dsmi_lock(lock_); }
    ~LockGuard() { dsmi_unlock(lock_); }
    LockGuard(const LockGuard&) = delete;
    LockGuard& operator=(const LockGuard&) = delete;

  private:
    kron_mutex_t** lock_;
};

inline std::uint8_t* data_area(dsm_item_type* item) {
    return reinterpret_cast<std::uint8_t*>(item + 1);
}
inline const std::uint8_t* data_area(const dsm_item_type* item) {
    return reinterpret_cast<const std::uint8_t*>(item + 1);
}
// Behind the data area.
inline std::uint32_t& trailer(dsm_item_type* item) {
    return *reinterpret_cast<std::uint32_t*>(data_area(item) + item->pool->item_size);
}

inline constexpr std::uint32_t kItemCookie = 0x4EAD4EAD;
inline constexpr std::uint32_t kTrailerCookie = 0xF007F007;
inline constexpr std::uint32_t kPoolCookie = 0x7AB1E5E7;
inline constexpr std::uint8_t kFreedFill = 0xAA;

// Report that the number of free items has changed to `pool.free_count`.
void levels_after_take(dsm_pool_mgmt_type& pool);
void levels_after_return(dsm_pool_mgmt_type& pool);
void clear_levels(dsm_pool_mgmt_type& pool);

}  // namespace dsm
