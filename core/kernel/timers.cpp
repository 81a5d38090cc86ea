/*
 * Wraps kernel timers so that an expiry either sets signal bits at once or has a function called
 * later from a task. The kernel calls `expired` in its timer context; for a function, that marks
 * the timer due and queues its deferred work, and `call_function` consumes the mark before
 * calling. Stopping or restarting clears the mark, which is how an expiry already queued is
 * withdrawn. Live timers form a list guarded by masked interrupts, which deletion uses to
 * recognise dead handles and the idle thread's query walks for the nearest expiry.
 */
#include "core/kernel/timers.h"

#include <algorithm>
#include <new>
#include <utility>

#include "core/buses/dsr/dsr.h"
#include "core/debugtools/err.h"
#include "core/kernel/results.h"
#include "core/kernel/time_counts.h"
#include "core/memory/heap.h"

struct kron_timer {
    kernel::Timer timer;
    kron_timer_attr_t attr;
    dsr_t work;
    kron_timer* next;
    // A flag, not a count: two expiries before the function begins lead to one call.
    bool is_due;  // expired, and the function has not begun
};

namespace {

constexpr std::uint32_t kCallFunction = 1;
constexpr std::uint32_t kSetSignal = 2;
constexpr std::uint32_t kWorkPriority = 2;

// All timers between creation and deletion, touched with interrupts masked only. Whether a timer
// still exists is looked up here, not in memory that may have been freed.
kron_timer* g_live = nullptr;

// Returns the link that points at the timer, or the final null link if it is absent, so the caller
// can unlink through it without knowing the predecessor. The handle is only compared, never
// followed, so one whose memory is gone may be passed.
kron_timer** find(kron_timer_t timer) {
    kron_timer** link = &g_live;
    while (*link != nullptr && *link != timer) link = &(*link)->next;
    return link;
}

// In the kernel's timer context.
void expired(std::uint32_t input) {
    // The kernel hands over one 32-bit word, which carries the address given at creation.
    auto* timer = reinterpret_cast<kron_timer*>(input);
    if (timer == nullptr) ERR_FATAL("kron_timer", __LINE__, 0, 0, 0);
    const kron_timer_attr_t& attr = timer->attr;
    // Attributes that were zeroed and given neither a function nor a signal hold 0 here and end in
    // the fatal default, at the first expiry rather than at creation.
    switch (attr.notification) {
        case kCallFunction:
            // Set before the work is queued, because the work does nothing when it finds the mark
            // clear.
            timer->is_due = true;
            dsr_enqueue(timer->work, 0);
            return;
        case kSetSignal:
            // Needs no task in between. Bits set here stay set when the timer is stopped later,
            // and the signal has to exist for as long as the timer can expire.
            kron_signal_set(static_cast<kron_signal_t*>(attr.object), attr.value);
            return;
        default:
            ERR_FATAL("kron_timer", __LINE__, input, attr.notification, 0);
    }
}

// In a task. The function may delete the timer.
void call_function(void* context, std::uint32_t) {
    auto* timer = static_cast<kron_timer*>(context);
    if (timer == nullptr) ERR_FATAL("kron_timer", __LINE__, 0, 0, 0);
    // A clear mark means that a stop or restart came between expiry and this call. It is cleared
    // before the function runs because the timer may not exist afterwards.
    if (!std::exchange(timer->is_due, false)) return;
    const kron_timer_attr_t& attr = timer->attr;
    // Function and argument are both read before the call, and nothing touches the timer after it.
    reinterpret_cast<kron_timer_function>(attr.object)(attr.value);
}

// Afterwards no expiry of it is under way. The caller has masked the interrupts.
kernel::Status stop(kron_timer& timer) {
    // Deactivating first rules out a new expiry, so clearing the mark withdraws the last one. With
    // interrupts open, an expiry could slip in around these two steps. If the kernel refuses, the
    // mark stays as it was.
    const kernel::Status status = kernel::timer_deactivate(&timer.timer);
    if (status == kernel::kSuccess) timer.is_due = false;
    return status;
}

int result(kernel::Status status) {
    return status == kernel::kSuccess ? kKronOk : kKronKernelFailure;
}

// The member pointer picks duration or expiry. What comes back is the rounded time: 250'000 counts
// were stored as 1 tick and read as 192'000.
int to_counts(const kron_timer_attr_t* attr, std::uint64_t kron_timer_attr_t::*ticks,
              std::uint64_t* counts) {
    if (attr == nullptr || counts == nullptr) return kKronBadArgument;
    *counts = attr->*ticks * kernel::kCountsPerTick;
    return kKronOk;
}

// Both kinds share the same three fields, so the setter called last decides what an expiry does.
int set_notification(kron_timer_attr_t* attr, std::uint32_t kind, void* object,
                     std::uint32_t value) {
    if (attr == nullptr) return kKronBadArgument;
    attr->notification = kind;
    attr->object = object;
    attr->value = value;
    return kKronOk;
}

}  // namespace

