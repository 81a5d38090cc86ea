/*
 * Finds out from the modem whether there is packet service, and prompts new attempts when it
 * returns. watch_network opens the client; its callbacks only send commands, and the handlers at
 * the end act on them in the manager's task. A report is just a hint to try: check_serving_system
 * asks the modem for the present state. wants_reports is used in the task alone and so needs no
 * lock.
 */
#include <utility>

#include "core/mproc/pcx/lasting.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/mobileap/manager/inner.h"
#include "platform/modem/idl/nas.h"

namespace mobap {
namespace {

// The question blocks the manager's task, so other commands can wait this long.
constexpr std::uint32_t kTimeoutMs = 15'000;

// Never deleted, so no destructor runs at exit while the framework's threads may still call back.
pcx::LastingClient& nas = *new pcx::LastingClient;
bool wants_reports = false;

// Nothing without service; else whether it is roaming. The first technology with service decides.
template <typename Info>
std::optional<bool> service_in(const Info& info) {
    // The order is the priority. An entry counts only if the modem has sent both its status and
    // its details.
    const struct {
        bool is_valid;
        std::uint32_t status;
        const nas_system& system;
    } technologies[] = {
        {info.lte_status_present && info.lte_present, info.lte_status, info.lte},
        {info.hdr_status_present && info.hdr_present, info.hdr_status, info.hdr},
        {info.cdma_status_present && info.cdma_present, info.cdma_status, info.cdma},
        {info.utran_status_present && info.utran_present, info.utran_status, info.utran},
        {info.gsm_status_present && info.gsm_present, info.gsm_status, info.gsm},
        {info.td_scdma_status_present && info.td_scdma_present, info.td_scdma_status,
         info.td_scdma},
    };
    for (const auto& [is_valid, status, system] : technologies) {
        // Service for voice alone does not count: LTE without the packet domain is passed over,
        // and GSM with it decides.
        if (is_valid && status == kNasFullService && system.domain_present &&
            (system.domain == kNasPacketDomain || system.domain == kNasBothDomains)) {
            // A missing roaming field counts as not roaming.
            return system.roaming_present && system.roaming != 0;
        }
    }
    return {};
}

// ---- In the threads of the message framework

void mobap_nas_opened(void*) { mobap_send_cmd(MOBAP_PCX_NAS_IN_SERVICE_EVT, {}, 0); }

void mobap_cm_pcx_nas_ind(pcx_client_handle client, std::uint32_t message, void* buffer,
                          std::uint32_t length, void*) {
    if (message != kNasSystemInfo) return;
    nas_system_info_ind info{};
    if (pcx::decode(client, message, buffer, length, &info) != kPcxOk) {
        return MSG_ERROR("mobap_cm_process_pcx_nas_ind: could not decode message %d",
                         static_cast<int>(message));
    }
    // Loss of service is not passed on; only its presence can start a call.
    if (service_in(info).has_value()) mobap_send_cmd(MOBAP_PCX_NAS_IND_EVT, {}, 0);
}

// ---- In the manager's task

// What came before the modem agreed was not reported.
bool look_again(void*, const pcx_result_resp&) {
    // The value sets this apart from a report by the modem, which carries 0.
    mobap_send_cmd(MOBAP_PCX_NAS_IND_EVT, {.value = true}, 0);
    return true;
}

void register_indications() {
    wants_reports ? MSG(kMsgHigh, "Registering for NAS Sys Info indications")
                  : MSG(kMsgHigh, "Deregistering from NAS Sys info indications");
    nas_indication_register_req request{};
    request.serving_system_present = request.serving_system = 1;
    request.signal_info_present = request.signal_info = 1;
    request.error_rate_present = request.error_rate = 1;
    request.system_info_present = 1;
    // The field is present either way; its value switches the reports on or off.
    request.system_info = wants_reports;
    nas.insist(kNasRegisterIndications, request, wants_reports ? look_again : nullptr);
}

}  // namespace

bool watch_network() {
    const pcx::LastingOwner owner = {.opened = mobap_nas_opened,
                                     .indication = mobap_cm_pcx_nas_ind};
    if (nas.open(kNasService, owner) == kPcxOk) return true;
    MSG_ERROR("no client of the network service");
    return false;
}

void unwatch_network() { nas.close(); }

void report_serving_system(bool on) {
    // Asks the modem only when the wish has changed.
    if (std::exchange(wants_reports, on) != on) register_indications();
}

mobap_error check_serving_system() {
    nas_system_info_resp info{};
    const int result = nas.ask(kNasGetSystemInfo, &info, kTimeoutMs);
    // The exchange may succeed while the modem refuses, so both results count.
    if (result != kPcxOk || info.result != 0) {
        MSG_ERROR("MOBAP nas get sys info req msg fail %d", result);
        return kMobapInternal;
    }
    const auto is_roaming = service_in(info);
    if (is_roaming && (!*is_roaming || policy.may_roam)) return kMobapNoError;
    is_roaming ? MSG(kMsgHigh, "MOBAP can not backhaul while it is in roaming")
               : MSG(kMsgHigh, "MOBAP has no backhaul service");
    return kMobapNoService;
}

void on_network_service() {
    if (!is_enabled()) return;
    // Set directly, since a newly opened service needs the registration even if the wish is
    // unchanged; report_serving_system would send nothing then.
    wants_reports = policy.autoconnect;
    register_indications();
    if (policy.autoconnect) connect_idle_families();
}

// The attempt asks the modem again, and minds roaming then.
void on_serving_system(bool only_who_waits) {
    if (policy.autoconnect) connect_idle_families(only_who_waits);
}

}  // namespace mobap
