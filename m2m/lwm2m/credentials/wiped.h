// Secrets on the stack. Customer modules can read the module layer's heap, where a task's stack
// lies too, so none stays there longer than it is used.
#pragma once

#include <cstddef>
#include <cstring>

#include "m2m/m2mb/os/os.h"

namespace lwm2m {

inline void wipe(void* secret, std::size_t size) {
    for (auto* byte = static_cast<volatile char*>(secret); size != 0; --size) *byte++ = 0;
}

template <typename T>
struct Wiped {
    ~Wiped() { wipe(&value, sizeof value); }
    T value = {};
};

// Moves a result of `credentials.h` into `out`. False: it is null.
inline bool take_credential(char* credential, void* out, std::size_t size) {
    if (credential == nullptr) return false;
    std::memcpy(out, credential, size);
    wipe(credential, size);
    m2mb_os_free(credential);
    return true;
}

}  // namespace lwm2m
