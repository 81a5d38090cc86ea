// Network access: service, signal and cell.
#include <charconv>
#include <optional>

#include "dataservices/iot_app/pcx/nas.h"

IOTAPP_LOG_SOURCE("iotapp_pcx_nas");

using namespace iotapp;

namespace {

constexpr int kAbsent = -1;

std::optional<int> strength_of(const nas_signal_info_resp& in) {
    if (network.serving_rat == kRatLte && in.lte_present) return in.lte.rssi;
    if (network.serving_rat == kRatGsm && in.gsm_rssi_present) return in.gsm_rssi;
    if (network.serving_rat == kRatWcdma && in.utran_present) return in.utran.rssi;
    return std::nullopt;
}

std::optional<int> quality_of(const nas_signal_info_resp& in) {
    if (network.serving_rat == kRatLte && in.lte_present) return in.lte.rsrq;
    if (network.serving_rat == kRatWcdma && in.utran_present) return in.utran.ec_io;
    const int errors = network.serving_rat == kRatGsm ? nas_get_rxqual_gsm() : kAbsent;
    return errors != kAbsent ? std::optional(errors) : std::nullopt;
}

// All is absent in it when the modem has no such system; nothing when it has not answered.
std::optional<nas_system> serving_system(const char* caller = __builtin_FUNCTION()) {
    const auto answer = nas.ask<nas_system_info_resp>(kNasGetSystemInfo, NoRequest{}, caller);
    if (!answer) return std::nullopt;
    note_service(*answer);
    const nas_system* system = system_of(*answer, network.serving_rat);
    return system != nullptr ? *system : nas_system{};
}

int number_of(const nas_system& system, std::string_view (*digits_of)(const nas_system&)) {
    const std::string_view digits = digits_of(system);
    std::uint16_t number = 0;
    const bool whole = std::from_chars(digits.begin(), digits.end(), number).ptr == digits.end();
    return system.plmn_present && whole ? number : kAbsent;
}

int roaming_of(const nas_system& system) {
    if (!system.roaming_present || static_cast<std::int8_t>(system.roaming) < 0) {
        IOTAPP_LOG(ERROR, "return EFAILURE- invalid roaming status \n");
        return kAbsent;
    }
    if (system.roaming == 0) {
        IOTAPP_LOG(HIGH, " roam status off \n");
        return 0;
    }
    network.roaming = true;
    IOTAPP_LOG(HIGH, "roam status is set to true\n");
    return 1;
}

std::int64_t if_present(bool present, std::int64_t value) { return present ? value : kAbsent; }

}  // namespace

int nas_get_rxqual_gsm() {
    const auto answer = nas.ask<nas_error_rate_resp>(kNasGetErrorRate);
    return answer && answer->gsm_bit_errors_present ? answer->gsm_bit_errors / kHundredths
                                                    : kAbsent;
}

int nas_get_signal_strength(const char* name) {
    const auto answer = nas.ask<nas_signal_info_resp>(kNasGetSignalInfo);
    if (answer && is(name, "4G Signal Strength")) return strength_of(*answer).value_or(kAbsent);
    if (answer && is(name, "RSRQ")) return quality_of(*answer).value_or(kAbsent);
    return kAbsent;
}

char* get_mcc_mnc_info(const char* name) {
    const auto system = serving_system();
    if (!system || !system->plmn_present) return nullptr;
    if (is(name, "MCC")) return new_text(mcc_of(*system));
    return is(name, "MNC") ? new_text(mnc_of(*system)) : nullptr;
}

std::int64_t nas_get_ue_info(const char* name) {
    const auto system = serving_system();
    if (!system) return kAbsent;
    if (is(name, "Base Station ID")) return if_present(system->cell_present, system->cell);
    if (is(name, "MCC")) return number_of(*system, mcc_of);
    if (is(name, "MNC")) return number_of(*system, mnc_of);
    if (is(name, "RoamStatus")) return roaming_of(*system);
    const bool is_own_area = (is(name, "TAC") && network.serving_rat == kRatLte) ||
                             (is(name, "LAC") && network.serving_rat == kRatGsm);
    return if_present(is_own_area && system->area_present, system->area);
}

