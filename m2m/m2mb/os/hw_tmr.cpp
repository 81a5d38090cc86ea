// Microsecond timers of the firmware over its timer service.
#include "m2m/m2mb/os/hw_tmr.h"

#include <algorithm>
#include <iterator>

#include "core/services/time/dxi_time.h"
#include "core/services/timer/dxi_timer.h"
#include "m2m/m2mb/os/hw_tmr_common.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/static_mutex.h"

namespace {

constexpr std::uint32_t kCallback = 2;      // of `dxi_timer_attr`
constexpr std::uint32_t kMicroseconds = 1;  // of `dxi_timer_times`

// A timer may be deleted after its expiry was queued. So the service calls back with a number, and
// only a timer that is still in the list hears of it.
struct Timer : M2MB_HWTMR_T {
    std::uint32_t number;
    Timer* next;
};

// The newest timer comes first.
Timer* g_timers;
std::uint32_t g_last_number;

// The timer task has the mutex while it uses a timer. Only who deletes that very timer waits for
// it: a callback may take long.
StaticMutex g_using;
// The timer whose expiry is being handled, or null between expiries.
const M2MB_HWTMR_T* g_used;

// Null means that the timer was deleted after its expiry had been queued.
Timer* find(std::uint32_t number) {
    Timer* timer = g_timers;
    while (timer != nullptr && timer->number != number) timer = timer->next;
    return timer;
}

void enlist(Timer& timer) {
    timer.next = g_timers;
    g_timers = &timer;
}

// The timer must be in the list, as the loop does not look for the end. Going by the address of
// each link spares a special case for the first timer.
void unlist(const M2MB_HWTMR_T& timer) {
    Timer** place = &g_timers;
    while (*place != &timer) place = &(*place)->next;
    *place = (*place)->next;
}

timer_type* service(const M2MB_HWTMR_T& timer) { return static_cast<timer_type*>(timer.service); }

// The service's errors are negative, and their negated value is the index: -1 gives 15 and -9
// gives 23. Whatever lies outside the table becomes UNKNOWN: -13 is one past its end, and a
// positive status wraps to a huge index.
M2MB_HWTMR_RESULT result(std::int32_t status) {
    constexpr std::uint8_t kOfNegated[] = {0, 15, 17, 18, 19, 255, 20, 21, 22, 23, 24, 25, 26};
    const std::uint32_t negated = -static_cast<std::uint32_t>(status);
    return negated < std::size(kOfNegated) ? M2MB_HWTMR_RESULT(kOfNegated[negated])
                                           : M2MB_HWTMR_UNKNOWN;
}

// A due expiry finds the service's timer idle, as each start is for one shot, and the state still
// RUNNING. A stop in between has changed the state, and a new start has the service's timer
// running again, so either way the old expiry is dropped.
void expire(Timer& timer) {
    // Meanwhile the timer may have been stopped or started anew.
    if (timer_is_running(service(timer)) || timer.state != M2MB_HWTMR_RUNNING) return;
    if (timer.auto_restart != 0) {
        // Periodic timers live from this restart, since the service is given no reload. It comes
        // before the callback, so the callback's own duration does not add to the period, and the
        // callback can stop the timer for good.
        m2mb_hwTmr_start(&timer);
        if (timer.state != M2MB_HWTMR_RUNNING) return;  // likewise, meanwhile
    } else {
        // Set before the callback, which may therefore change the period or start the timer again;
        // a running timer would refuse new settings.
        timer.state = M2MB_HWTMR_EXPIRED;
    }
    // This stays the last use of the timer, because the callback may have deleted it.
    if (timer.callback != nullptr) timer.callback(&timer, timer.argument);
}

void _m2mb_hwTmr_expiryCb(std::uint32_t number) {
    // Held from the lookup until the callback has returned, so a timer that was found cannot be
    // freed by another task meanwhile.
    const Lock lock(g_using);
    Timer* timer = find(number);
    if (timer == nullptr) return;
    g_used = timer;
    expire(*timer);
    g_used = nullptr;
}

// Returns at once in its own callback.
void wait_until_unused(const M2MB_HWTMR_T* timer) {
    if (g_used != timer) return;
    const Lock lock(g_using);
    // The freed memory may soon hold a new timer at the same address. Were g_used left as it is,
    // deleting that one would wait for a callback that is not its own.
    g_used = nullptr;
}

}  // namespace

M2MB_HWTMR_RESULT hw_tmr_make(const M2MB_HWTMR_ATTR_T& attr, M2MB_HWTMR_T** out) {
    m2mb::Ptr<Timer> timer = m2mb::make<Timer>();
    if (timer == nullptr) return M2MB_HWTMR_NO_MEMORY;
    // Drawn before the definition, which hands the number to the service. The first timer gets 1.
    timer->number = ++g_last_number;

    const auto callback = reinterpret_cast<std::uint32_t>(_m2mb_hwTmr_expiryCb);
    const dxi_timer_attr definition = {0, kCallback, callback, timer->number};
    timer_type* defined = nullptr;
    const std::int32_t status = dxi_timer_define(&defined, &definition);
    if (status != 0) return result(status);

    hw_tmr_fill(*timer, attr);
    timer->service = defined;
    // Must come before the first start: an expiry whose number is not in the list is ignored.
    enlist(*timer);
    *out = timer.release();
    return M2MB_HWTMR_SUCCESS;
}

