/*
 * Implements counting semaphores on top of the shared object records and wait lists. A get takes
 * from the count or, at zero, goes to wait_for; a put hands its unit straight to the first waiter
 * and raises the count only when nobody waits.
 */
#include <limits>

#include "platform/kernel/threads.h"

namespace kernel {
namespace {

struct SemaphoreRecord final : Record {
    static constexpr Kind kKind = Kind::kSemaphore;

    std::uint32_t count = 0;
};

}  // namespace

Status semaphore_create(Semaphore* semaphore, const char* name, std::uint32_t count,
                        std::size_t block_size) {
    const KernelCall call;
    auto record = std::make_unique<SemaphoreRecord>();
    record->count = count;
    return enter(semaphore, std::move(record), name, block_size);
}

Status semaphore_delete(Semaphore* semaphore) {
    const KernelCall call;
    return remove_object<SemaphoreRecord>(semaphore);
}

Status semaphore_get(Semaphore* semaphore, Ticks wait) {
    const KernelCall call;
    auto* record = find<SemaphoreRecord>(semaphore);
    if (record == nullptr) return not_found(semaphore);
    // No decrement follows a wait: the put that ends it never added its unit to the count.
    if (record->count == 0) return wait_for(*record, wait, kNoInstance);
    --record->count;
    return kSuccess;
}

Status semaphore_put(Semaphore* semaphore) {
    // With this ceiling a put at 4294967295 is refused instead of wrapping the count to 0.
    return semaphore_put_below(semaphore, std::numeric_limits<std::uint32_t>::max());
}

Status semaphore_put_below(Semaphore* semaphore, std::uint32_t ceiling) {
    const KernelCall call;
    auto* record = find<SemaphoreRecord>(semaphore);
    if (record == nullptr) return not_found(semaphore);
    // With a ceiling of 3, puts succeed at counts 0, 1 and 2. A ceiling of 0 refuses even when a
    // thread waits.
    if (record->count >= ceiling) return kCeilingExceeded;
    if (ThreadRecord* waiter = record->waiters.first()) {
        end_wait(*waiter, kSuccess);
    } else {
        ++record->count;
    }
    return kSuccess;
}

Status semaphore_prioritise(Semaphore* semaphore) {
    const KernelCall call;
    return prioritise_waiters<SemaphoreRecord>(semaphore);
}

Status semaphore_info(const Semaphore* semaphore, ObjectInfo* info) {
    const KernelCall call;
    const auto* record = find<SemaphoreRecord>(semaphore);
    return record != nullptr ? describe(*record, record->count, info) : not_found(semaphore);
}

}  // namespace kernel
