#include "m2m/m2mb/os/hw_tmr.h"

#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/os/family/records.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/rm/rm.h"

namespace {

constexpr std::uint32_t kExpired = 0;  // the only event

struct Timer {
    M2MB_HWTMR_T* timer;
    M2MB_RM_CLIENT_T* client;
    M2MB_RM_LATE_T late;
};

std::uint32_t to_word(const Timer* timer) { return reinterpret_cast<std::uint32_t>(timer); }

// In the timer service's context: must not wait.
void expired(M2MB_HWTMR_T*, void* argument) {
    auto* timer = static_cast<Timer*>(argument);
    m2mb_rm_event_without_wait(&timer->late, M2MB_FAMILY_HWTMR, to_word(timer), kExpired,
                               timer->client);
}

M2MB_HWTMR_RESULT end(Timer* timer) {
    const M2MB_HWTMR_RESULT result = m2mb_hwTmr_deinit(timer->timer);
    if (result != M2MB_HWTMR_SUCCESS) return result;
    m2mb_rm_forget(&timer->late);
    m2mb_os_free(timer);
    return M2MB_HWTMR_SUCCESS;
}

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

M2MB_HWTMR_RESULT init(M2MB_HWTMR_INIT_T request, M2MB_RM_CLIENT_T* client) {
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
    timer->client = client;
    const M2MB_HWTMR_RESULT made = make(*timer, request, request.auto_restart != 0);
    if (made != M2MB_HWTMR_SUCCESS) return made;

    Timer* kept = timer.release();
    if (m2mb_rm_handle_add(client, M2MB_FAMILY_HWTMR, to_word(kept), request.timer) == 0) {
        end(kept);
        return M2MB_HWTMR_NO_MEMORY;
    }
    if (request.auto_start == 0) return M2MB_HWTMR_SUCCESS;
    const M2MB_HWTMR_RESULT started = m2mb_hwTmr_start(kept->timer);
    if (started != M2MB_HWTMR_SUCCESS) {
        m2mb_rm_handle_remove(client, M2MB_FAMILY_HWTMR, M2MB_RM_BY_USER, request.timer);
        end(kept);
    }
    return started;
}

M2MB_HWTMR_RESULT set_item(M2MB_HWTMR_T* timer, const M2MB_HWTMR_ITEM_T& request) {
    switch (request.selector) {
        case M2MB_HWTMR_SEL_CMD_TICKS:
        case M2MB_HWTMR_SEL_CMD_PERIOD:
        case M2MB_HWTMR_SEL_CMD_AUTO_RESTART:
            return m2mb_hwTmr_setItem(timer, request.selector, request.value);
        default:
            return M2MB_HWTMR_INVALID;
    }
}

std::int32_t m2mb_hwTmr_dispatcher_req_priv(std::uint32_t subfunction, void* request,
                                            void* response, M2MB_RM_CLIENT_T* client) {
    if (subfunction > M2MB_HWTMR_TIME) return M2MB_REQIND_NOT_SERVED;
    if (request == nullptr || response == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    std::uint32_t& result = static_cast<M2MB_RESPONSE_T*>(response)->word;
    if (subfunction == M2MB_HWTMR_INIT) {
        result = init(*static_cast<const M2MB_HWTMR_INIT_T*>(request), client);
        return M2MB_RESULT_SUCCESS;
    }
    if (subfunction == M2MB_HWTMR_TIME) {
        auto& time = *static_cast<M2MB_HWTMR_TIME_T*>(request);
        std::uint64_t ms = 0;
        result = m2mb_hwTmr_time(&ms);
        time.low = static_cast<std::uint32_t>(ms);
        time.high = static_cast<std::uint32_t>(ms >> 32);
        return M2MB_RESULT_SUCCESS;
    }

    const std::uint32_t handle = static_cast<const M2MB_REQUEST_T*>(request)->handle;
    auto* timer = reinterpret_cast<Timer*>(
        m2mb_rm_handle_get(client, M2MB_FAMILY_HWTMR, M2MB_RM_TO_INTERNAL, handle));
    if (timer == nullptr) {
        result = M2MB_HWTMR_NULL_ARGUMENT;
    } else if (subfunction == M2MB_HWTMR_DEINIT) {
        m2mb_rm_handle_remove(client, M2MB_FAMILY_HWTMR, M2MB_RM_BY_USER, handle);
        result = end(timer);
    } else if (subfunction == M2MB_HWTMR_START) {
        result = m2mb_hwTmr_start(timer->timer);
    } else if (subfunction == M2MB_HWTMR_STOP) {
        result = m2mb_hwTmr_stop(timer->timer);
    } else {
        result = set_item(timer->timer, *static_cast<const M2MB_HWTMR_ITEM_T*>(request));
    }
    return M2MB_RESULT_SUCCESS;
}

constexpr std::uint16_t kSizes[] = {24, 8, 8, 8, 24, 16, 16};
constexpr M2MB_RM_POINTER_T kPointers[] = {
    {M2MB_HWTMR_INIT, offsetof(M2MB_HWTMR_INIT_T, timer), M2MB_RM_WRITE,
     m2mb_rm_bytes(sizeof(M2MB_HWTMR_T))},
};
constexpr M2MB_RM_FAMILY_T kFamily = {
    .sizes = m2mb_rm_sizes<kSizes, 12>,
    .pointers = kPointers,
    .dispatch = m2mb_hwTmr_dispatcher_req_priv,
    .release = [](std::uint32_t timer) { end(reinterpret_cast<Timer*>(timer)); },
    .one_by_one = true,
};

}  // namespace

void m2mb_hwTmr_register() { m2mb_rm_register_family(M2MB_FAMILY_HWTMR, kFamily); }