void m2m_get_connectivity_info(lwm2m_connectivity* record, std::uint32_t* missing) {
    *missing = 0;
    const auto put = [&](auto& field, bool present, auto value, std::uint32_t bits) {
        if (present) field = value;
        if (!present) *missing |= bits;
    };
    const auto signal = nas.ask<nas_signal_info_resp>(kNasGetSignalInfo);
    const auto strength = signal ? strength_of(*signal) : std::nullopt;
    const auto quality = signal ? quality_of(*signal) : std::nullopt;
    put(record->signal_strength, strength.has_value(), strength.value_or(0), kNoSignalStrength);
    put(record->link_quality, quality.has_value(), quality.value_or(0), kNoLinkQuality);

    const nas_system system = serving_system().value_or(nas_system{});
    const int mcc = number_of(system, mcc_of);
    const int mnc = number_of(system, mnc_of);
    put(record->cell_id, system.cell_present, system.cell, kNoCellId);
    put(record->mcc, mcc != kAbsent, mcc, kNoMcc);
    put(record->mnc, mnc != kAbsent, mnc, kNoMnc);
}

int pcx_nas_get_network_time(std::uint8_t* daylight_saving) {
    constexpr int kQuarterHourMinutes = 15;
    if (daylight_saving == nullptr) return 0;
    const auto answer = nas.ask<nas_network_time_resp>(kNasGetNetworkTime);
    if (!answer || !answer->time_present) return kAbsent;
    *daylight_saving = answer->time.daylight_saving;
    const int minutes = answer->time.zone * kQuarterHourMinutes;
    IOTAPP_LOG(HIGH, "\n Time zone :%d\n", minutes);
    return minutes;
}

char* iotapp_pcx_nas_get_mdn_info() {
    const auto answer = nas.ask<nas_mdn_resp>(kNasGetMdn);
    if (!answer) return nullptr;
    return new_text({reinterpret_cast<const char*>(answer->digits), answer->digits_count});
}

std::int64_t iotapp_pcx_get_cell_loc_info(const char* name) {
    const auto answer = nas.ask<nas_cell_location_resp>(kNasGetCellLocation);
    if (!answer) return kAbsent;
    const nas_cell_location_resp& in = *answer;
    if (is(name, "RCCS")) return if_present(in.rrc_state_present, in.rrc_state);
    if (network.serving_rat == kRatGsm) {
        return if_present(is(name, "TADV") && in.gsm_present, in.gsm.timing_advance);
    }
    if (network.serving_rat != kRatLte) return kAbsent;
    if (is(name, "EMMS")) return if_present(in.emm_state_present, in.emm_state);
    if (is(name, "TADV")) return if_present(in.timing_advance_present, in.timing_advance);
    if (is(name, "SERVING_PCI")) return if_present(in.lte_present, in.lte.serving_pci);
    return if_present(is(name, "SERVING_EARFCN") && in.lte_present, in.lte.earfcn);
}

int nas_get_neighbour_intra_cell_measurement_info(const char* name) {
    const auto answer = nas.ask<nas_cell_location_resp>(kNasGetCellLocation);
    if (!answer || !answer->lte_present) return kAbsent;
    const nas_lte_cell& lte = answer->lte;
    if (is(name, "EARFCN")) return lte.earfcn;
    if (lte.cells_count == 0) return kAbsent;
    if (is(name, "RSRP")) return lte.cells[0].rsrp;
    if (is(name, "RSRQ")) return lte.cells[0].rsrq;
    return is(name, "PCI") ? lte.cells[0].pci : kAbsent;
}

int iotapp_pcx_get_service_status() {
    const auto answer = nas.ask<nas_system_info_resp>(kNasGetSystemInfo);
    if (!answer) return nas.is_away() ? 0 : -1;
    IOTAPP_LOG(HIGH, "\nLTE STATUS = %d\n", answer->lte_status);
    IOTAPP_LOG(HIGH, "\nGSM STATUS = %d\n", answer->gsm_status);
    IOTAPP_LOG(HIGH, "\nWCDMA STATUS = %d\n", answer->utran_status);
    return note_service(*answer);
}

int pcx_nas_get_lte_op_mode() {
    const auto answer = nas.ask<nas_system_info_resp>(kNasGetSystemInfo);
    if (!answer) return -1;
    return has_packet_service(*answer, kRatLte) ? answer->lte_mode : 0;
}
