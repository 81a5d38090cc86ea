// Records that hold a secret. Customer modules can read the module layer's heap, where a task's
// stack lies too, so these come from the firmware's own heap and are cleared before they go.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>

#include "core/memory/heap.h"

namespace lwm2m {

inline void wipe(void* secret, std::size_t size) {
    for (auto* byte = static_cast<volatile char*>(secret); size != 0; --size) *byte++ = 0;
}

struct FreeSecret {
    template <typename T>
    void operator()(T* record) const {
        record->~T();
        wipe(record, sizeof *record);
        heap::free(record);
    }
};
template <typename T>
using SecretPtr = std::unique_ptr<T, FreeSecret>;

// Empty without memory.
template <typename T>
SecretPtr<T> make_secret() {
    void* block = heap::calloc(1, sizeof(T));
    return SecretPtr<T>(block != nullptr ? new (block) T{} : nullptr);
}

struct FreeSecretBytes {
    void operator()(std::uint8_t* bytes) const {
        wipe(bytes, size);
        heap::free(bytes);
    }
    std::size_t size = 0;
};
using SecretBytes = std::unique_ptr<std::uint8_t[], FreeSecretBytes>;

// Empty without memory, too.
inline SecretBytes make_secret_bytes(std::size_t size) {
    return {static_cast<std::uint8_t*>(heap::calloc(1, size)), FreeSecretBytes{size}};
}

// A secret on the stack.
template <typename T>
struct Wiped {
    ~Wiped() { wipe(&value, sizeof value); }
    T value = {};
};

}  // namespace lwm2m
