// Network access: the client, and what its indications tell the listeners.
#include "dataservices/iot_app/pcx/nas.h"

IOTAPP_LOG_SOURCE("iotapp_pcx_nas");

using namespace iotapp;

namespace {

void roaming_reported(const nas_system& system) {
    if (!system.roaming_present) return IOTAPP_LOG(HIGH, "nas-ind: Roaming value is not set\n");
    const bool roaming = static_cast<std::int8_t>(system.roaming) > 0;
    if (!roaming && (system.roaming != 0 || !network.roaming)) return;
    if (roaming) IOTAPP_LOG(HIGH, "In Roaming\n");
    network.roaming = roaming;
    notify_boolean(kInfoRoaming, roaming);
}

// Of an indication, or of the answer with the same elements.
template <class Info>
void system_reported(const Info& in) {
    const bool has_service = note_service(in);
    const nas_system* system = system_of(in, network.serving_rat);
    if (in.lte_mode_present) notify_text(kInfoLteMode, "%hd", static_cast<short>(in.lte_mode));
    if (!in.lte_status_present && !in.gsm_status_present && !in.utran_status_present) {
        return IOTAPP_LOG(HIGH, "No Valid service \n");
    }
    if (!has_service) return notify_service(false);

    IOTAPP_LOG(HIGH, " Full Service : %d , Service domain :%d\n", kNasFullService, system->domain);
    roaming_reported(*system);
    if (system->plmn_present) {
        notify_text(kInfoMcc, "%.3s", system->mcc);
        notify_text(kInfoMnc, "%.*s", static_cast<int>(mnc_of(*system).size()), system->mnc);
    }
    if (system->cell_present) notify_text(kInfoCellId, "%u", system->cell);
}

void signal_reported(const nas_signal_info_ind& in) {
    if (network.serving_rat == kRatLte && in.lte_present) {
        notify_text(kInfoSignalStrength, "%hd", in.lte.rssi);
        notify_text(kInfoSignalQuality, "%hd", in.lte.rsrq);
    } else if (network.serving_rat == kRatGsm && in.gsm_rssi_present) {
        notify_text(kInfoSignalStrength, "%hd", in.gsm_rssi);
    } else if (network.serving_rat == kRatWcdma && in.utran_present) {
        notify_text(kInfoSignalStrength, "%hd", in.utran.rssi);
    }
}

void errors_reported(const nas_error_rate_ind& in) {
    if (network.serving_rat != kRatGsm || !in.gsm_bit_errors_present) return;
    notify_text(kInfoSignalQuality, "%d", in.gsm_bit_errors / kHundredths);
}

void on_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                   std::uint32_t length, void*) {
    const auto hand_to = [&]<class Indication>(void (*handler)(const Indication&)) {
        if (const auto in = decode<Indication>(client, message, buffer, length)) handler(*in);
    };
    if (message == kNasSystemInfo) hand_to(system_reported<nas_system_info_ind>);
    if (message == kNasSignalInfo) hand_to(signal_reported);
    if (message == kNasErrorRate) hand_to(errors_reported);
}

bool signal_set(void*, const pcx_result_resp& answer) {
    if (answer.result != 0) {
        IOTAPP_LOG(ERROR, " Config_Sig_Info2 failed :%d", static_cast<int>(answer.error));
    } else {
        IOTAPP_LOG(HIGH, "IOT_COMMON: Config_Sig_Info2 is success....!!!!\n");
    }
    return true;
}

// Indications tell only of changes, and who waits for service may have missed the news.
void catch_up() {
    nas.insist<nas_system_info_resp>(kNasGetSystemInfo, [](void*, const auto& answer) {
        if (answer.result != 0) return true;
        system_reported(answer);
        if (note_service(answer)) notify_service(true);
        return true;
    });
}

bool registered(void*, const pcx_result_resp& answer) {
    if (answer.result != 0) {
        IOTAPP_LOG(ERROR, " Indication register request failed :%d",
                   static_cast<int>(answer.error));
    } else {
        IOTAPP_LOG(HIGH, "IOT_COMMON: Indication register request is success....!!!!\n");
    }
    catch_up();
    return true;
}

void ask_for_reports(void*) {
    constexpr std::uint16_t kSignalSetting = 10;
    network.serving_rat = kRatLte;  // a signal can be read only for the right technology
    nas.insist(kNasRegisterIndications, nas_indication_register_req{1, 1, 1, 1, 1, 1, 1, 1},
               registered);
    nas.insist(kNasSetSignalReport, nas_signal_report_req{1, kSignalSetting}, signal_set);
    catch_up();
}

}  // namespace

constinit Service iotapp::nas("NAS", kIotappLogName, on_indication, ask_for_reports);

int iotapp_pcx_nas_init() {
    if (nas.acquire(kNasService) != 0) return -1;
    iotapp_pcx_get_service_status();  // answered after what `ask_for_reports` has asked
    return 0;
}

void iotapp_pcx_nas_release() { nas.release(); }
