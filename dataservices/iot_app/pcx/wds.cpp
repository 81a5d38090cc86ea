// The modem's profiles for packet data.
#include "platform/modem/idl/wds.h"

#include "dataservices/iot_app/pcx/shared.h"
#include "dataservices/netmgr/util/ds_util.h"

IOTAPP_LOG_SOURCE("iotapp_pcx_wds");

using namespace iotapp;

namespace {

constexpr std::uint8_t k3gppProfile = 0;

void on_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                   std::uint32_t length, void*) {
    if (message != kWdsEventReport) return;
    const auto in = decode<wds_event_report_ind>(client, message, buffer, length);
    if (in == nullptr) return;
    if (in->first_data_service_present) notify_text(kInfoFirstDataService, "%u", 0u);
    if (in->second_data_service_present) notify_text(kInfoSecondDataService, "%u", 0u);
}

void bind_to_port(void*);
constinit Service wds("WDS", kIotappLogName, on_indication, bind_to_port);

void bind_to_port(void*) {
    ds_device_address address;
    if (ds_get_device_address("rmnet_data0", &address) != 0) return;
    wds_bind_mux_req request{};
    request.endpoint_present = request.mux_id_present = 1;
    request.endpoint = {address.endpoint_type, address.endpoint_interface};
    request.mux_id = address.mux_id;
    wds.insist(kWdsBindMux, request);
}

// The index of the first profile that `matches`, or -1.
template <class Matches>
int find_profile(Matches matches, const char* caller = __builtin_FUNCTION()) {
    const auto list = wds.ask<wds_list_profiles_resp>(
        kWdsListProfiles, wds_list_profiles_req{1, k3gppProfile}, caller);
    if (!list) return -1;
    for (const wds_listed_profile& listed : std::span(list->profiles, list->profiles_count)) {
        const auto profile = wds.ask<wds_read_profile_resp>(
            kWdsReadProfile, wds_read_profile_req{{listed.type, listed.index}}, caller);
        if (profile.status != kPcxOk) break;
        if (profile && matches(*profile)) return listed.index;
    }
    return -1;
}

// What creating and updating have in common.
template <class Request>
bool put_profile(Request& to, const wds_profile_request& from) {
    to.authentication_present = from.authentication_present;
    to.authentication = from.authentication;
    to.apn_disabled_present = 1;
    to.apn_disabled = !from.enabled;
    return put_text(to.apn_present, to.apn, from.apn) &&
           (!from.user_name_present || put_text(to.user_present, to.user, from.user_name)) &&
           (!from.secret_present || put_text(to.password_present, to.password, from.secret));
}

template <class Request>
int change_profile(std::uint32_t message, const Request& request,
                   const char* caller = __builtin_FUNCTION()) {
    const int error = wds.change<wds_profile_resp>(message, request, caller).error();
    IOTAPP_LOG(HIGH, "%s() : response result %d\n", caller, error);
    return error;
}

}  // namespace

int iotapp_pcx_wds_init() { return wds.acquire(kWdsService); }

void iotapp_pcx_wds_release() { wds.release(); }

pcx_client_handle iotapp_pcx_wds_client() { return wds.handle(); }

int iotapp_pcx_wds_get_profile_id(const char* apn) {
    return find_profile(
        [=](const auto& profile) { return profile.apn_present && is(apn, profile.apn); });
}

int wds_get_profile_by_apn(std::uint8_t apn_class) {
    return find_profile([=](const auto& profile) {
        return profile.apn_class_present && profile.apn_class == apn_class;
    });
}

int wds_set_profile_apn(std::uint8_t index, const char* apn) {
    wds_modify_profile_req request{};
    request.profile = {k3gppProfile, index};
    if (!put_text(request.apn_present, request.apn, apn)) return -1;
    return change_profile(kWdsModifyProfile, request);
}

int wds_set_profile_params(const wds_profile_request* profile) {
    wds_create_by_apn_req request{};
    if (profile == nullptr || !put_profile(request, *profile)) return -1;
    request.pdp_type = profile->pdp_type;
    return change_profile(kWdsCreateByApn, request);
}

int wds_profile_request_238(const wds_profile_request* profile) {
    wds_modify_by_apn_req request{};
    if (profile == nullptr || !put_profile(request, *profile)) return -1;
    request.pdp_type = profile->matching_pdp_type;
    // A profile that has the wanted family keeps its type, which may allow more.
    request.single_family_present = request.single_family = profile->single_family;
    return change_profile(kWdsModifyByApn, request);
}

int wds_profile_request_239(std::uint32_t pdp_type, const char* apn) {
    wds_profile_by_apn_req request{};
    request.pdp_type = pdp_type;
    if (!put_text(request.apn_present, request.apn, apn)) return -1;
    return change_profile(kWdsDeleteByApn, request);
}
