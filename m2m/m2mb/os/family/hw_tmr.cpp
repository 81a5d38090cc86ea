#include "m2m/m2mb/os/hw_tmr.h"

#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/os/family/records.h"
#include "m2m/m2mb/os/hw_tmr_common.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/rm/family.h"

namespace {

constexpr std::uint32_t kExpired = 0;  // the only event

struct Timer {
    M2MB_HWTMR_T* timer;
    M2MB_RM_LATE_T late;
};

// In the timer service's context: must not wait. A timer that is faster than its module would only
// keep the others from running.
void expired(M2MB_HWTMR_T* timer, void* argument) {
    constexpr std::uint32_t kRestUs = 1000;
    M2MB_RM_LATE_T& late = static_cast<Timer*>(argument)->late;
    if (!late.waits) return m2mb_rm_event_without_wait(&late);
    if (hw_tmr_load_period(*timer) < kRestUs) hw_tmr_delay(*timer, kRestUs);
}

M2MB_HWTMR_RESULT end(Timer* timer) {
    const M2MB_HWTMR_RESULT result = m2mb_hwTmr_deinit(timer->timer);
    if (result != M2MB_HWTMR_SUCCESS) return result;
    m2mb_rm_forget(&timer->late);
    m2mb_os_free(timer);
    return M2MB_HWTMR_SUCCESS;
}

using Handles = rm::Handles<M2MB_FAMILY_HWTMR, Timer*, end>;

// Not started: an expiry finds its way only when the timer is in the client's map.
M2MB_HWTMR_RESULT make(Timer& timer, const M2MB_HWTMR_INIT_T& request, bool auto_restart) {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    const M2MB_HWTMR_RESULT set = m2mb_hwTmr_setAttrItem(
        &attr, 5, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
        M2MB_HWTMR_SEL_CMD_ARGUMENT, M2MB_HWTMR_SEL_CMD_PERIOD, M2MB_HWTMR_SEL_CMD_AUTO_RESTART,
        nullptr, expired, &timer, request.period, std::uint32_t{auto_restart});
    if (set != M2MB_HWTMR_SUCCESS) return set;
    const std::uint64_t high = request.period_high;
    m2mb_hwTmr_setAttrPeriod(attr, high << 32 | request.period);
    return m2mb_hwTmr_init(&timer.timer, &attr);
}

M2MB_HWTMR_RESULT init(rm::Call& call, const M2MB_HWTMR_INIT_T& given) {
    M2MB_HWTMR_INIT_T request = given;
    auto* record = reinterpret_cast<M2MB_HWTMR_T*>(request.timer);
    if (record == nullptr) return M2MB_HWTMR_NULL_ARGUMENT;
    if (request.has_flags != 1) {
        request.auto_restart = record->auto_restart;
        request.auto_start = record->auto_start;
        record->long_period = 0;  // older libraries do not set it
    }
    if ((record->long_period & 1) == 0) request.period_high = 0;
    auto timer = m2mb::make<Timer>();
    if (timer == nullptr) return M2MB_HWTMR_NO_MEMORY;
    timer->late = m2mb_rm_late(M2MB_FAMILY_HWTMR, rm::to_word(timer.get()), kExpired, call.client);
    const M2MB_HWTMR_RESULT made = make(*timer, request, request.auto_restart != 0);
    if (made != M2MB_HWTMR_SUCCESS) return made;

    Timer* kept = timer.release();
    if (!Handles::adopt(call, request.timer, kept)) return M2MB_HWTMR_NO_MEMORY;
    if (request.auto_start == 0) return M2MB_HWTMR_SUCCESS;
    const M2MB_HWTMR_RESULT started = m2mb_hwTmr_start(kept->timer);
    if (started != M2MB_HWTMR_SUCCESS) end(Handles::take(call, request.timer));
    return started;
}

M2MB_HWTMR_RESULT deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    Timer* timer = Handles::take(call, request.handle);
    return timer != nullptr ? end(timer) : M2MB_HWTMR_NULL_ARGUMENT;
}

M2MB_HWTMR_RESULT start(rm::Call& call, const M2MB_HWTMR_START_T& request) {
    Timer* timer = Handles::find(call, request.timer);
    if (timer == nullptr) return M2MB_HWTMR_NULL_ARGUMENT;
    // No expiry of the run before may take the new number.
    if (timer->timer->state == M2MB_HWTMR_RUNNING) m2mb_hwTmr_stop(timer->timer);
    m2mb_rm_withdraw(&timer->late);
    timer->late.run = request.run;
    return m2mb_hwTmr_start(timer->timer);
}

M2MB_HWTMR_RESULT stop(rm::Call& call, const M2MB_REQUEST_T& request) {
    Timer* timer = Handles::find(call, request.handle);
    if (timer == nullptr) return M2MB_HWTMR_NULL_ARGUMENT;
    const M2MB_HWTMR_RESULT result = m2mb_hwTmr_stop(timer->timer);
    if (result == M2MB_HWTMR_SUCCESS) m2mb_rm_withdraw(&timer->late);
    return result;
}

M2MB_HWTMR_RESULT set_item(rm::Call& call, const M2MB_HWTMR_ITEM_T& request) {
    const Timer* timer = Handles::find(call, request.timer);
    if (timer == nullptr) return M2MB_HWTMR_NULL_ARGUMENT;
    switch (request.selector) {
        case M2MB_HWTMR_SEL_CMD_TICKS:
        case M2MB_HWTMR_SEL_CMD_PERIOD:
        case M2MB_HWTMR_SEL_CMD_AUTO_RESTART:
            return m2mb_hwTmr_setItem(timer->timer, request.selector, request.value);
        default:
            return M2MB_HWTMR_INVALID;
    }
}

M2MB_HWTMR_RESULT tell_time(rm::Call&, M2MB_HWTMR_TIME_T& request) {
    std::uint64_t ms = 0;
    const M2MB_HWTMR_RESULT result = m2mb_hwTmr_time(&ms);
    request.low = static_cast<std::uint32_t>(ms);
    request.high = static_cast<std::uint32_t>(ms >> 32);
    return result;
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_HWTMR_INIT,
                        rm::writes(&M2MB_HWTMR_INIT_T::timer, sizeof(M2MB_HWTMR_T))),
    rm::operation<deinit>(M2MB_HWTMR_DEINIT),
    rm::operation<start>(M2MB_HWTMR_START),
    rm::operation<stop>(M2MB_HWTMR_STOP),
    rm::operation<set_item>(M2MB_HWTMR_SET_ITEM),
    rm::operation<tell_time>(M2MB_HWTMR_TIME),
    rm::unserved(M2MB_HWTMR_TIME + 1, 16),
};
constexpr rm::Family m2mb_hwTmr_dispatcher_req_priv = {
    .id = M2MB_FAMILY_HWTMR,
    .operations = kOperations,
    .response_size = 12,
    .runs = rm::Runs::kOneByOne,
};

}  // namespace

void m2mb_hwTmr_register() { rm::serve<m2mb_hwTmr_dispatcher_req_priv>(); }
