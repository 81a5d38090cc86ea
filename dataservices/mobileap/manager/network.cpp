#include <utility>

#include "core/mproc/pcx/client.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/mobileap/manager/inner.h"
#include "platform/modem/idl/nas.h"

namespace mobap {
namespace {

constexpr std::uint32_t kTimeoutMs = 15'000;

pcx_os_params notifier_params;
pcx_client_handle notifier = nullptr;
pcx::Client& nas = *new pcx::Client;

// Nothing without service; else whether it is roaming. The first technology with service decides.
template <typename Info>
std::optional<bool> service_in(const Info& info) {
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
        if (is_valid && status == kNasFullService && system.domain_present &&
            (system.domain == kNasPacketDomain || system.domain == kNasBothDomains)) {
            return system.roaming_present && system.roaming != 0;
        }
    }
    return {};
}

// ---- In the threads of the message framework

void mobap_nas_notify_cb(pcx_client_handle, void*, std::uint32_t event) {
    mobap_send_cmd(MOBAP_PCX_NAS_IN_SERVICE_EVT, {.value = event}, 0);
}

void mobap_cm_pcx_nas_ind(pcx_client_handle client, std::uint32_t message, void* buffer,
                          std::uint32_t length, void*) {
    if (message != kNasSystemInfo) return;
    nas_system_info_ind info{};
    if (pcx::decode(client, message, buffer, length, &info) != kPcxOk) {
        return MSG_ERROR("mobap_cm_process_pcx_nas_ind: could not decode message %d",
                         static_cast<int>(message));
    }
    if (service_in(info).has_value()) mobap_send_cmd(MOBAP_PCX_NAS_IND_EVT, {}, 0);
}

// ---- In the manager's task

void register_indications(nas_indication_register_req request, bool with_serving_system) {
    with_serving_system ? MSG(kMsgHigh, "Registering for NAS Sys Info indications")
                        : MSG(kMsgHigh, "Deregistering from NAS Sys info indications");
    request.system_info_present = 1;
    request.system_info = with_serving_system;
    pcx_result_resp response{};
    if (!nas.is_open() ||
        nas.ask(kNasRegisterIndications, request, &response, kTimeoutMs) != kPcxOk ||
        response.result != 0) {
        MSG_ERROR("the network service did not take the registration");
    }
}

void connect_service() {
    if (nas.open(kNasService, kTimeoutMs, mobap_cm_pcx_nas_ind) != kPcxOk) {
        return MSG_ERROR("no client of the network service");
    }
    nas_indication_register_req all{};
    all.serving_system_present = all.serving_system = 1;
    all.signal_info_present = all.signal_info = 1;
    all.error_rate_present = all.error_rate = 1;
    register_indications(all, policy.autoconnect);
    if (policy.autoconnect) connect_idle_families();
}

}  // namespace

bool watch_network() {
    notifier_params = {};
    if (pcx_client_notifier_init(kNasService, &notifier_params, &notifier) == kPcxOk &&
        pcx_client_register_notify_cb(notifier, mobap_nas_notify_cb, nullptr) == kPcxOk) {
        return true;
    }
    MSG_ERROR("no notifier of the network service");
    unwatch_network();
    return false;
}

void unwatch_network() {
    nas.close();
    if (notifier != nullptr) pcx_client_release(std::exchange(notifier, nullptr));
}

void report_serving_system(bool on) { register_indications({}, on); }

mobap_error check_serving_system() {
    nas_system_info_resp info{};
    const int result = nas.is_open() ? nas.ask(kNasGetSystemInfo, &info, kTimeoutMs) : -1;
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

void on_network_service(std::uint32_t event) {
    if (!is_enabled()) return;
    if (event == kPcxServiceUp) return connect_service();
    unwatch_network();
    dxi_DSS_Release(0);
    watch_network();
}

// The attempt asks the modem again, and minds roaming then.
void on_serving_system() {
    if (policy.autoconnect) connect_idle_families();
}

}  // namespace mobap
