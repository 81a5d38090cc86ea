/*
 * Adapts the kernel's mutexes and signals to the calls that the engine makes. The objects live on
 * the heap from create to destroy, and the timed waits share one conversion of time. Mutexes have
 * two pairs of calls, one that can write a trace line and one that does not; both work on the same
 * object, so a mutex locked by one may be unlocked by the other. One bit of a signal is set aside
 * for waking the task.
 */
#include "dataservices/netservice/mqtt/port.h"

#include "core/kernel/time_counts.h"
#include "core/memory/heap.h"

namespace {

constexpr std::uint32_t kWorkBit = 2;

bool is_traced() { return msg::is_wanted(kMsgSubsystem, kMsgLow); }
unsigned own_id() { return reinterpret_cast<unsigned>(mqtt_task_self()); }
int own_priority() { return kron_thread_get_priority(mqtt_task_self()); }

// Only -1 means no limit. Any other negative time is widened with its sign and becomes a huge
// count: -5 gives 2^64 - 5.
std::uint64_t timeout_of(std::int32_t time) { return time == mqtt::kForever ? kKronForever : time; }

}  // namespace

kron_mutex_t* mqtt_mutex_create() {
    auto* mutex = static_cast<kron_mutex_t*>(heap::calloc(1, sizeof(kron_mutex_t)));
    if (mutex != nullptr) kron_pimutex_init(mutex);
    return mutex;
}

void mqtt_mutex_destroy(kron_mutex_t* mutex) {
    kron_pimutex_destroy(mutex);
    heap::free(mutex);
}

void mqtt_mutex_lock(kron_mutex_t* mutex, const char* file, int line) {
    kron_pimutex_lock(mutex);
    if (!is_traced()) return;
    MSG_TEXT(kMsgLow, "[%s,%d] >>>>>> LOCK MUTEX %p SUCCESS for tid: %u with prio: %d", file, line,
             mutex, own_id(), own_priority());
}

void mqtt_mutex_unlock(kron_mutex_t* mutex, const char* file, int line) {
    kron_pimutex_unlock(mutex);
    // The line is written after the release, so the next owner's LOCK line may precede it in the
    // log.
    if (!is_traced()) return;
    MSG_TEXT(kMsgLow, "[%s,%d] >>>>>> UNLOCK MUTEX %p SUCCESS for tid: %u with prio: %d", file,
             line, mutex, own_id(), own_priority());
}

int mqtt_mutex_lock_timed(kron_mutex_t* mutex, std::int32_t time) {
    if (mutex == nullptr) return -1;
    const int result =
        time == 0 ? kron_pimutex_try_lock(mutex) : kron_pimutex_lock_timed(mutex, timeout_of(time));
    return result == 0 ? 0 : mqtt::kMutexBusy;
}

int mqtt_mutex_unlock_plain(kron_mutex_t* mutex) {
    if (mutex == nullptr) return -1;
    kron_pimutex_unlock(mutex);
    return 0;
}

kron_signal_t* mqtt_sig_create() {
    auto* signal = static_cast<kron_signal_t*>(heap::calloc(1, sizeof(kron_signal_t)));
    if (signal != nullptr) kron_signal_init(signal);
    return signal;
}

void mqtt_sig_destroy(kron_signal_t* signal) {
    kron_signal_destroy(signal);
    heap::free(signal);
}

void mqtt_sig_set(kron_signal_t* signal, std::uint32_t bits) { kron_signal_set(signal, bits); }

int mqtt_sig_wait(kron_signal_t* signal, std::uint32_t bits, bool all, bool clears,
                  std::int32_t time) {
    std::uint32_t found;
    const std::uint32_t flags = (all ? kSignalAll : 0) | (clears ? kSignalClear : 0);
    return kron_signal_wait_timed(signal, bits, flags, &found, timeout_of(time));
}

void mqtt_sig_post(kron_signal_t* signal) { mqtt_sig_set(signal, kWorkBit); }

// The wait clears the bit, and several posts before it leave just one bit set. A single wake may
// therefore stand for much work.
int mqtt_sig_wait_work(kron_signal_t* signal, std::int32_t time) {
    return mqtt_sig_wait(signal, kWorkBit, false, true, time);
}
