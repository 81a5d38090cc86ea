#include "m2m/m2mb/pdp/pdp.h"

#include "m2m/m2mb/pdp/family/records.h"
#include "m2m/sdk/library/listening.h"

using module::about;

struct M2MB_PDP_T : module::Listening<M2MB_PDP_CALLBACK> {};

namespace {

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request, std::uint16_t size = sizeof(Request)) {
    return module::ask(M2MB_FAMILY_PDP, subfunction, request, 0, size).early_byte;
}

// No text of a profile needs a longer buffer than a request can name.
int ask_item(std::uint32_t subfunction, M2MB_PDP_T* handle, std::uint8_t cid, const void* item,
             std::uint32_t length = 0) {
    const std::uint8_t room = length < UINT8_MAX ? length : UINT8_MAX;
    return ask(subfunction, M2MB_PDP_ITEM_T{about(handle), cid, 0, room, const_cast<void*>(item)});
}

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    auto* pdp = reinterpret_cast<M2MB_PDP_T*>(handle);
    const auto& own = reinterpret_cast<const M2MB_PDP_IND_T&>(event);
    if (pdp->callback != nullptr) pdp->callback(pdp, own.event, own.cid, pdp->user_data);
}

}  // namespace

int m2mb_pdp_init(M2MB_PDP_T** out, M2MB_PDP_CALLBACK callback, void* user_data) {
    return module::open_listening(out, callback, user_data, on_event, [](M2MB_REQUEST_T request) {
        return ask(M2MB_PDP_INIT, request);
    });
}
int m2mb_pdp_deinit(M2MB_PDP_T* handle) {
    return module::close_listening(handle, ask(M2MB_PDP_DEINIT, about(handle)));
}

int m2mb_pdp_activate(M2MB_PDP_T* handle, std::uint8_t cid, const char* apn, const char* user,
                      const char* password, std::uint8_t ip_type) {
    const M2MB_PDP_ACTIVATE_T request{about(handle), cid, apn, 0, user, 0, password, ip_type, 0};
    return ask(M2MB_PDP_ACTIVATE, request, M2MB_PDP_ACTIVATE_SIZE);
}
int m2mb_pdp_activateProfile(M2MB_PDP_T* handle, std::uint8_t cid, const char* apn,
                             const char* user, const char* password, std::uint8_t ip_type,
                             std::uint8_t profile) {
    const M2MB_PDP_ACTIVATE_T request{about(handle), cid,     apn,    0, user, 0,
                                      password,      ip_type, profile};
    return ask(M2MB_PDP_ACTIVATE_PROFILE, request, M2MB_PDP_ACTIVATE_PROFILE_SIZE);
}
int m2mb_pdp_deactivate(M2MB_PDP_T* handle, std::uint8_t cid) {
    return ask(M2MB_PDP_DEACTIVATE, M2MB_PDP_ITEM_T{about(handle), cid, 0, 0, nullptr},
               M2MB_PDP_DEACTIVATE_SIZE);
}

int m2mb_pdp_get_status(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t* is_active) {
    return ask_item(M2MB_PDP_GET_STATUS, handle, cid, is_active);
}
int m2mb_pdp_get_my_ip(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t version, void* address) {
    return ask(M2MB_PDP_GET_MY_IP, M2MB_PDP_ITEM_T{about(handle), cid, version, 0, address});
}
int m2mb_pdp_get_DNS(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t version, void* primary,
                     void* secondary) {
    return ask(M2MB_PDP_GET_DNS,
               M2MB_PDP_ITEMS_T{about(handle), cid, version, primary, nullptr, secondary});
}

int m2mb_pdp_APN_set(M2MB_PDP_T* handle, std::uint8_t cid, const char* apn) {
    return ask_item(M2MB_PDP_APN_SET, handle, cid, apn);
}
int m2mb_pdp_APN_get(M2MB_PDP_T* handle, std::uint8_t cid, char* buffer, std::uint32_t length) {
    return ask_item(M2MB_PDP_APN_GET, handle, cid, buffer, length);
}
int m2mb_pdp_type_set(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t type) {
    return ask_item(M2MB_PDP_TYPE_SET, handle, cid, &type);
}
int m2mb_pdp_type_get(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t* type) {
    return ask_item(M2MB_PDP_TYPE_GET, handle, cid, type);
}
int m2mb_pdp_authtype_set(M2MB_PDP_T* handle, std::uint8_t cid, std::uint32_t type) {
    return ask_item(M2MB_PDP_AUTHTYPE_SET, handle, cid, &type);
}
int m2mb_pdp_authtype_get(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t* type) {
    return ask_item(M2MB_PDP_AUTHTYPE_GET, handle, cid, type);
}
int m2mb_pdp_createProfile(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t* profile) {
    return ask_item(M2MB_PDP_CREATE_PROFILE, handle, cid, profile);
}
int m2mb_pdp_cid2Profile(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t* profile) {
    return ask_item(M2MB_PDP_CID2PROFILE, handle, cid, profile);
}
int m2mb_pdp_apnclass2cid(M2MB_PDP_T* handle, std::uint8_t apn_class, std::uint8_t* cid) {
    return ask_item(M2MB_PDP_APNCLASS2CID, handle, apn_class, cid);
}

int m2mb_pdp_profile_name_set(M2MB_PDP_T* handle, std::uint8_t cid, const char* name) {
    return ask_item(M2MB_PDP_PROFILE_NAME_SET, handle, cid, name);
}
int m2mb_pdp_profile_name_get(M2MB_PDP_T* handle, std::uint8_t cid, char* buffer,
                              std::uint32_t length) {
    return ask_item(M2MB_PDP_PROFILE_NAME_GET, handle, cid, buffer, length);
}
int m2mb_pdp_datavol_get(M2MB_PDP_T* handle, std::uint8_t cid, void* total, void* sent,
                         void* received) {
    return ask(M2MB_PDP_DATAVOL_GET,
               M2MB_PDP_ITEMS_T{about(handle), cid, 0, total, sent, received});
}
