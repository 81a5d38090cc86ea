// What the files of the network-access client share.
#pragma once

#include "dataservices/iot_app/pcx/shared.h"
#include "platform/modem/idl/nas.h"

namespace iotapp {

extern Service nas;

// Null when it is not there. `Info` is the answer or the indication; they have the same elements.
template <class Info>
const nas_system* system_of(const Info& info, iotapp_rat rat) {
    if (rat == kRatLte) return info.lte_present ? &info.lte : nullptr;
    if (rat == kRatGsm) return info.gsm_present ? &info.gsm : nullptr;
    return info.utran_present ? &info.utran : nullptr;
}

template <class Info>
bool has_packet_service(const Info& info, iotapp_rat rat) {
    const std::uint32_t status = rat == kRatLte   ? info.lte_status
                                 : rat == kRatGsm ? info.gsm_status
                                                  : info.utran_status;
    const nas_system* system = system_of(info, rat);
    return status == kNasFullService && system != nullptr && system->domain_present &&
           (system->domain == kNasPacketDomain || system->domain == kNasBothDomains);
}

// The first technology with packet service becomes the serving one. False when there is none.
template <class Info>
bool note_service(const Info& info) {
    constexpr std::uint32_t kNarrowBand = 3;
    if (info.lte_mode_present && info.lte_mode == kNarrowBand) {
        network.lte_mode = kBearerNbIot;
    } else if (info.lte_mode_present && network.lte_mode == kBearerNbIot) {
        network.lte_mode = network.bearer == kBearerLteTdd ? kBearerLteTdd : kBearerLteFdd;
    }
    for (const iotapp_rat rat : {kRatLte, kRatGsm, kRatWcdma}) {
        if (!has_packet_service(info, rat)) continue;
        network.serving_rat = rat;
        return true;
    }
    return false;
}

inline std::string_view mcc_of(const nas_system& system) { return {system.mcc, 3}; }
inline std::string_view mnc_of(const nas_system& system) {
    return {system.mnc, system.mnc[2] == '\xFF' ? 2u : 3u};
}

inline constexpr int kHundredths = 100;  // the unit of GSM's bit errors

}  // namespace iotapp