int kron_timer_attr_set_duration(kron_timer_attr_t* attr, std::uint64_t counts) {
    if (attr == nullptr) return kKronBadArgument;
    // Rounds on the way in, so 95'999 counts become 0 ticks and 96'000 become 1.
    attr->duration = kron_counts_to_ticks(counts);
    return kKronOk;
}

int kron_timer_attr_set_expiry(kron_timer_attr_t* attr, std::uint64_t counts) {
    if (attr == nullptr) return kKronBadArgument;
    attr->expiry = kron_counts_to_ticks(counts);
    return kKronOk;
}

int kron_timer_attr_set_callback(kron_timer_attr_t* attr, kron_timer_function function,
                                 std::uint32_t argument) {
    return set_notification(attr, kCallFunction, reinterpret_cast<void*>(function), argument);
}

int kron_timer_attr_set_signal(kron_timer_attr_t* attr, kron_signal_t* signal, std::uint32_t mask) {
    return set_notification(attr, kSetSignal, signal, mask);
}

int kron_timer_attr_set_type(kron_timer_attr_t* attr, std::uint32_t type) {
    if (attr == nullptr) return kKronBadArgument;
    attr->type = type;
    return kKronOk;
}

int kron_timer_attr_get_duration(const kron_timer_attr_t* attr, std::uint64_t* counts) {
    return to_counts(attr, &kron_timer_attr_t::duration, counts);
}

int kron_timer_attr_get_expiry(const kron_timer_attr_t* attr, std::uint64_t* counts) {
    return to_counts(attr, &kron_timer_attr_t::expiry, counts);
}

int kron_timer_attr_get_remaining(const kron_timer_attr_t* attr, std::uint64_t* counts) {
    if (attr == nullptr || counts == nullptr) return kKronBadArgument;
    *counts = attr->remaining;
    return kKronOk;
}

int kron_timer_attr_get_type(const kron_timer_attr_t* attr, std::uint32_t* type) {
    if (attr == nullptr || type == nullptr) return kKronBadArgument;
    *type = attr->type;
    return kKronOk;
}

