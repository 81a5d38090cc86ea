// Timers of the firmware, whose callbacks run in the module.
#include "m2m/m2mb/os/hw_tmr.h"

#include "m2m/m2mb/os/family/records.h"
#include "m2m/m2mb/os/hw_tmr_common.h"
#include "m2m/sdk/library/client.h"

namespace {

// The firmware knows the timer by its address.
struct Timer : M2MB_HWTMR_T {
    module::Listener listener;
    std::uint16_t run;  // expiries with another number are from before its last start or stop
};

// Also a new timer at the address of an old one has other numbers.
std::uint16_t next_run() {
    static std::uint16_t last;
    return __atomic_add_fetch(&last, 1, __ATOMIC_RELAXED);
}

template <typename Request>
M2MB_HWTMR_RESULT ask(std::uint32_t subfunction, const Request& request) {
    return static_cast<M2MB_HWTMR_RESULT>(
        module::ask(M2MB_FAMILY_HWTMR, subfunction, request, M2MB_HWTMR_UNKNOWN).word);
}

void expired(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    auto* timer = reinterpret_cast<Timer*>(handle);
    if (event.run != timer->run) return;
    if (timer->auto_restart == 0) timer->state = M2MB_HWTMR_EXPIRED;
    if (timer->callback != nullptr) timer->callback(timer, timer->argument);
}

}  // namespace

M2MB_HWTMR_RESULT hw_tmr_make(const M2MB_HWTMR_ATTR_T& attr, M2MB_HWTMR_T** out) {
    auto* timer = static_cast<Timer*>(m2mb_os_calloc(sizeof(Timer)));
    if (timer == nullptr) return M2MB_HWTMR_NO_MEMORY;
    hw_tmr_fill(*timer, attr);
    timer->run = next_run();
    timer->listener = {expired, reinterpret_cast<std::uint32_t>(timer), nullptr};

    const M2MB_HWTMR_INIT_T request{.size = 0,
                                    .unused = 0,
                                    .timer = timer->listener.handle,
                                    .period = timer->period,
                                    .has_flags = 1,
                                    .auto_restart = timer->auto_restart,
                                    .auto_start = 0,  // when `*out` is known to the callback
                                    .unused_18 = 0,
                                    .period_high = timer->period_high};
    const M2MB_HWTMR_RESULT made = ask(M2MB_HWTMR_INIT, request);
    if (made != M2MB_HWTMR_SUCCESS) {
        m2mb_os_free(timer);
        return made;
    }
    module::listen(timer->listener);
    *out = timer;
    return M2MB_HWTMR_SUCCESS;
}

M2MB_HWTMR_RESULT m2mb_hwTmr_deinit(M2MB_HWTMR_T* timer) {
    if (const auto wrong = hw_tmr_check(timer)) return wrong;
    const M2MB_HWTMR_RESULT result = ask(M2MB_HWTMR_DEINIT, module::about(timer));
    if (result != M2MB_HWTMR_SUCCESS) return result;
    module::ignore(static_cast<Timer*>(timer)->listener);
    timer->tag = 0;
    timer->state = M2MB_HWTMR_DELETED;
    m2mb_os_free(timer);
    return M2MB_HWTMR_SUCCESS;
}

M2MB_HWTMR_RESULT m2mb_hwTmr_start(M2MB_HWTMR_T* timer) {
    if (const auto wrong = hw_tmr_check(timer)) return wrong;
    // It may expire before the answer is here, so the state is set first.
    const std::uint16_t run = static_cast<Timer*>(timer)->run = next_run();
    const M2MB_HWTMR_STATE before = timer->state;
    timer->state = M2MB_HWTMR_RUNNING;
    const M2MB_HWTMR_RESULT started =
        ask(M2MB_HWTMR_START, M2MB_HWTMR_START_T{0, run, module::about(timer).handle});
    if (started != M2MB_HWTMR_SUCCESS) timer->state = before;
    return started;
}

M2MB_HWTMR_RESULT m2mb_hwTmr_stop(M2MB_HWTMR_T* timer) {
    if (const auto wrong = hw_tmr_check(timer)) return wrong;
    const M2MB_HWTMR_RESULT stopped = ask(M2MB_HWTMR_STOP, module::about(timer));
    if (stopped != M2MB_HWTMR_SUCCESS) return stopped;
    static_cast<Timer*>(timer)->run = next_run();
    timer->state = M2MB_HWTMR_EXPIRED;
    return M2MB_HWTMR_SUCCESS;
}

M2MB_HWTMR_RESULT hw_tmr_set(M2MB_HWTMR_T& timer, std::uint32_t selector, std::uint32_t value) {
    const M2MB_HWTMR_ITEM_T request{0,        0,     reinterpret_cast<std::uint32_t>(&timer),
                                    selector, value, {}};
    const M2MB_HWTMR_RESULT set = ask(M2MB_HWTMR_SET_ITEM, request);
    if (set != M2MB_HWTMR_SUCCESS) return set;
    if (selector == M2MB_HWTMR_SEL_CMD_AUTO_RESTART) {
        timer.auto_restart = value != 0;
    } else {
        hw_tmr_store_timer_period(
            timer, selector == M2MB_HWTMR_SEL_CMD_TICKS ? hw_tmr_period_of_ticks(value) : value);
    }
    return M2MB_HWTMR_SUCCESS;
}

M2MB_HWTMR_RESULT m2mb_hwTmr_time(std::uint64_t* ms) {
    if (ms == nullptr) return M2MB_HWTMR_NULL_ARGUMENT;
    M2MB_HWTMR_TIME_T request{sizeof request, 0, 0, 0, 0};
    M2MB_RESPONSE_T response{};
    response.word = M2MB_HWTMR_UNKNOWN;
    module::request(M2MB_FAMILY_HWTMR, M2MB_HWTMR_TIME, &request, response);
    *ms = std::uint64_t{request.high} << 32 | request.low;
    return static_cast<M2MB_HWTMR_RESULT>(response.word);
}
