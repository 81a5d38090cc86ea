/*
 * Counts signals by name and sets bits on the kernel signals of those who wait for a count. Events
 * sit in a hash table under one mutex and are made on first use; after that an event's own lock
 * guards its count and its registrations. A waiter registers a signal with a threshold, and a
 * signaller raises the count and walks the registrations. The waiting functions block with the
 * lock released.
 */
#include "core/kernel/rcinit/rcevt.h"

#include <cstring>

#include "core/kernel/rcinit/named.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/static_mutex.h"

struct rcevt_registration {
    std::uint32_t kind;
    std::uint32_t threshold;
    kron_signal_t* signal;
    std::uint32_t mask;
    rcevt_registration* next;
};

struct rcevt_event {
    const char* name;
    std::uint32_t count;
    rcevt_registration* registrations;  // the newest first
    kron_mutex_t lock;                  // guards count and registrations
    rcevt_event* next;
};

namespace {

constexpr std::uint32_t kReached = 1;  // on the signal of `rcevt_wait_count`

StaticMutex registry_mutex;
rcevt_event* buckets[32];

// The link that points to the signal's registration, or the last one. Under the event's lock.
rcevt_registration** find(rcevt_event* event, const kron_signal_t* signal) {
    rcevt_registration** link = &event->registrations;
    while (*link != nullptr && (*link)->signal != signal) link = &(*link)->next;
    return link;
}

}  // namespace

rcevt_event* rcevt_create(const char* name) {
    Lock lock(registry_mutex);
    // Hash and comparison both heed case here, unlike the look-up of rows.
    rcevt_event*& bucket = buckets[rcinit_hash(name) % std::size(buckets)];
    for (rcevt_event* event = bucket; event != nullptr; event = event->next) {
        if (std::strcmp(event->name, name) == 0) return event;
    }

    auto* event = make_named<rcevt_event>(name);
    if (event == nullptr) return nullptr;
    if (kron_pimutex_init(&event->lock) != kernel::kSuccess) {
        // The event is not in its bucket yet, so nobody else can hold it and it can be freed.
        heap::free(event);
        return nullptr;
    }
    event->next = bucket;
    return bucket = event;
}

std::uint32_t rcevt_get_count(rcevt_event* event) {
    Lock lock(event->lock);
    return event->count;
}

rcevt_event* rcevt_signal(rcevt_event* event) {
    if (event == nullptr) return nullptr;
    Lock lock(event->lock);
    ++event->count;
    for (auto* waiter = event->registrations; waiter != nullptr; waiter = waiter->next) {
        // A registration stays after it is reached. With threshold 2, the first signal sets
        // nothing, the second sets the bits, and the third sets them again unless it has been
        // unregistered.
        if (waiter->threshold <= event->count) kron_signal_set(waiter->signal, waiter->mask);
    }
    return event;
}

rcevt_event* rcevt_signal_by_name(const char* name) { return rcevt_signal(rcevt_create(name)); }

rcevt_registration* rcevt_register(rcevt_event* event, std::uint32_t threshold, std::uint32_t kind,
                                   const rcevt_target& target) {
    if (event == nullptr || kind != kRcevtSignal) return nullptr;
    Lock lock(event->lock);
    // Checked under the lock that the signaller counts under, so no signal can fall between this
    // check and the linking below. When the count is already there, an earlier registration of the
    // same signal stays as it was.
    if (event->count >= threshold) return nullptr;

    // A signal has at most one registration per event; registering it again overwrites threshold
    // and mask, which keeps `find` and unregistering unambiguous.
    rcevt_registration* registration = *find(event, target.signal);
    if (registration == nullptr) {
        registration = static_cast<rcevt_registration*>(heap::malloc(sizeof(rcevt_registration)));
        if (registration == nullptr) return nullptr;
        *registration = {kind, threshold, target.signal, target.mask, event->registrations};
        event->registrations = registration;
    }
    registration->threshold = threshold;
    registration->mask = target.mask;
    return registration;
}

rcevt_registration* rcevt_register_by_name(const char* name, std::uint32_t threshold,
                                           std::uint32_t kind, const rcevt_target& target) {
    return rcevt_register(rcevt_create(name), threshold, kind, target);
}

rcevt_event* rcevt_unregister(rcevt_event* event, std::uint32_t kind, const rcevt_target& target) {
    if (event == nullptr || kind != kRcevtSignal) return nullptr;
    Lock lock(event->lock);
    rcevt_registration** link = find(event, target.signal);
    rcevt_registration* registration = *link;
    if (registration == nullptr) return nullptr;
    *link = registration->next;
    heap::free(registration);
    return event;
}

rcevt_event* rcevt_unregister_by_name(const char* name, std::uint32_t kind,
                                      const rcevt_target& target) {
    return rcevt_unregister(rcevt_create(name), kind, target);
}

rcevt_registration* rcevt_wait(rcevt_event* event, std::uint32_t threshold, std::uint32_t kind,
                               const rcevt_target& target) {
    rcevt_registration* registration = rcevt_register(event, threshold, kind, target);
    // The event's lock was released when `rcevt_register` returned, so signallers can get in. A
    // signal that comes before this wait is not lost, as its bits stay set in the target.
    if (registration != nullptr) kron_signal_wait(target.signal, target.mask, kSignalClear);
    return registration;
}

rcevt_registration* rcevt_wait_by_name(const char* name, std::uint32_t threshold,
                                       std::uint32_t kind, const rcevt_target& target) {
    return rcevt_wait(rcevt_create(name), threshold, kind, target);
}

rcevt_event* rcevt_wait_count(rcevt_event* event, std::uint32_t threshold) {
    if (event == nullptr) return nullptr;
    auto* signal = static_cast<kron_signal_t*>(heap::calloc(1, sizeof(kron_signal_t)));
    if (signal == nullptr) return nullptr;
    kron_signal_init(signal);

    const rcevt_target target{signal, kReached};
    // The result is dropped because null may mean either that the count was reached or that memory
    // ran out; the count read at the end tells which.
    rcevt_wait(event, threshold, kRcevtSignal, target);
    // Must come before the signal is destroyed, since the registration points to it. Taking the
    // event's lock also lets a signaller finish its walk first.
    rcevt_unregister(event, kRcevtSignal, target);
    kron_signal_destroy(signal);
    heap::free(signal);
    return rcevt_get_count(event) >= threshold ? event : nullptr;
}