int kron_timer_create(kron_timer_t* out, const kron_timer_attr_t* attr) {
    if (out == nullptr || attr == nullptr) return kKronBadArgument;
    // A reload interval contradicts the no-reload flag. The test sees whole ticks, so an interval
    // under half a tick was stored as 0 and passes.
    if ((attr->type & kTimerNoReload) != 0 && attr->expiry != 0) return kKronBadArgument;

    heap::Ptr<kron_timer> timer(static_cast<kron_timer*>(heap::malloc(sizeof(kron_timer))));
    if (timer == nullptr) return kKronNoMemory;
    // Heap memory is raw, so the object is constructed in place. It takes a copy of the
    // attributes, and the caller's need not outlive this call.
    new (timer.get()) kron_timer{{}, *attr, nullptr, nullptr, false};
    // The work must exist before the kernel timer does, since the first expiry queues it.
    if (dsr_create(&timer->work, call_function, timer.get(), kWorkPriority, kDsrInterruptLevel) ==
        0) {
        return kKronKernelFailure;
    }

    {
        // The timer may expire, and its function delete it, as soon as interrupts are open again.
        kernel::InterruptLock masked;
        const kernel::Status status = kernel::timer_create(
            &timer->timer, "kron_timer", expired, reinterpret_cast<std::uint32_t>(timer.get()),
            static_cast<kernel::Ticks>(attr->duration), static_cast<kernel::Ticks>(attr->expiry),
            (attr->type & kTimerStopped) == 0, sizeof timer->timer);
        if (status == kernel::kSuccess) {
            // Listing the timer and writing `*out` both happen before the mask lifts, so a
            // function that deletes its own timer through `*out` finds it there and alive.
            timer->next = g_live;
            g_live = *out = timer.release();
            return kKronOk;
        }
    }
    // Reached only when the kernel refused the timer. The block is still owned here, so the work
    // handle can be read, and the memory goes on return.
    dsr_destroy(timer->work);
    return kKronKernelFailure;
}

int kron_timer_start(kron_timer_t timer) {
    return timer == nullptr ? kKronBadArgument : result(kernel::timer_activate(&timer->timer));
}

int kron_timer_stop(kron_timer_t timer) {
    if (timer == nullptr) return kKronBadArgument;
    kernel::InterruptLock masked;
    return result(stop(*timer));
}

// Stops, sets a single expiry without reload and starts again, each step only if the one before
// succeeded. A periodic timer thus becomes a one-shot, while `kron_timer_get_attr` goes on
// reporting the duration and interval from creation.
int kron_timer_restart(kron_timer_t timer, std::uint64_t counts) {
    if (timer == nullptr) return kKronBadArgument;
    kernel::InterruptLock masked;
    kernel::Status status = stop(*timer);
    if (status == kernel::kSuccess) {
        status = kernel::timer_change(&timer->timer, kron_counts_to_ticks(counts), 0);
    }
    if (status == kernel::kSuccess) status = kernel::timer_activate(&timer->timer);
    return result(status);
}

int kron_timer_get_attr(kron_timer_t timer, kron_timer_attr_t* attr) {
    if (timer == nullptr || attr == nullptr) return kKronBadArgument;
    kernel::TimerInfo info{};
    if (kernel::timer_info(&timer->timer, &info) != kernel::kSuccess) return kKronKernelFailure;
    *attr = timer->attr;
    // Widened before multiplying: from 22'370 ticks, about 224 seconds, the product no longer fits
    // in 32 bits.
    attr->remaining = std::uint64_t{info.remaining} * kernel::kCountsPerTick;
    return kKronOk;
}

int kron_timer_delete(kron_timer_t timer) {
    if (timer == nullptr) return kKronBadArgument;
    {
        kernel::InterruptLock masked;
        // Lookup and unlinking share one masked section, so of two competing deletions one
        // succeeds and the other gets a bad argument.
        kron_timer** link = find(timer);
        if (*link == nullptr) return kKronBadArgument;
        *link = timer->next;
    }
    // The kernel timer goes first so that no expiry can queue work being destroyed; the memory
    // that holds both goes last.
    const kernel::Status status = kernel::timer_delete(&timer->timer);
    dsr_destroy(timer->work);
    heap::free(timer);
    return result(status);
}

// Gives kernel ticks, or all ones when nothing counts. Deferrable and inactive timers are passed
// over: with 5 ticks left on a deferrable one and 9 on another, the answer is 9.
std::uint64_t kron_timer_next_timeout() {
    const kernel::InterruptLock masked;
    std::uint64_t nearest = ~std::uint64_t{0};
    for (const kron_timer* each = g_live; each != nullptr; each = each->next) {
        kernel::TimerInfo info{};
        if ((each->attr.type & kTimerDeferrable) != 0 ||
            kernel::timer_info(&each->timer, &info) != kernel::kSuccess || !info.active) {
            continue;
        }
        nearest = std::min<std::uint64_t>(nearest, info.remaining);
    }
    return nearest;
}
