#include "core/services/diag/osal/osal.h"

#include "core/kernel/start_thread.h"
#include "core/kernel/static_mutex.h"
#include "core/services/msg/msg.h"

namespace {

constexpr int kOk = 0;
constexpr int kFailed = 1;
constexpr int kNullArgument = 2;

constexpr std::uint32_t kStartSignal = 0x8000;
constexpr std::uint32_t kSleepSignal = 0x100;
constexpr std::uint32_t kStackRest = 8;  // of the requested size, not given to the kernel

struct Entry {
    kron_thread_t id;
    osal_thread* thread;
};

struct {
    StaticMutex table_mutex;
    StaticMutex timer_mutex;
    Entry threads[30];
    std::uint32_t last_error;
} g;
timer_group_type diag_timers;

int result(std::uint32_t status) { return status == 0 ? kOk : kFailed; }

int timer_result(int error) {
    if (error == kTimerOk) return kOk;
    g.last_error = static_cast<std::uint32_t>(error);
    return kFailed;
}

int define(timer_type* timer, timer_group_type* group, std::uint32_t type, timer_target target,
           std::uint32_t value) {
    if (timer == nullptr) return kNullArgument;
    *timer = {};
    return timer_result(timer_def_osal(timer, group, type, target, value));
}

int define_signal(timer_type* timer, timer_group_type* group, osal_thread* thread,
                  std::uint32_t bits) {
    if (thread == nullptr) return kNullArgument;
    return define(timer, group, kTimerNotifySignal, &thread->signal, bits);
}

// The entry of a thread, or a free one for none. The caller holds the mutex.
Entry* find(kron_thread_t id) {
    for (Entry& entry : g.threads) {
        if (entry.id == id) return &entry;
    }
    return nullptr;
}

}  // namespace

int osal_init_crit_sect(kron_mutex_t* section) { return osal_init_mutex(section); }
int osal_delete_crit_sect(kron_mutex_t* section) { return osal_delete_mutex(section); }
int osal_enter_crit_sect(kron_mutex_t* section) {
    return section == nullptr ? kNullArgument : result(kron_pimutex_lock(section));
}
int osal_exit_crit_sect(kron_mutex_t* section) {
    return section == nullptr ? kNullArgument : result(kron_pimutex_unlock(section));
}

int osal_init_mutex(kron_mutex_t* mutex) {
    return mutex == nullptr ? kNullArgument : result(kron_pimutex_init(mutex));
}
int osal_delete_mutex(kron_mutex_t* mutex) {
    if (mutex == nullptr) return kNullArgument;
    kron_pimutex_destroy(mutex);
    return kOk;
}
void osal_lock_mutex(kron_mutex_t* mutex) { osal_enter_crit_sect(mutex); }
void osal_unlock_mutex(kron_mutex_t* mutex) { osal_exit_crit_sect(mutex); }

int osal_set_sigs(osal_thread* thread, std::uint32_t bits) {
    return thread == nullptr ? kNullArgument : result(kron_signal_set(&thread->signal, bits));
}
int osal_reset_sigs(osal_thread* thread, std::uint32_t bits) {
    return thread == nullptr ? kNullArgument : result(kron_signal_clear(&thread->signal, bits));
}
int osal_get_sigs(osal_thread* thread, std::uint32_t* out) {
    if (thread == nullptr || out == nullptr) return kNullArgument;
    *out = kron_signal_get(&thread->signal);
    return kOk;
}

std::uint32_t osal_thread_wait(osal_thread* thread, std::uint32_t mask) {
    return thread == nullptr ? 0 : kron_signal_wait(&thread->signal, mask, 0);
}
std::uint32_t osal_timed_wait(osal_thread* thread, std::uint32_t mask, timer_type* timer,
                              std::uint32_t ms) {
    if (thread == nullptr || osal_set_timer(timer, ms) != kOk) return 0;
    return osal_thread_wait(thread, mask);
}

int osal_def_timer(timer_type* timer, osal_thread* thread, std::uint32_t bits) {
    return define_signal(timer, nullptr, thread, bits);
}
int osal_def_timer_cb(timer_type* timer, timer_func1 callback, std::uint32_t argument) {
    return define(timer, nullptr, kTimerNotifyFunc1, callback, argument);
}
int osal_def_timer_grp(timer_type* timer, osal_thread* thread, std::uint32_t bits) {
    return define_signal(timer, &diag_timers, thread, bits);
}
int osal_def_timer_grp_cb(timer_type* timer, timer_func1 callback, std::uint32_t argument) {
    return define(timer, &diag_timers, kTimerNotifyFunc1, callback, argument);
}

int osal_set_timer(timer_type* timer, std::uint32_t ms) {
    if (timer == nullptr) return kNullArgument;
    Lock lock(g.timer_mutex);
    return timer_result(timer_try_set_64(timer, ms, 0, units::kMilliseconds));
}
int osal_reset_timer(timer_type* timer) {
    if (timer == nullptr) return kNullArgument;
    Lock lock(g.timer_mutex);
    const int error = timer_stop(timer, 2, nullptr);
    return error == kTimerNotArmed ? kOk : timer_result(error);
}
int osal_delete_timer(timer_type* timer) {
    if (timer == nullptr) return kNullArgument;
    Lock lock(g.timer_mutex);
    return timer_result(timer_undef(timer));  // stops it, too
}
std::uint64_t osal_get_remaining_time(const timer_type* timer) {
    return timer == nullptr ? 0 : timer_get_remaining_64(timer, 2);
}
std::uint32_t osal_last_error() { return g.last_error; }

