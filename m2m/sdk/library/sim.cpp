#include "m2m/m2mb/sim/sim.h"

#include "m2m/m2mb/sim/family/records.h"
#include "m2m/sdk/library/listening.h"

using module::about;

struct M2MB_SIM_T : module::Listening<M2MB_SIM_CALLBACK> {};

namespace {

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request, std::uint16_t size = sizeof(Request)) {
    return module::ask(M2MB_FAMILY_SIM, subfunction, request, 0, size).byte;
}

std::uint16_t crypto_run;  // of the request that the application has heard of last

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    if (event.event == M2MB_SIM_CRYPTO_IND) crypto_run = event.run;
    auto* sim = reinterpret_cast<M2MB_SIM_T*>(handle);
    sim->callback(sim, event.event, event.data_size, event.data, sim->user_data);
}

}  // namespace

int m2mb_sim_init(M2MB_SIM_T** out, M2MB_SIM_CALLBACK callback, void* user_data) {
    return module::open_listening(out, callback, user_data, on_event, [=](M2MB_REQUEST_T request) {
        return callback != nullptr ? ask(M2MB_SIM_REQ_INIT, request) : m2mb::kFailed;
    });
}

int m2mb_sim_send_apdu(M2MB_SIM_T* handle, const std::uint8_t* data, std::uint16_t length) {
    return ask(M2MB_SIM_REQ_SEND_APDU, M2MB_SIM_SEND_APDU_T{about(handle), length, data});
}
int m2mb_sim_send_remote_apdu_resp(M2MB_SIM_T* handle, const std::uint8_t* data,
                                   std::uint16_t length) {
    return ask(M2MB_SIM_REQ_APDU_RESP, M2MB_SIM_APDU_RESP_T{about(handle), 0, data, length},
               M2MB_SIM_APDU_RESP_SIZE);
}
int m2mb_sim_select_sim(M2MB_SIM_T* handle, std::uint8_t available) {
    return ask(M2MB_SIM_REQ_SELECT, M2MB_SIM_SELECT_T{about(handle), available});
}
int m2mb_sim_send_remote_reset_req(M2MB_SIM_T* handle) {
    return ask(M2MB_SIM_REQ_RESET, about(handle));
}
int m2mb_sim_send_watchdog_req(M2MB_SIM_T* handle, std::uint32_t value) {
    return ask(M2MB_SIM_REQ_WATCHDOG, M2MB_SIM_WATCHDOG_T{about(handle), value});
}
int m2mb_sim_send_crypto_resp(std::uint8_t* answer, std::uint16_t length, std::int8_t result) {
    return ask(M2MB_SIM_REQ_CRYPTO_RESP,
               M2MB_SIM_CRYPTO_RESP_T{{0, crypto_run, 0}, answer, length, 0, result});
}
