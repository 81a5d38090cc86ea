// The keys of thread-local values. The values lie in the thread's block, where only it writes.
#include <bit>

#include "core/kernel/mutexes.h"
#include "core/kernel/results.h"
#include "core/kernel/threads.h"

namespace {

constexpr int kKeys = 16;

struct {
    kron_mutex_t mutex;
    std::uint32_t used;  // bit k: key k
    void (*destructors[kKeys])(void* value);
} g;

bool is_key(int key) { return key >= 0 && key < kKeys; }

}  // namespace

void kron_tls_init() { kron_pimutex_init(&g.mutex); }

int kron_tls_create_key(int* key, void (*destructor)(void* value)) {
    if (key == nullptr) return kKronBadArgument;
    Lock lock(g.mutex);
    const int free = std::countr_one(g.used);
    if (!is_key(free)) return kKronNoKey;
    g.used |= 1u << free;
    g.destructors[free] = destructor;
    *key = free;
    return kKronOk;
}

int kron_tls_delete_key(int key) {
    if (!is_key(key)) return kKronBadArgument;
    Lock lock(g.mutex);
    if ((g.used & 1u << key) == 0) return kKronKeyNotAllocated;
    g.used &= ~(1u << key);
    g.destructors[key] = nullptr;
    return kKronOk;
}

int kron_tls_set_specific(int key, std::uint32_t value) {
    if (!is_key(key)) return kKronBadArgument;
    const kron_thread_t self = kernel::current();
    if (self == nullptr) return kKronKernelFailure;
    self->slots[key] = value;
    return kKronOk;
}

std::uint32_t kron_tls_get_specific(int key) {
    if (!is_key(key)) return static_cast<std::uint32_t>(kKronBadArgument);
    const kron_thread_t self = kernel::current();
    return self == nullptr ? static_cast<std::uint32_t>(kKronKernelFailure) : self->slots[key];
}
