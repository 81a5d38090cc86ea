// Where the messages of a session lie: in the heap, or in the pool of the module that owns it.
//
// A module can change what lies in its pool, or give the pool up, whenever the firmware makes a
// kernel call. So the library reads and writes there through this class, and works on copies.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "dataservices/netservice/regions/regions.h"

namespace coap {

class Memory {
  public:
    Memory() = default;  // the heap
    // Without a region, nothing can be allocated.
    Memory(std::uint32_t module, const std::optional<net_shm_region>& region)
        : module_(module), region_(region) {}

    bool is_pool() const { return module_ != 0; }
    bool is_there() const;  // the heap, or a pool that the module has named

    // Null on failure. The caller may write the block until its next kernel call.
    void* allocate(std::uint32_t size, const void* content = nullptr) const;
    void release(const void* block) const;  // null is ignored

    // True for no bytes.
    bool holds(const void* from, std::uint32_t size) const;
    // A terminated text of at most so many characters. It holds until the next kernel call.
    std::optional<std::string_view> text(const void* from, std::uint32_t longest) const;

    template <typename Record>
    Record* copy_of(const Record& record) const {
        return static_cast<Record*>(allocate(sizeof record, &record));
    }
    template <typename Record>
    std::optional<Record> read(const Record* from) const {
        return holds(from, sizeof *from) ? std::optional(*from) : std::nullopt;
    }
    [[nodiscard]] bool write(void* to, const void* from, std::uint32_t size) const;

  private:
    std::uint32_t module_ = 0;
    std::optional<net_shm_region> region_;
};

}  // namespace coap
