#include "m2m/m2mb/atp/questions.h"

#include "m2m/m2mb/modem/modem.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/modem/idl/dms.h"
#include "platform/modem/idl/uim.h"

TRACE_SOURCE("m2mb_extatp", TC_ATI);

namespace {

constexpr std::uint32_t kTimeoutMs = 1000;
constexpr std::uint32_t kNotAllowedNow = 52, kNotReady = 93;  // errors that come without a result

M2MB_OS_MTX_T* mutex;  // one question at a time, from any task

// A client that is opened with the first question, and again when its service has gone meanwhile.
class Client {
  public:
    explicit Client(M2MB_PCX_KIND kind) : kind_(kind) {}

    bool is_open() const { return client_ != nullptr; }
    bool open() {
        if (client_ == nullptr) client_ = m2mb_pcx_client(kind_, nullptr, nullptr);
        return client_ != nullptr;
    }

    template <typename Response>
    bool ask(std::uint32_t message, const void* request, std::uint32_t size, Response* response) {
        const std::int32_t result = m2mb_pcx_send_msg_sync(
            client_, message, request, size, response, sizeof *response, kTimeoutMs, &in_flight_);
        if (result == kPcxNoServer) {
            m2mb_pcx_deinit(client_);
            client_ = nullptr;
        }
        if (result != kPcxOk) return false;
        --in_flight_;
        return response->result == 0 && response->error != kNotAllowedNow &&
               response->error != kNotReady;
    }

  private:
    const M2MB_PCX_KIND kind_;
    pcx_client_handle client_ = nullptr;
    std::uint8_t in_flight_ = 0;
};

Client device{M2MB_PCX_DMS};
Client sim{M2MB_PCX_UIM};

constexpr bool asks_for_pin(std::uint8_t state) {
    return state == kUimPinNotVerified || state == kUimPinBlocked || state == kUimPinBlockedForGood;
}

}  // namespace

std::int32_t m2mb_extatp_get_CMEE() {
    constexpr std::uint32_t kGetCmee = 99;
    const m2mb::Lock held(mutex);
    if (!device.is_open()) {
        const bool is_open = device.open();
        if (is_open) {
            TRACE(LOG, "m2mb_extatp_init_internal initialized.");
        } else {
            TRACE(ERROR, "Error: m2mb_extatp_init_internal not initialized.");
        }
        if (!is_open) return -1;
    }
    const dms_get_cmee_req request{};
    dms_get_cmee_resp response{};
    if (!device.ask(kGetCmee, &request, sizeof request, &response)) return -1;
    return response.cmee_present != 0 ? response.cmee : -1;
}

namespace atp {

void prepare_questions() { mutex = m2mb::make_mutex("atpQuestions"); }

bool read_sim_state(SimState* out) {
    constexpr std::uint32_t kCardStatus = 47;
    const m2mb::Lock held(mutex);
    *out = {};
    if (!sim.open()) return false;
    static uim_card_status_resp response;  // too large for a stack
    response = {};
    if (!sim.ask(kCardStatus, nullptr, 0, &response)) return true;
    if (response.cards_present == 0 || response.cards_count == 0) return true;
    const uim_card& card = response.cards[0];
    out->present = card.state == kUimCardPresent;
    out->needs_pin = card.applications_count != 0 && asks_for_pin(card.applications[0].pin1);
    return true;
}

}  // namespace atp
