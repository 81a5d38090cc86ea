// Device management: identity, versions and the timers of power saving.
#include <span>

#include "dataservices/iot_app/pcx/shared.h"

IOTAPP_LOG_SOURCE("iotapp_pcx_dms");

using namespace iotapp;

namespace {

constexpr std::uint32_t kModemImage = 9;

// Of an indication, or of the answer with the same elements.
template <class Settings>
void tell_timers(const Settings& in) {
    if (in.active_timer_s_present) notify_text(kInfoActiveTimer, "%u", in.active_timer_s);
    if (in.periodic_timer_s_present) notify_text(kInfoPsmTimer, "%u", in.periodic_timer_s);
}

void on_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                   std::uint32_t length, void*) {
    if (message != kDmsPsmConfigChanged) return;
    const auto in = decode<dms_psm_config_ind>(client, message, buffer, length);
    if (in != nullptr) tell_timers(*in);
}

bool reports_wanted;
constexpr dms_indication_register_req kReports = [] {
    dms_indication_register_req request{};
    request.psm_config_present = request.psm_config = 1;
    return request;
}();

void ask_for_reports(void*);
constinit Service dms("DMS", kIotappLogName, on_indication, ask_for_reports);

// What has changed while nobody told.
void catch_up(void*) {
    dms.insist<dms_get_psm_config_resp>(kDmsGetPsmConfig, [](void*, const auto& answer) {
        if (answer.result == 0) tell_timers(answer);
        return true;
    });
}

void ask_for_reports(void*) {
    if (reports_wanted) dms.watch(kDmsRegisterIndications, kReports, catch_up);
}

}  // namespace

int iotapp_pcx_dms_init() { return dms.acquire(kDmsService); }

void iotapp_pcx_dms_release() { dms.release(); }

char* get_device_serial_number() {
    const auto answer = dms.ask<dms_serial_numbers_resp>(kDmsGetSerialNumbers);
    return answer && answer->imei_present ? new_text(answer->imei) : nullptr;
}

char* get_device_manufacturer() {
    const auto answer = dms.ask<dms_manufacturer_resp>(kDmsGetManufacturer);
    return answer ? new_text(answer->manufacturer) : nullptr;
}

char* get_device_model_number() {
    const auto answer = dms.ask<dms_model_resp>(kDmsGetModel);
    return answer ? new_text(answer->model) : nullptr;
}

char* get_device_hw_version() {
    const auto answer = dms.ask<dms_hardware_revision_resp>(kDmsGetHardwareRevision);
    return answer ? new_text(answer->hardware) : nullptr;
}

char* get_device_sw_version() {
    const auto answer = dms.ask<dms_software_versions_resp>(kDmsGetSoftwareVersions);
    return answer ? new_text(answer->second_present ? answer->second : answer->first) : nullptr;
}

char* get_device_modem_build_id() {
    const auto answer = dms.ask<dms_software_versions_resp>(kDmsGetSoftwareVersions);
    if (!answer) return nullptr;
    for (const dms_image_version& image : std::span(answer->images, answer->images_count)) {
        if (image.type == kModemImage) return new_text(image.version);
    }
    return nullptr;
}

char* get_device_fw_version() {
    const auto answer = dms.ask<dms_revision_resp>(kDmsGetRevision);
    return answer ? new_text(answer->firmware) : nullptr;
}

int get_device_power_state() {
    const auto answer = dms.ask<dms_power_state_resp>(kDmsGetPowerState);
    return answer ? answer->power.status << 8 | answer->power.battery_level : -1;
}

char* get_msisdn_frm_uim() {
    const auto answer = dms.ask<dms_subscriber_numbers_resp>(kDmsGetSubscriberNumbers);
    return answer ? new_text(answer->msisdn) : nullptr;
}

int set_psm_params(const dms_set_psm_config_req* request) {
    return request != nullptr ? dms.change(kDmsSetPsmConfig, *request).outcome() : -1;
}

dms_get_psm_config_resp* get_psm_params() {
    auto answer = dms.ask<dms_get_psm_config_resp>(kDmsGetPsmConfig);
    return answer ? answer.response.release() : nullptr;
}

int register_psm_cfg_change() {
    reports_wanted = true;
    const int outcome = dms.ask(kDmsRegisterIndications, kReports).outcome();
    if (outcome != 0) ask_for_reports(nullptr);
    return outcome;
}
