// Timers in ticks, each over a microsecond timer.
#include "m2m/m2mb/os/handles.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/os/system.h"

struct M2MB_OS_TMR_ATTR_T : os::Attributes {
    // The tag marks the list as one for timers, to tell it from lists made for other objects.
    static constexpr os::AttributeKind kKind = {
        os::tag("TMAT"),
        {os::Width::kWord, os::Width::kWord, os::Width::kWord, os::Width::kWord, os::Width::kWord,
         os::Width::kNone, os::Width::kFlag, os::Width::kFlag}};
};

// The tag holds `kTag` from creation on and is set to zero just before the memory is freed. The
// microsecond timer belongs to this one and ends with it.
struct M2MB_OS_TMR_T {
    static constexpr std::uint32_t kTag = os::tag("TMR_");

    std::uint32_t tag;
    const char* name;
    // An address only: `m2mb_os_tmr_setItem` stores it without copying the text, which must last
    // as long as it is in use here.
    const char* user_data;
    M2MB_OS_TMR_CALLBACK callback;
    void* argument;
    std::uint32_t time;     // ticks
    // Set at each start and, for a periodic timer, at each expiry; `ticks_left` counts from it.
    std::uint64_t started;  // milliseconds, by a clock that nobody sets
    M2MB_HWTMR_T* hw_timer;
    M2MB_OS_TMR_STATE state;
    bool periodic;
    bool auto_start;
};

namespace {

std::uint64_t now() {
    constexpr std::uint32_t kCountsPerMs = 19'200;
    return os::counter() / kCountsPerMs;
}

// The microsecond timer calls this for each tick timer, with the tick timer as its argument.
void expired(M2MB_HWTMR_T*, void* argument) {
    auto* timer = static_cast<M2MB_OS_TMR_T*>(argument);
    if (timer->periodic) {
        // The next period begins here, so the ticks left count down from the full time again.
        timer->started = now();
    } else {
        // Set before the callback, which may start the timer again; done later, it would overwrite
        // the running state.
        timer->state = M2MB_OS_TMR_STOPPED;
    }
    // The last step: the callback may delete the timer.
    if (timer->callback != nullptr) timer->callback(timer, timer->argument);
}

// Doesn't ask for auto-start, because `m2mb_os_tmr_start` has to record the time and the state
// before the timer runs.
bool make_hw_timer(M2MB_OS_TMR_T* timer) {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    const M2MB_HWTMR_RESULT set = m2mb_hwTmr_setAttrItem(
        &attr, 5, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
        M2MB_HWTMR_SEL_CMD_ARGUMENT, M2MB_HWTMR_SEL_CMD_TICKS, M2MB_HWTMR_SEL_CMD_AUTO_RESTART,
        nullptr, expired, timer, timer->time, std::uint32_t{timer->periodic});
    return set == M2MB_HWTMR_SUCCESS &&
           m2mb_hwTmr_init(&timer->hw_timer, &attr) == M2MB_HWTMR_SUCCESS;
}

// Hands a new value to the microsecond timer. The callers store it in their own record only after
// this has succeeded, so the two stay in step.
bool change(const M2MB_OS_TMR_T& timer, std::uint32_t selector, M2MB_OS_VALUE value) {
    return m2mb_hwTmr_setItem(timer.hw_timer, selector, value) == M2MB_HWTMR_SUCCESS;
}

// A timer of 10 ticks has 5 left after 50 ms, as 50 ms count as 5 ticks, the started one included.
// One that isn't running has none left.
std::uint32_t ticks_left(const M2MB_OS_TMR_T& timer) {
    if (timer.state != M2MB_OS_TMR_RUNNING) return 0;
    const std::uint64_t passed = now() - timer.started;
    // The conversion takes 32 bits, so a longer time is capped instead of being cut to a small
    // number.
    const std::uint32_t ticks = passed < UINT32_MAX ? m2mb_os_ms2ticks(passed) : UINT32_MAX;
    // An expiry that is late gives 0; the difference would wrap around.
    return ticks < timer.time ? timer.time - ticks : 0;
}

}  // namespace

