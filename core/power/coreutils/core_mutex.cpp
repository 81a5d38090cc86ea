/*
 * Gives the power framework locks that share one interface, each calling through its table of
 * operations. A plain one wraps a kernel mutex on the heap; the other kind is a single static
 * object whose operations do nothing. A global switch bypasses locking and unlocking for both.
 */
#include "core/power/coreutils/core_mutex.h"

#include "core/debugtools/err.h"
#include "core/kernel/mutexes.h"
#include "core/memory/heap.h"

struct core_mutex_operations {
    int (*lock)(core_mutex* mutex);
    int (*try_lock)(core_mutex* mutex);
    int (*unlock)(core_mutex* mutex);
    int (*destroy)(core_mutex* mutex);
};

namespace {

constexpr std::uint32_t kRefusedAttribute = 1 << 1;

bool lockless;

kron_mutex_t* plain(core_mutex* mutex) { return static_cast<kron_mutex_t*>(mutex->implementation); }

constexpr core_mutex_operations kPlain = {
    .lock = [](core_mutex* mutex) { return static_cast<int>(kron_pimutex_lock(plain(mutex))); },
    .try_lock = [](core_mutex* mutex) { return kron_pimutex_try_lock(plain(mutex)); },
    .unlock = [](core_mutex* mutex) { return static_cast<int>(kron_pimutex_unlock(plain(mutex))); },
    .destroy =
        [](core_mutex* mutex) {
            // The kernel's mutex goes before the memory it lies in, and the outer object last,
            // since it holds the pointer to that memory.
            kron_pimutex_destroy(plain(mutex));
            heap::free(mutex->implementation);
            heap::free(mutex);
            return 0;
        },
};

// Serves as `destroy` too: the shared object is static and must never reach the heap's `free`.
int nothing(core_mutex*) { return 0; }
constexpr core_mutex_operations kNoLock = {nothing, nothing, nothing, nothing};
core_mutex no_lock = {nullptr, &kNoLock, kCoreMutexNoLock};

}  // namespace

core_mutex* core_mutex_create(std::uint32_t type, std::uint32_t attributes) {
    // Checked before the type, so it holds for the lockless kind as well.
    if ((attributes & kRefusedAttribute) != 0) ERR_FATAL("core_mutex", __LINE__, attributes, 0, 0);
    if (type == kCoreMutexNoLock) return &no_lock;

    auto* mutex = static_cast<core_mutex*>(heap::malloc(sizeof(core_mutex)));
    void* implementation = heap::calloc(1, sizeof(kron_mutex_t));
    if (mutex == nullptr || implementation == nullptr) ERR_FATAL("core_mutex", __LINE__, 0, 0, 0);
    *mutex = {implementation, &kPlain, kCoreMutexPlain};
    kron_pimutex_init(plain(mutex));
    return mutex;
}

// The switch must not change between a lock and its unlock: a mutex locked before the switch goes
// on and unlocked during it would stay locked.
int core_mutex_lock(core_mutex* mutex) { return lockless ? 0 : mutex->operations->lock(mutex); }

int core_mutex_try_lock(core_mutex* mutex) {
    return lockless ? 0 : mutex->operations->try_lock(mutex);
}

int core_mutex_unlock(core_mutex* mutex) { return lockless ? 0 : mutex->operations->unlock(mutex); }

// Not subject to the switch: memory is released in lockless mode too.
void core_mutex_destroy(core_mutex* mutex) { mutex->operations->destroy(mutex); }

void core_mutex_set_lockless(bool on) { lockless = on; }
