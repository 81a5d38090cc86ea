#include "m2m/lwm2m/sms/waking.h"

#include <utility>

#include "m2m/lwm2m/api/api.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/sms/sms.h"
#include "m2m/m2mb/pdp/pdp.h"

TRACE_SOURCE("lwm2m_sms_manager", TC_LWM2M);

namespace {

constexpr std::uint8_t kGuardRequestSeconds = 15, kGuardReleaseSeconds = 20;
constexpr std::uint32_t kRetryMs = 60'000;
constexpr std::uint32_t kLeaveMs = 60'000;  // the agent holds the context itself by then

struct {
    std::uint8_t apn_class = 0;
    M2MB_PDP_T* pdp = nullptr;
    m2mb_lwm2m_handle* agent = nullptr;
    bool awaits_context = false;
    lwm2m::Timer* retry = nullptr;
    std::uint8_t cid = 0;
    lwm2m::Timer* leaving = nullptr;
} g;

// Nobody else would bring the context up: a disabled agent leaves it alone.
void try_again_later() {
    const lwm2m::TimerCallback retry = [](lwm2m::Timer*, void*) {
        brant_lwm2m_utils_tmr_stop(std::exchange(g.retry, nullptr));
        lwm2m_sms_activate_pdp();
    };
    if (g.retry == nullptr) brant_lwm2m_utils_tmr_start(&g.retry, kRetryMs, retry, nullptr);
}

// An agent that is still taking its leave refuses an enable.
void on_agent(m2mb_lwm2m_handle*, std::uint32_t event, std::uint16_t, const void* record, void*) {
    if (event != M2MB_LWM2M_ENABLE_RES || record == nullptr) return;
    const auto& answer = *static_cast<const M2MB_LWM2M_ENABLE_RES_T*>(record);
    AGENT_TRACE(LOG, "The enable's result is %d, in state %d", answer.result, answer.state);
    if (answer.result != M2MB_LWM2M_DONE && (answer.state == M2MB_LWM2M_STATE_DEREG_WAIT ||
                                             answer.state == M2MB_LWM2M_STATE_DEREGISTERING)) {
        try_again_later();
    }
}

void leave_context_later() {
    const lwm2m::TimerCallback leave = [](lwm2m::Timer*, void*) {
        brant_lwm2m_utils_tmr_stop(std::exchange(g.leaving, nullptr));
        m2mb_pdp_deactivate(g.pdp, g.cid);
    };
    if (brant_lwm2m_utils_tmr_restart(g.leaving) != 0) {
        brant_lwm2m_utils_tmr_start(&g.leaving, kLeaveMs, leave, nullptr);
    }
}

// An enable sleeps, which the thread of the data calls must not.
void lwm2m_sms_pdp_callback(M2MB_PDP_T*, std::uint32_t event, std::uint8_t, void*) {
    if (!std::exchange(g.awaits_context, false)) return;
    if (event != M2MB_PDP_UP) return try_again_later();
    if (!lwm2m::defer([](void*) { lwm2m_sms_enable_agent(); }, nullptr)) {
        AGENT_TRACE(ERROR, "m2mb_lwm2m_enable FAIL");
    }
    leave_context_later();
}

// The modem may be late at the start.
bool open_contexts() {
    if (g.pdp != nullptr) return true;
    if (m2mb_pdp_init(&g.pdp, lwm2m_sms_pdp_callback, nullptr) != m2mb::kDone) g.pdp = nullptr;
    return g.pdp != nullptr;
}

}  // namespace

void lwm2m::sms::prepare_waking(std::uint8_t apn_class) {
    g.apn_class = apn_class;
    open_contexts();
    m2mb_lwm2m_init(&g.agent, on_agent, nullptr) == m2mb::kDone
        ? AGENT_TRACE(LOG, "m2mb_lwm2m_init succeeded")
        : AGENT_TRACE(ERROR, "m2mb_lwm2m_init FAIL");
}

void lwm2m_sms_activate_pdp() {
    std::uint8_t cid = 0, is_active = 0;
    if (!open_contexts()) return try_again_later();
    if (m2mb_pdp_apnclass2cid(g.pdp, g.apn_class, &cid) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "pdpHandle NOT VALID");
        return;
    }
    m2mb_pdp_get_status(g.pdp, cid, &is_active);
    AGENT_TRACE(LOG, "pdp_status for cid %d is: %d", cid, is_active);
    if (is_active) {
        brant_lwm2m_utils_tmr_restart(g.leaving);  // while it is up only for an earlier message
        return lwm2m_sms_enable_agent();
    }

    AGENT_TRACE(DEBUG, "pdpHandle %X", lwm2m::word(g.pdp));
    AGENT_TRACE(LOG, "activating cid %d", cid);
    g.awaits_context = true;
    g.cid = cid;
    if (m2mb_pdp_activate_as_is(g.pdp, cid) != m2mb::kDone) {
        g.awaits_context = false;
        AGENT_TRACE(ERROR, "m2mb_pdp_activate FAIL");
        try_again_later();
    }
}

void lwm2m_sms_enable_agent() {
    const M2MB_LWM2M_ENABLE_REQ_T request{
        {0, g.apn_class, kGuardRequestSeconds, kGuardReleaseSeconds}, M2MB_LWM2M_ENABLE};
    AGENT_TRACE(LOG,
                "ENABLE: apnclass=%d guardRequestEventSecs=%d guardReleaseEventSecs=%d mode=%d",
                g.apn_class, kGuardRequestSeconds, kGuardReleaseSeconds, 0);
    if (m2mb_lwm2m_enable(g.agent, &request) == m2mb::kDone) {
        AGENT_TRACE(LOG, "m2mb_lwm2m_enable succeeded");
        return;
    }
    AGENT_TRACE(ERROR, "m2mb_lwm2m_enable FAIL");
    if (brant_lwm2m_agent_is_running(lwm2m::kAgentBrn) == 0) try_again_later();  // it starts yet
}