M2MB_OS_RESULT_E m2mb_os_tmr_setAttrItem(M2MB_OS_TMR_ATTR_T** attr, std::uint32_t count, ...) {
    std::va_list items;
    va_start(items, count);
    const M2MB_OS_RESULT_E result = os::set_items(attr, count, items);
    va_end(items);
    return result;
}

// Uses the list up only on success; after a failure it still belongs to the caller, who may
// correct it or delete it.
M2MB_OS_RESULT_E m2mb_os_tmr_init(M2MB_OS_TMR_T** out, M2MB_OS_TMR_ATTR_T** attr) {
    if (out == nullptr) return M2MB_OS_NULL_ARGUMENT;
    if (const auto wrong = os::check_attributes(attr)) return wrong;
    const M2MB_OS_TMR_ATTR_T& given = **attr;
    const std::uint32_t time = given.value(M2MB_OS_TMR_SEL_CMD_TIME);
    if (time == 0) return M2MB_OS_ZERO_TIME;
    // The memory comes zeroed, which covers the fields not set below, such as the state.
    auto* timer = static_cast<M2MB_OS_TMR_T*>(m2mb_os_calloc(sizeof(M2MB_OS_TMR_T)));
    if (timer == nullptr) return M2MB_OS_NO_MEMORY;

    timer->tag = M2MB_OS_TMR_T::kTag;
    timer->name = given.address(M2MB_OS_TMR_SEL_CMD_NAME);
    timer->user_data = given.address(M2MB_OS_TMR_SEL_CMD_USER_DATA);
    timer->callback = given.address<M2MB_OS_TMR_CALLBACK>(M2MB_OS_TMR_SEL_CMD_CALLBACK);
    timer->argument = given.address<void*>(M2MB_OS_TMR_SEL_CMD_ARGUMENT);
    timer->time = time;
    timer->periodic = given.value(M2MB_OS_TMR_SEL_CMD_PERIODIC) != 0;
    timer->auto_start = given.value(M2MB_OS_TMR_SEL_CMD_AUTO_START) != 0;
    if (!make_hw_timer(timer)) {
        timer->tag = 0;
        m2mb_os_free(timer);
        return M2MB_OS_TIMER_FAILED;
    }
    *out = timer;  // for its callback
    // If the start fails, the caller's handle is cleared before the timer is deleted. After a
    // successful start the timer isn't touched again, since its callback may already have deleted
    // it.
    if (timer->auto_start && m2mb_os_tmr_start(timer) != M2MB_OS_SUCCESS) {
        *out = nullptr;
        m2mb_os_tmr_deinit(timer);
        return M2MB_OS_TIMER_FAILED;
    }
    os::consume(attr);
    return M2MB_OS_SUCCESS;
}

M2MB_OS_RESULT_E m2mb_os_tmr_deinit(M2MB_OS_TMR_T* timer) {
    if (const auto wrong = os::check(timer)) return wrong;
    // The microsecond timer goes first, as its expiry still points to this memory. If it can't be
    // deleted, nothing is freed and the timer remains valid.
    if (m2mb_hwTmr_deinit(timer->hw_timer) != M2MB_HWTMR_SUCCESS) return M2MB_OS_TIMER_BUSY;
    timer->tag = 0;
    m2mb_os_free(timer);
    return M2MB_OS_SUCCESS;
}

M2MB_OS_RESULT_E m2mb_os_tmr_start(M2MB_OS_TMR_T* timer) {
    if (const auto wrong = os::check(timer)) return wrong;
    if (timer->time == 0) return M2MB_OS_ZERO_TIME;
    // It may expire before the start returns, so the state is set first.
    const M2MB_OS_TMR_STATE before = timer->state;
    // Starting a running timer counts its time from now again.
    timer->started = now();
    timer->state = M2MB_OS_TMR_RUNNING;
    // On success nothing of the timer is read after this, for its callback may have deleted it.
    if (m2mb_hwTmr_start(timer->hw_timer) == M2MB_HWTMR_SUCCESS) return M2MB_OS_SUCCESS;
    // Nothing was started, so the state from before the call is put back.
    timer->state = before;
    return M2MB_OS_TIMER_FAILED;
}

