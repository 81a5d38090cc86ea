#include "m2m/m2mb/atp/questions.h"

#include <algorithm>
#include <span>

#include "core/mproc/pcx/lasting.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/idl/uim.h"

TRACE_SOURCE("m2mb_extatp", TC_ATI);

namespace {

// All ports wait for the answer, so nobody waits for a service.
constexpr std::uint32_t kTimeoutMs = 1000;

pcx::LastingClient& device = *new pcx::LastingClient;
pcx::LastingClient& sim = *new pcx::LastingClient;
M2MB_OS_MTX_T* sim_mutex;

constexpr bool asks_for_pin(std::uint8_t state) {
    return state == kUimPinNotVerified || state == kUimPinBlocked || state == kUimPinBlockedForGood;
}

}  // namespace

std::int32_t m2mb_extatp_get_CMEE() {
    static std::int32_t last_known = -1;
    dms_get_cmee_resp response{};
    if (device.ask(kDmsGetCmee, dms_get_cmee_req{}, &response, kTimeoutMs) == kPcxOk &&
        response.result == 0 && response.cmee_present != 0) {
        last_known = response.cmee;
    }
    return last_known;
}

namespace atp {

void prepare_questions() {
    sim_mutex = m2mb::make_mutex("atpQuestions");
    if (device.open(kDmsService, {}) == kPcxOk && sim.open(kUimService, {}) == kPcxOk) {
        TRACE(LOG, "m2mb_extatp_init_internal initialized.");
    } else {
        TRACE(ERROR, "Error: m2mb_extatp_init_internal not initialized.");
    }
}

bool read_sim_state(SimState* out) {
    const m2mb::Lock held(sim_mutex);
    *out = {};
    static uim_card_status_resp response;  // too large for a stack
    response = {};
    const std::int32_t error = sim.ask(kUimGetCardStatus, &response, kTimeoutMs);
    if (error == kPcxNoServer) return false;
    if (error != kPcxOk || response.result != 0) return true;
    const uim_card* const card = uim_card_in_use(response);
    if (card == nullptr) return true;
    out->present = card->state == kUimCardPresent;
    const std::span applications(card->applications, card->applications_count);
    const auto subscriber = std::ranges::find_if(applications, uim_is_subscriber);
    out->needs_pin = subscriber != applications.end() && asks_for_pin(subscriber->pin1);
    return true;
}

}  // namespace atp
