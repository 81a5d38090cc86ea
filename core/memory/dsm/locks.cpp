/*
 * Heap-allocated mutexes held through a slot of the caller's: creating fills the slot or stops
 * with a fatal error, destroying frees the mutex and nulls the slot, and locking skips a null slot
 * address.
 */
#include "core/debugtools/err.h"
#include "core/memory/dsm/dsm.h"
#include "core/memory/heap.h"

void dsmi_lock_create(kron_mutex_t** lock) {
    *lock = static_cast<kron_mutex_t*>(heap::malloc(sizeof **lock));
    if (*lock == nullptr) ERR_FATAL("dsmi", __LINE__, lock, 0, 0);
    const std::uint32_t status = kron_pimutex_init(*lock);
    if (status != 0) ERR_FATAL("dsmi", __LINE__, lock, status, 0);
}

void dsmi_lock_destroy(kron_mutex_t** lock) {
    kron_pimutex_destroy(*lock);
    heap::free(*lock);
    *lock = nullptr;
}

void dsmi_lock(kron_mutex_t** lock) {
    if (lock != nullptr) kron_pimutex_lock(*lock);
}

void dsmi_unlock(kron_mutex_t** lock) {
    if (lock != nullptr) kron_pimutex_unlock(*lock);
}