int osal_create_thread(osal_thread* thread, const osal_thread_params* params) {
    if (thread == nullptr || params == nullptr) return kNullArgument;
    if (kron_signal_init(&thread->signal) != 0) return kFailed;
    osal_init_mutex(&thread->mutex);
    const auto give_up = [thread] {
        kron_signal_destroy(&thread->signal);
        kron_pimutex_destroy(&thread->mutex);
        return kFailed;
    };
    {
        // A more urgent thread starts inside the call; `osal_thread_self` has it wait for its
        // entry.
        Lock lock(g.table_mutex);
        Entry* entry = find(nullptr);
        if (entry == nullptr) {
            MSG_ERROR(" osal_create_thread() failed since we reached maximum thread count \n");
            return give_up();
        }
        const int created =
            start_thread(&thread->id, params->name, static_cast<std::uint16_t>(params->priority),
                         params->stack_size - kStackRest, params->entry, params->argument);
        if (created != 0) return give_up();
        *entry = {thread->id, thread};
    }
    return osal_set_sigs(thread, kStartSignal);
}

int osal_register_thread(kron_thread_t id, osal_thread* thread) {
    if (id == nullptr || thread == nullptr) return kNullArgument;
    if (kron_signal_init(&thread->signal) != 0) return kFailed;
    thread->id = id;
    Lock lock(g.table_mutex);
    Entry* entry = find(nullptr);
    if (entry == nullptr) return kFailed;
    *entry = {id, thread};
    return kOk;
}

int osal_delete_thread(osal_thread* thread) {
    if (thread == nullptr) return kNullArgument;
    Lock lock(g.table_mutex);
    Entry* entry = thread->id == nullptr ? nullptr : find(thread->id);
    if (entry == nullptr) return kFailed;
    kron_signal_destroy(&thread->signal);
    kron_pimutex_destroy(&thread->mutex);
    *entry = {};
    return kOk;
}

osal_thread* osal_thread_self() {
    const kron_thread_t self = kron_thread_get_id();
    if (self == nullptr) return nullptr;
    Lock lock(g.table_mutex);
    const Entry* entry = find(self);
    return entry == nullptr ? nullptr : entry->thread;
}

int osal_wait_start_sig(osal_thread* thread) {
    if (thread == nullptr) return kNullArgument;
    if ((osal_thread_wait(thread, kStartSignal) & kStartSignal) == 0) return 2;
    return osal_reset_sigs(thread, kStartSignal);
}

void osal_thread_exit() { kron_thread_exit(); }
int osal_thread_join(kron_thread_t thread, int* status) {
    if (thread == nullptr) {
        MSG(kMsgHigh, "join of no thread");
        return kNullArgument;
    }
    return result(static_cast<std::uint32_t>(kron_thread_join(thread, status)));
}

int osal_get_task_pri() { return kron_thread_get_priority(kron_thread_get_id()); }
int osal_set_task_pri(std::uint32_t priority) {
    const int before = osal_get_task_pri();
    kron_thread_set_priority(kron_thread_get_id(), priority);
    return before;
}
void osal_set_thread_name(const char*) {}

void osal_sleep_ms(std::uint32_t ms) {
    if (ms == 0) return;
    osal_thread* self = osal_thread_self();
    timer_type timer{};
    osal_def_timer_grp(&timer, self, kSleepSignal);
    osal_timed_wait(self, kSleepSignal, &timer, ms);
    osal_delete_timer(&timer);
    if (osal_reset_sigs(self, kSleepSignal) != kOk) ERR_FATAL("osal", __LINE__, self, 0, 0);
}

bool osal_is_interrupt_locked() { return kron_interrupts_masked(); }
bool osal_in_interrupt_context() { return kron_in_interrupt(); }

int osal_atomic_compare_and_set(kron_atomic_t* word, std::uint32_t expected, std::uint32_t value) {
    return kron_atomic_compare_and_set(word, expected, value);
}
void osal_atomic_set_bit(kron_atomic_t* words, std::uint32_t bit) {
    kron_atomic_set_bit(words, bit);
}
void osal_atomic_clear_bit(kron_atomic_t* words, std::uint32_t bit) {
    kron_atomic_clear_bit(words, bit);
}
void osal_atomic_add(kron_atomic_t* word, std::uint32_t n) { kron_atomic_add(word, n); }

bool osal_tls_create_key(int* key, void (*destructor)(void* value)) {
    return kron_tls_create_key(key, destructor) != 0;
}
bool osal_tls_delete_key(int key) { return kron_tls_delete_key(key) != 0; }
std::uint32_t osal_tls_get(int key) { return kron_tls_get_specific(key); }
bool osal_tls_set(int key, std::uint32_t value) { return kron_tls_set_specific(key, value) != 0; }
