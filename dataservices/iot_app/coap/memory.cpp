#include "dataservices/iot_app/coap/memory.h"

#include <cstring>

#include "core/kernel/module/module.h"
#include "core/memory/heap.h"
#include "dataservices/iot_app/log/log.h"

IOTAPP_LOG_SOURCE("coap_utils");

namespace coap {

bool Memory::is_there() const {
    if (!is_pool()) return true;
    const auto record =
        region_ ? read(static_cast<const net_region_record*>(region_->record)) : std::nullopt;
    if (!record) {
        IOTAPP_LOG(ERROR, "COAP:DAM APPLICATION : uspace Memory Pointer not found\n");
    } else if (record->pool == nullptr) {
        IOTAPP_LOG(ERROR, "COAP: user_space_address Found\n");
    }
    return record && record->pool != nullptr;
}

void* Memory::allocate(std::uint32_t size, const void* content) const {
    void* block = nullptr;
    if (!is_pool()) {
        block = heap::malloc(size);
        if (block != nullptr && content != nullptr) std::memcpy(block, content, size);
    } else if (!region_ ||
               net::region_allocate(*region_, size, &block, content) != net::kRegionOk) {
        IOTAPP_LOG(ERROR, "COAP:Failed to Allocate User Space memory\n");
    }
    return block;
}

void Memory::release(const void* block) const {
    if (block == nullptr) return;
    void* const own = const_cast<void*>(block);
    is_pool() ? void(kron_module_release(module_, own)) : heap::free(own);
}

bool Memory::holds(const void* from, std::uint32_t size) const {
    if (size == 0) return true;
    return from != nullptr &&
           (!is_pool() || modules::may_access(module_, reinterpret_cast<std::uint32_t>(from), size,
                                              modules::Access::kRead));
}

std::optional<std::string_view> Memory::text(const void* from, std::uint32_t longest) const {
    const char* const start = static_cast<const char*>(from);
    for (std::uint32_t length = 0; length <= longest && holds(start + length, 1); ++length) {
        if (start[length] == '\0') return std::string_view(start, length);
    }
    return {};
}

bool Memory::write(void* to, const void* from, std::uint32_t size) const {
    return kron_copy_to_module(module_, to, size, from, size) == 0;
}

}  // namespace coap