// The order matters. Without its tag the handle is refused by other calls, and the state DELETED
// makes an expiry under way skip a callback it has not begun. Once the timer is off the list no
// later expiry finds it, so after the wait nothing uses it and it can be undefined and freed.
M2MB_HWTMR_RESULT m2mb_hwTmr_deinit(M2MB_HWTMR_T* timer) {
    if (const auto wrong = hw_tmr_check(timer)) return wrong;
    timer->tag = 0;
    timer->state = M2MB_HWTMR_DELETED;
    unlist(*timer);
    wait_until_unused(timer);
    dxi_timer_undefine(service(*timer));  // stops it, too
    m2mb_os_free(timer);
    return M2MB_HWTMR_SUCCESS;
}

M2MB_HWTMR_RESULT m2mb_hwTmr_start(M2MB_HWTMR_T* timer) {
    if (const auto wrong = hw_tmr_check(timer)) return wrong;
    const std::uint64_t period = hw_tmr_load_period(*timer);
    if (period == 0) return M2MB_HWTMR_ZERO_PERIOD;
    const dxi_timer_times times = {
        .time = std::max(period, kHwTmrShortestPeriod), .reload = 0, .unit = kMicroseconds};
    // It may expire before the call returns, so the state is set first.
    const M2MB_HWTMR_STATE before = timer->state;
    timer->state = M2MB_HWTMR_RUNNING;
    const M2MB_HWTMR_RESULT started = result(dxi_timer_start(service(*timer), &times));
    // A refused start leaves no trace: a timer that never ran still answers a stop with
    // NOT_STARTED.
    if (started != M2MB_HWTMR_SUCCESS) timer->state = before;
    return started;
}

// Changes just the coming expiry; the stored period stays. A periodic timer of 10,000 that is
// delayed by 1,000 expires 1,000 microseconds from now and then every 10,000 again. One that does
// not run is not woken.
void hw_tmr_delay(M2MB_HWTMR_T& timer, std::uint32_t us) {
    const dxi_timer_times times = {.time = us, .reload = 0, .unit = kMicroseconds};
    if (timer.state == M2MB_HWTMR_RUNNING) dxi_timer_start(service(timer), &times);
}

M2MB_HWTMR_RESULT m2mb_hwTmr_stop(M2MB_HWTMR_T* timer) {
    if (const auto wrong = hw_tmr_check(timer)) return wrong;
    if (timer->state == M2MB_HWTMR_CREATED) return M2MB_HWTMR_NOT_STARTED;
    if (timer->state == M2MB_HWTMR_EXPIRED) return M2MB_HWTMR_STOPPED;
    // The state follows only when the service agreed. From then on expire() drops an expiry that
    // was already queued.
    const M2MB_HWTMR_RESULT stopped = result(dxi_timer_stop(service(*timer)));
    if (stopped == M2MB_HWTMR_SUCCESS) timer->state = M2MB_HWTMR_EXPIRED;
    return stopped;
}

M2MB_HWTMR_RESULT hw_tmr_set(M2MB_HWTMR_T& timer, std::uint32_t selector, std::uint32_t value) {
    switch (selector) {
        case M2MB_HWTMR_SEL_CMD_TICKS:
            return m2mb_hwTmr_setPeriod(&timer, hw_tmr_period_of_ticks(value));
        case M2MB_HWTMR_SEL_CMD_PERIOD:
            return m2mb_hwTmr_setPeriod(&timer, value);
        case M2MB_HWTMR_SEL_CMD_AUTO_RESTART:
            // The two cases above leave this test to m2mb_hwTmr_setPeriod, which answers
            // PERIOD_FIXED.
            if (timer.state == M2MB_HWTMR_RUNNING) return M2MB_HWTMR_RESTART_FIXED;
            timer.auto_restart = value != 0;
            return M2MB_HWTMR_SUCCESS;
        default:
            return M2MB_HWTMR_INVALID;
    }
}

M2MB_HWTMR_RESULT m2mb_hwTmr_time(std::uint64_t* ms) {
    return result(dxi_time_get_kernel(kDxiTimeMs, ms));
}

// Null and a wrong tag both give BAD_OBJECT here, unlike in hw_tmr_check(). A period of 0 is
// refused, 1 to 99 are raised to 100, and the new one counts from the next start.
M2MB_HWTMR_RESULT m2mb_hwTmr_setPeriod(M2MB_HWTMR_T* timer, std::uint64_t period) {
    if (timer == nullptr || timer->tag != kHwTmrTag) return M2MB_HWTMR_BAD_OBJECT;
    if (timer->state == M2MB_HWTMR_RUNNING) return M2MB_HWTMR_PERIOD_FIXED;
    if (period == 0) return M2MB_HWTMR_ZERO_PERIOD;
    hw_tmr_store_timer_period(*timer, period);
    return M2MB_HWTMR_SUCCESS;
}