M2MB_OS_RESULT_E m2mb_os_tmr_stop(M2MB_OS_TMR_T* timer) {
    if (const auto wrong = os::check(timer)) return wrong;
    // Only an outright failure counts: stopping a timer that was never started, or has stopped
    // already, succeeds.
    if (m2mb_hwTmr_stop(timer->hw_timer) == M2MB_HWTMR_FAILED) return M2MB_OS_TIMER_FAILED;
    timer->state = M2MB_OS_TMR_STOPPED;
    return M2MB_OS_SUCCESS;
}

M2MB_OS_RESULT_E m2mb_os_tmr_getItem(M2MB_OS_TMR_T* timer, std::uint32_t selector, void* out,
                                     std::uint32_t length) {
    if (const auto wrong = os::check(timer, out)) return wrong;
    // Both text selectors give the user data if there is any and the name otherwise. The length
    // matters for these two alone.
    const char* label = timer->user_data != nullptr ? timer->user_data : timer->name;
    switch (selector) {
        case M2MB_OS_TMR_SEL_CMD_NAME:
        case M2MB_OS_TMR_SEL_CMD_USER_DATA:
            return os::give_text(out, length, label);
        case M2MB_OS_TMR_SEL_CMD_CALLBACK:
            return os::give(out, timer->callback);
        case M2MB_OS_TMR_SEL_CMD_ARGUMENT:
            return os::give(out, timer->argument);
        case M2MB_OS_TMR_SEL_CMD_TIME:
            return os::give(out, timer->time);
        case M2MB_OS_TMR_SEL_CMD_TICKS_LEFT:
            return os::give(out, ticks_left(*timer));
        case M2MB_OS_TMR_SEL_CMD_PERIODIC:
            return os::give(out, std::uint32_t{timer->periodic});
        case M2MB_OS_TMR_SEL_CMD_AUTO_START:
            return os::give(out, std::uint32_t{timer->auto_start});
        case M2MB_OS_TMR_SEL_CMD_STATE:
            return os::give(out, timer->state);
        default:
            return M2MB_OS_INVALID;
    }
}

// The user data may change at any time; callback, argument, time and period only while the timer
// is not running, each refused with a code of its own. Other selectors are invalid here, including
// those that can only be read or given at creation.
M2MB_OS_RESULT_E m2mb_os_tmr_setItem(M2MB_OS_TMR_T* timer, std::uint32_t selector,
                                     M2MB_OS_VALUE value) {
    if (const auto wrong = os::check(timer)) return wrong;
    const bool running = timer->state == M2MB_OS_TMR_RUNNING;
    switch (selector) {
        case M2MB_OS_TMR_SEL_CMD_USER_DATA:
            timer->user_data = value.address<const char>();
            return M2MB_OS_SUCCESS;
        case M2MB_OS_TMR_SEL_CMD_CALLBACK:
            if (running) return M2MB_OS_CALLBACK_FIXED;
            timer->callback = value.function<M2MB_OS_TMR_CALLBACK>();
            return M2MB_OS_SUCCESS;
        case M2MB_OS_TMR_SEL_CMD_ARGUMENT:
            if (running) return M2MB_OS_ARGUMENT_FIXED;
            timer->argument = value.address<void>();
            return M2MB_OS_SUCCESS;
        case M2MB_OS_TMR_SEL_CMD_TIME:
            if (running) return M2MB_OS_TIME_FIXED;
            if (value.word == 0) return M2MB_OS_ZERO_TIME;
            // The microsecond timer must accept the value first; if it refuses, the old time stays
            // in force in both.
            if (!change(*timer, M2MB_HWTMR_SEL_CMD_TICKS, value)) return M2MB_OS_INVALID;
            timer->time = value.word;
            return M2MB_OS_SUCCESS;
        case M2MB_OS_TMR_SEL_CMD_PERIODIC:
            if (running) return M2MB_OS_PERIODIC_FIXED;
            if (!change(*timer, M2MB_HWTMR_SEL_CMD_AUTO_RESTART, value)) return M2MB_OS_INVALID;
            timer->periodic = value.word != 0;
            return M2MB_OS_SUCCESS;
        default:
            return M2MB_OS_INVALID;
    }
}
