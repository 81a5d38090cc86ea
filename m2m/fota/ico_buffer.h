// Buffers for partition contents that come from "STATIC_POOL": they need no heap.
#pragma once

#include <cstdint>

#include "core/kernel/memory/memory.h"

int ico_buf_alloc(kron_mem_region_t* region, std::uint8_t** buffer,
                  std::uint32_t size);  // 0: zeroed
void ico_buf_free(kron_mem_region_t region, std::uint8_t* buffer);

namespace fota {

struct FreeIcoBuffer {
    void operator()(std::uint8_t* bytes) const { ico_buf_free(region, bytes); }

    kron_mem_region_t region = nullptr;
};

// One of them, for a scope.
class IcoBuffer {
  public:
    explicit IcoBuffer(std::uint32_t size) { ico_buf_alloc(&region_, &bytes_, size); }
    ~IcoBuffer() { ico_buf_free(region_, bytes_); }
    IcoBuffer(const IcoBuffer&) = delete;
    IcoBuffer& operator=(const IcoBuffer&) = delete;

    std::uint8_t* get() const { return bytes_; }  // null: there was no room

  private:
    kron_mem_region_t region_ = nullptr;
    std::uint8_t* bytes_ = nullptr;
};

}  // namespace fota
