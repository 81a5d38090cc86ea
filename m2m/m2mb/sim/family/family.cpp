#include "m2m/m2mb/sim/family/family.h"

#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/sim/family/records.h"
#include "m2m/m2mb/sim/sim.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_SIM, M2MB_SIM_T*, m2mb_sim_release>;

void forward(M2MB_SIM_T* sim, std::uint32_t event, std::uint16_t size, const void* record,
             void* client) {
    const bool is_crypto = event == M2MB_SIM_CRYPTO_IND;
    M2MB_RM_TARGET_T target{};
    if (is_crypto) {
        target = {offsetof(M2MB_SIM_CRYPTO_T, data),
                  static_cast<const M2MB_SIM_CRYPTO_T*>(record)->length, m2mb_sim_crypto_run()};
    }
    const bool is_sent =
        m2mb_rm_kept_event(M2MB_FAMILY_SIM, rm::to_word(sim), event, size, record, target, client);
    // The module cannot answer what it never hears of.
    if (is_crypto && !is_sent) m2mb_sim_send_crypto_resp(nullptr, 0, m2mb::kFailed);
}

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    M2MB_SIM_T* sim = m2mb_sim_init_internal(forward, call.client);
    if (sim == nullptr || !Handles::adopt(call, request.handle, sim)) return m2mb::kFailed;
    m2mb_sim_make_current(sim);
    return m2mb::kDone;
}

int send_apdu(rm::Call& call, const M2MB_SIM_SEND_APDU_T& request) {
    return m2mb_sim_send_apdu(Handles::find(call, request.about.handle), request.data,
                              request.length);
}

int answer_apdu(rm::Call& call, const M2MB_SIM_APDU_RESP_T& request) {
    return m2mb_sim_send_remote_apdu_resp(Handles::find(call, request.about.handle), request.data,
                                          request.length);
}

int select_sim(rm::Call& call, const M2MB_SIM_SELECT_T& request) {
    return m2mb_sim_select_sim(Handles::find(call, request.about.handle), request.available);
}

int reset(rm::Call& call, const M2MB_REQUEST_T& request) {
    return m2mb_sim_send_remote_reset_req(Handles::find(call, request.handle));
}

int answer_crypto(rm::Call& call, const M2MB_SIM_CRYPTO_RESP_T& request) {
    if (request.answer != nullptr &&
        !(call.may_write(request.answer, 1) && call.may_read(request.answer, 1 + request.length))) {
        return call.refuse();
    }
    return m2mb_sim_answer_crypto(request.about.unused, request.answer, request.length,
                                  request.result);
}

int watchdog(rm::Call& call, const M2MB_SIM_WATCHDOG_T& request) {
    return m2mb_sim_send_watchdog_req(Handles::find(call, request.about.handle), request.value);
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_SIM_REQ_INIT),
    rm::unserved(M2MB_SIM_REQ_DEINIT, sizeof(M2MB_REQUEST_T)),
    rm::operation<send_apdu>(M2MB_SIM_REQ_SEND_APDU,
                             rm::reads(&M2MB_SIM_SEND_APDU_T::data, &M2MB_SIM_SEND_APDU_T::length)),
    rm::operation<answer_apdu>(M2MB_SIM_REQ_APDU_RESP, rm::reads(&M2MB_SIM_APDU_RESP_T::data,
                                                                 &M2MB_SIM_APDU_RESP_T::length))
        .sized(M2MB_SIM_APDU_RESP_SIZE),
    rm::operation<select_sim>(M2MB_SIM_REQ_SELECT),
    rm::unserved(M2MB_SIM_REQ_RESERVED, sizeof(M2MB_REQUEST_T)),
    rm::operation<reset>(M2MB_SIM_REQ_RESET),
    rm::operation<answer_crypto>(M2MB_SIM_REQ_CRYPTO_RESP),
    rm::operation<watchdog>(M2MB_SIM_REQ_WATCHDOG),
};
constexpr rm::Family m2mb_sim_dispatcher_req_priv = {
    .id = M2MB_FAMILY_SIM,
    .operations = kOperations,
    .result = rm::Result::kByte,
};

}  // namespace

void m2mb_sim_register() { rm::serve<m2mb_sim_dispatcher_req_priv>(); }
