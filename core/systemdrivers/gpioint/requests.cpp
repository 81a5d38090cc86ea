/*
 * Lets modules use pins by carrying interrupts over to their routines in a callback thread.
 * `on_interrupt` masks a level and counts the call, `queue_call` sends one, and `after_call` sends
 * the next or opens the pin again, if need be after a rest. Requests come through `serve`, which
 * holds `g.mutex` over them. A serial in each call keeps one that was queued for an earlier
 * listener from counting for a later one.
 */
#include "core/systemdrivers/gpioint/requests.h"

#include <utility>

#include "core/debugtools/err.h"
#include "core/kernel/dxi/block.h"
#include "core/kernel/module/module.h"
#include "core/kernel/mutexes.h"
#include "core/kernel/timers.h"
#include "core/systemdrivers/gpioint/gpioint.h"
#include "platform/hw/pins.h"

namespace {

using namespace dxi::arguments;

constexpr std::uint32_t kMostOwed = 255;
constexpr std::uint32_t kBurst = 16;  // calls for one level, before less urgent threads get a turn

// A module's routine at a pin. One call at a time is on its way to the callback thread.
struct Listener {
    std::uint32_t serial;  // tells it from earlier ones at this pin; 0: there is none
    std::uint32_t callable;
    std::uint32_t parameter;
    std::uint32_t owed;  // calls, with the one on its way
    std::uint32_t in_a_row;
    bool rests;
};

struct {
    kron_mutex_t mutex;  // held over each request
    kron_timer_t rest;   // a sleeping processor wakes up for it
    bool is_rest_timed;
    std::uint32_t last_serial;
    Listener listeners[hw::kPinCount];
} g;

// ---- From the interrupt to the routine, and back

using CallWords = const std::uint32_t (&)[5];
// The order must be that of the arguments in `queue_call`.
enum CallWord { kParameter, kPin, kSerial };

void queue_call(std::uint32_t pin) {
    const Listener& listener = g.listeners[pin];
    using Callable =
        void (*)(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t);
    reinterpret_cast<Callable>(listener.callable)(listener.parameter, pin, listener.serial, 0, 0);
}

void on_interrupt(std::uint32_t pin) {
    Listener& listener = g.listeners[pin];
    gpioint_mask_level(pin, true);
    // Edges beyond 255 owed calls are dropped. Three quick edges make `owed` 1, 2, 3, and the
    // first alone queues a call; `after_call` sends the others one by one.
    if (listener.owed < kMostOwed && listener.owed++ == 0) queue_call(pin);
}

void end_rests(std::uint32_t) {
    const kernel::InterruptLock masked;
    g.is_rest_timed = false;
    for (std::uint32_t pin = 0; pin < hw::kPinCount; ++pin) {
        if (std::exchange(g.listeners[pin].rests, false)) gpioint_mask_level(pin, false);
    }
}

void rest(Listener& listener) {
    listener.in_a_row = 0;
    listener.rests = true;
    // One timer serves the resting pins together: a pin that joins while it runs is opened with
    // the others, so its rest may be shorter than a tick.
    if (std::exchange(g.is_rest_timed, true)) return;
    kron_timer_restart(g.rest, kernel::kCountsPerTick);
}

bool is_wanted(CallWords words) { return g.listeners[words[kPin]].serial == words[kSerial]; }

// The routine has crashed, or the module's queue is full: the next call would fare no better.
void on_failure(CallWords words) {
    if (!is_wanted(words)) return;
    // The decrement in `after_call` then gives 0, which drops the other calls owed, and a level
    // that stays goes straight into a rest, as 16 + 1 is past `kBurst`.
    g.listeners[words[kPin]].owed = 1;
    g.listeners[words[kPin]].in_a_row = kBurst;
}

void after_call(CallWords words) {
    // Holds off `on_interrupt`, which counts in `owed` as well.
    const kernel::InterruptLock masked;
    // The routine may have deregistered its pin; the counts then belong to nobody or to a later
    // listener.
    if (!is_wanted(words)) return;
    const std::uint32_t pin = words[kPin];
    Listener& listener = g.listeners[pin];
    if (--listener.owed != 0) return queue_call(pin);

    // Still pending after the routine means a level that holds. Up to fifteen such calls in a row
    // open the pin at once, the sixteenth leaves it masked for a rest.
    std::uint32_t stays = 0;
    dxi_GPIOINT_Is_Interrupt_Pending(pin, &stays);
    listener.in_a_row = stays != 0 ? listener.in_a_row + 1 : 0;
    if (listener.in_a_row >= kBurst) return rest(listener);
    gpioint_mask_level(pin, false);
}

// ---- Requests

int deregister(std::uint32_t, std::uint32_t pin) {
    // Within a request `serve` already holds the mutex, so it has to let its holder lock it again.
    Lock lock(g.mutex);
    // The driver goes first: an interrupt after the listener was emptied would queue a call to
    // address 0.
    const int result = dxi_GPIOINT_Deregister_Interrupt(pin);
    g.listeners[pin] = {};
    return result;
}

constexpr dxi::Owned kInterrupts{[](std::uint32_t pin) { deregister(0, pin); }};

int register_first(std::uint32_t pin, std::uint32_t callable, std::uint32_t parameter,
                   std::uint32_t trigger) {
    // Filled in before the driver knows the pin, because a level that is already there interrupts
    // at once.
    g.listeners[pin] = {++g.last_serial, callable, parameter, 0, 0, false};
    const int result = dxi_GPIOINT_Register_Interrupt(pin, on_interrupt, pin, trigger);
    if (result != 0) {
        g.listeners[pin] = {};
        return result;
    }
    if (kInterrupts.adopt(pin)) return 0;
    deregister(0, pin);
    return dxi::kFailed;
}

int register_routine(std::uint32_t, std::uint32_t pin, std::uint32_t routine,
                     std::uint32_t parameter, std::uint32_t trigger) {
    if (trigger > kGpioIntBothEdges) return dxi::kBadParameter;
    const std::uint32_t callable = kron_module_callable({.function = routine,
                                                         .dispatcher = 0,
                                                         .clean_up = after_call,
                                                         .failed = on_failure,
                                                         .is_wanted = is_wanted});
    if (callable == 0) return dxi::kBadParameter;
    if (pin >= hw::kPinCount || !kInterrupts.has_room()) return dxi::kFailed;

    Listener& listener = g.listeners[pin];
    if (listener.serial == 0) return register_first(pin, callable, parameter, trigger);
    if (listener.callable != callable) return dxi::kFailed;  // also when it is another module's
    // The serial stays, so calls already queued are still made, with the parameter they were
    // queued with.
    listener.parameter = parameter;
    return dxi_GPIOINT_Register_Interrupt(pin, on_interrupt, pin, trigger);
}

int set_trigger(std::uint32_t, std::uint32_t pin, std::uint32_t trigger) {
    // Checked ahead of the owner, so that a bad trigger answers -2 even for a pin of another
    // module.
    if (trigger > kGpioIntBothEdges) return dxi::kBadParameter;
    return kInterrupts.is_own(pin) ? dxi_GPIOINT_Set_Trigger(pin, trigger) : dxi::kFailed;
}

int is_pending(std::uint32_t, std::uint32_t pin, std::uint32_t* answer) {
    return kInterrupts.is_own(pin) ? dxi_GPIOINT_Is_Interrupt_Pending(pin, answer) : dxi::kFailed;
}

template <int (*call)(std::uint32_t pin)>
int on_pin(std::uint32_t, std::uint32_t pin) {
    return call(pin);
}

constexpr dxi::Row kRows[] = {
    dxi::row<register_routine>(kDxiGpioIntRegister, value, value, value, value, value),
    dxi::row<deregister>(kDxiGpioIntDeregister, value, closes(kInterrupts).in_any_case()),
    dxi::row<set_trigger>(kDxiGpioIntSetTrigger, value, value, value),
    dxi::row<on_pin<dxi_GPIOINT_Enable_Interrupt>>(kDxiGpioIntEnable, value, own(kInterrupts)),
    dxi::row<on_pin<dxi_GPIOINT_Disable_Interrupt>>(kDxiGpioIntDisable, value, own(kInterrupts)),
    dxi::row<on_pin<dxi_GPIOINT_Trigger_Interrupt>>(kDxiGpioIntTrigger, value, own(kInterrupts)),
    dxi::row<is_pending>(kDxiGpioIntIsPending, value, value, out.or_else(dxi::kBadParameter)),
};
constexpr dxi::Block kBlock{.rows = kRows};

std::int32_t serve(const dxi::Request& request) {
    // Comes before the lock, because the mutex is not initialised until the service starts.
    if (!dxi_gpioint_is_ready()) return dxi::kFailed;
    Lock lock(g.mutex);
    return kBlock(request);
}

}  // namespace

void gpioint_start_requests() {
    kron_pimutex_init(&g.mutex);
    kron_timer_attr_t attr{};
    // Created stopped and without reload: it runs once each time `rest` starts it.
    kron_timer_attr_set_type(&attr, kTimerNoReload | kTimerStopped);
    kron_timer_attr_set_callback(&attr, end_rests, 0);
    if (const int error = kron_timer_create(&g.rest, &attr))
        ERR_FATAL("gpioint", __LINE__, error, 0, 0);
}

const kron_dxi_handler dxi_gpioint_request = dxi::handler<serve>;
