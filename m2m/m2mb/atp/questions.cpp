#include "m2m/m2mb/atp/questions.h"

#include "m2m/m2mb/modem/modem.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/idl/uim.h"

TRACE_SOURCE("m2mb_extatp", TC_ATI);

namespace {

constexpr std::uint32_t kTimeoutMs = 1000;

M2MB_OS_MTX_T* mutex;  // one question at a time, from any task

// Each is opened with its first question, and again when its service has gone meanwhile.
m2mb::ModemClient& device = *new m2mb::ModemClient;
m2mb::ModemClient& sim = *new m2mb::ModemClient;

template <typename Response, typename... Request>
bool ask(m2mb::ModemClient& client, std::uint32_t message, Response* response,
         const Request&... request) {
    const std::int32_t result = client.ask(message, request..., response, kTimeoutMs);
    if (result == kPcxNoServer) client.close();
    return result == kPcxOk && m2mb::is_success(*response);
}

constexpr bool asks_for_pin(std::uint8_t state) {
    return state == kUimPinNotVerified || state == kUimPinBlocked || state == kUimPinBlockedForGood;
}

}  // namespace

std::int32_t m2mb_extatp_get_CMEE() {
    const m2mb::Lock held(mutex);
    if (!device.is_open()) {
        const bool is_open = device.open(M2MB_PCX_DMS);
        if (is_open) {
            TRACE(LOG, "m2mb_extatp_init_internal initialized.");
        } else {
            TRACE(ERROR, "Error: m2mb_extatp_init_internal not initialized.");
        }
        if (!is_open) return -1;
    }
    dms_get_cmee_resp response{};
    if (!ask(device, kDmsGetCmee, &response, dms_get_cmee_req{})) return -1;
    return response.cmee_present != 0 ? response.cmee : -1;
}

namespace atp {

void prepare_questions() { mutex = m2mb::make_mutex("atpQuestions"); }

bool read_sim_state(SimState* out) {
    const m2mb::Lock held(mutex);
    *out = {};
    if (!sim.open(M2MB_PCX_UIM)) return false;
    static uim_card_status_resp response;  // too large for a stack
    response = {};
    if (!ask(sim, kUimGetCardStatus, &response)) return true;
    if (response.cards_present == 0 || response.cards_count == 0) return true;
    const uim_card& card = response.cards[0];
    out->present = card.state == kUimCardPresent;
    out->needs_pin = card.applications_count != 0 && asks_for_pin(card.applications[0].pin1);
    return true;
}

}  // namespace atp
