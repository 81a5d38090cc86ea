// The calls that read and change one item of a profile.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/pdp/profiles.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_pdp", TC_PDP);

namespace {

int change(std::uint8_t cid, const pdp::Changes& changes) {
    return m2mb::done_if(_m2mb_pdp_setProfileSetting(cid, changes) == 0);
}

int give_text(const char* text, char* buffer, std::uint32_t length) {
    if (buffer == nullptr || std::strlen(text) >= length) return m2mb::kFailed;
    std::strcpy(buffer, text);
    return m2mb::kDone;
}

int give_index(int index, std::uint8_t* out) {
    *out = std::max(index, 0);
    return m2mb::done_if(index >= 0);
}

}  // namespace

int m2mb_pdp_APN_set(M2MB_PDP_T*, std::uint8_t cid, const char* apn) {
    return apn != nullptr ? change(cid, {.apn = apn}) : m2mb::kFailed;
}

int m2mb_pdp_APN_get(M2MB_PDP_T*, std::uint8_t cid, char* buffer, std::uint32_t length) {
    pdp::Settings settings;
    const int error = _m2mb_pdp_getProfileSetting(cid, &settings);
    if (error != 0 && error != pdp::kNoSuchContext) return m2mb::kFailed;
    return give_text(settings.apn, buffer, length);
}

int m2mb_pdp_type_set(M2MB_PDP_T*, std::uint8_t cid, std::uint8_t type) {
    if (type != kWdsPdpPpp) return change(cid, {.type = type});
    TRACE(ERROR, "_m2mb_pdp_set_type NOT supported value %d \r\n", type);
    return m2mb::kInvalid;
}

int m2mb_pdp_type_get(M2MB_PDP_T*, std::uint8_t cid, std::uint8_t* type) {
    if (type == nullptr) {
        TRACE(ERROR, "m2mb_pdp_type_get NULL pdp_type");
        return m2mb::kFailed;
    }
    pdp::Settings settings;
    if (_m2mb_pdp_getProfileSetting(cid, &settings) != 0) return m2mb::kFailed;
    *type = static_cast<std::uint8_t>(settings.pdp_type);
    return m2mb::kDone;
}

int m2mb_pdp_authtype_set(M2MB_PDP_T*, std::uint8_t cid, std::uint32_t type) {
    return change(cid, {.authentication = static_cast<std::uint8_t>(type)});
}

int m2mb_pdp_authtype_get(M2MB_PDP_T*, std::uint8_t cid, std::uint8_t* type) {
    pdp::Settings settings;
    if (type == nullptr || _m2mb_pdp_getProfileSetting(cid, &settings) != 0) return m2mb::kFailed;
    *type = settings.authentication_present ? settings.authentication : 0;
    return m2mb::kDone;
}

int m2mb_pdp_createProfile(M2MB_PDP_T*, std::uint8_t cid, std::uint8_t* profile) {
    if (profile == nullptr) return m2mb::kFailed;
    return give_index(_m2mb_pdp_createProfileSetting_cid(cid), profile);
}

int m2mb_pdp_cid2Profile(M2MB_PDP_T*, std::uint8_t cid, std::uint8_t* profile) {
    if (profile == nullptr) return m2mb::kFailed;
    return give_index(_m2mb_pdp_cid2profile(cid), profile);
}

int m2mb_pdp_apnclass2cid(M2MB_PDP_T*, std::uint8_t apn_class, std::uint8_t* cid) {
    constexpr std::uint8_t kClassOfContext[] = {0, 1, 2, 3, 4, 6, 7};
    const auto* found = std::ranges::find(kClassOfContext, apn_class);
    if (cid == nullptr || found == std::end(kClassOfContext)) {
        TRACE(ERROR, "_m2mb_pdp_class_to_cid failed apnclass %d \r\n", apn_class);
        return m2mb::kFailed;
    }
    *cid = found - kClassOfContext;
    return m2mb::kDone;
}

int m2mb_pdp_profile_name_set(M2MB_PDP_T*, std::uint8_t, const char*) {
    TRACE(ERROR, "m2mb_pdp_profile_name_set non avl");
    return m2mb::kFailed;
}

int m2mb_pdp_profile_name_get(M2MB_PDP_T*, std::uint8_t, char*, std::uint32_t) {
    TRACE(ERROR, "m2mb_pdp_profile_name_get non avl");
    return m2mb::kFailed;
}

int m2mb_pdp_datavol_get(M2MB_PDP_T*, std::uint8_t, void*, void*, void*) { return m2mb::kFailed; }

int m2mb_pdp_get_attach_APN(M2MB_PDP_T*, char* buffer, std::uint32_t length) {
    wds_attach_parameters_resp parameters;
    if (_m2mb_pdp_getAttachParams(&parameters) != 0) return m2mb::kFailed;
    return give_text(parameters.apn_present ? parameters.apn : "", buffer, length);
}
