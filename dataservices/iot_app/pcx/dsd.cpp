// The data system that the modem prefers: the bearer, and the news that there is service.
#include "platform/modem/idl/dsd.h"

#include <span>
#include <utility>

#include "dataservices/iot_app/pcx/shared.h"

IOTAPP_LOG_SOURCE("iotapp_pcx_dsd");

using namespace iotapp;

namespace {

enum : std::uint32_t { kWcdma = 1, kGsm = 2, kLte = 3 };
constexpr std::uint64_t kTimeDivision = 0x2000;

// False for a technology that has no number as a bearer.
bool note_bearer(const dsd_system& preferred) {
    switch (preferred.rat) {
        case kLte:
            network.serving_rat = kRatLte;
            network.bearer = preferred.so_mask == kTimeDivision ? kBearerLteTdd : kBearerLteFdd;
            // Only the network-access service can tell NB-IoT.
            if (network.lte_mode != kBearerNbIot) network.lte_mode = network.bearer;
            return true;
        case kGsm:
            network.serving_rat = kRatGsm;
            network.bearer = kBearerGsm;
            return true;
        case kWcdma:
            network.serving_rat = kRatWcdma;
            network.bearer = kBearerWcdma;
            return true;
        default:
            IOTAPP_LOG(HIGH, "Not handling %d networkBearer value\n", preferred.rat);
            return false;
    }
}

// What the listeners know; a question in between must not swallow the news of a change.
iotapp_bearer told = kBearerLteFdd;

void tell_bearer(const dsd_system& preferred) {
    if (!note_bearer(preferred) || std::exchange(told, network.bearer) == network.bearer) return;
    IOTAPP_LOG(HIGH, "Updated networkBearer to: %d\n", told);
    notify_text(kInfoNetworkBearer, "%d", told);
}

void report(std::span<const dsd_system> systems) {
    if (systems.empty()) return;  // so after every loss of service
    tell_bearer(systems[0]);
    notify_service(true);
}

void on_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                   std::uint32_t length, void*) {
    if (message != kDsdSystemStatus) return;
    const auto in = decode<dsd_system_status_ind>(client, message, buffer, length);
    if (in != nullptr) report({in->systems, in->systems_count});
}

void ask_for_reports(void*);
constinit Service dsd("DSD", kIotappLogName, on_indication, ask_for_reports);

// What has changed while nobody told.
void catch_up(void*) {
    dsd.insist<dsd_system_status_resp>(kDsdGetSystemStatus, [](void*, const auto& answer) {
        if (answer.result == 0) report({answer.systems, answer.systems_count});
        return true;
    });
}

void ask_for_reports(void*) { dsd.watch(kDsdRegister, dsd_register_req{1, 1}, catch_up); }

}  // namespace

int iotapp_pcx_dsd_init() {
    if (dsd.acquire(kDsdService) != 0) return -1;
    dsd_get_bearer_info();  // answered after what `ask_for_reports` has asked
    return 0;
}

void iotapp_pcx_dsd_release() { dsd.release(); }

int dsd_get_network_bearer(lwm2m_connectivity* record) {
    const int bearer = record != nullptr ? dsd_get_bearer_info() : -1;
    if (bearer < 0) return -1;
    record->network_bearer = bearer;
    return 0;
}

int dsd_get_bearer_info() {
    const auto answer = dsd.ask<dsd_system_status_resp>(kDsdGetSystemStatus);
    if (!answer || answer->systems_count == 0 || !note_bearer(answer->systems[0])) return -1;
    const char* name = network.bearer == kBearerLteFdd   ? "LTE     lte mode = FDD"
                       : network.bearer == kBearerLteTdd ? "LTE     lte mode = TDD"
                       : network.bearer == kBearerGsm    ? "GSM"
                                                         : "WCDMA";
    IOTAPP_LOG(HIGH, "\n network bearer= %s(%d) \n", name, network.bearer);
    return network.bearer;
}
