#include "keymaster/services/memory.h"

#include <algorithm>
#include <cstring>

#include "platform/secure/tabase/tabase.h"

void* km_malloc(std::size_t size) {
    void* block = vault_malloc(size);
    if (block != nullptr) std::memset(block, 0, size);
    return block;
}

void km_free(void* block) {
    if (block != nullptr) vault_free(block);
}

int km_memcmp_ct(const void* left, const void* right, std::size_t length) {
    const volatile std::uint8_t* a = static_cast<const std::uint8_t*>(left);
    const volatile std::uint8_t* b = static_cast<const std::uint8_t*>(right);
    unsigned difference = 0;
    for (std::size_t i = 0; i < length; ++i) difference |= a[i] ^ b[i];
    return (difference + 0xFF) >> 8;
}

namespace km {

void erase(void* data, std::size_t length) {
    if (length == 0) return;
    std::memset(data, 0, length);
    asm volatile("" : : "r"(data) : "memory");
}

int Buffer::allocate(std::size_t size) {
    clear();
    if (size == 0) return kOk;
    data_ = static_cast<std::uint8_t*>(km_malloc(size));
    if (data_ == nullptr) return kNoMemory;
    size_ = size;
    return kOk;
}

int Buffer::assign(Bytes bytes) {
    if (const int error = allocate(bytes.size())) return error;
    std::ranges::copy(bytes, data_);
    return kOk;
}

void Buffer::clear() {
    erase(data_, size_);
    km_free(data_);
    data_ = nullptr;
    size_ = 0;
}

}  // namespace km
