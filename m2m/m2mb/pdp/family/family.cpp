#include "m2m/m2mb/pdp/family/family.h"

#include "m2m/m2mb/pdp/family/records.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/rm/family.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_PDP, M2MB_PDP_T*, m2mb_pdp_release>;
using Activate = M2MB_PDP_ACTIVATE_T;
using Item = M2MB_PDP_ITEM_T;
using Items = M2MB_PDP_ITEMS_T;

// ---- Events

void m2mb_pdp_callback_priv(std::uint32_t internal, std::uint32_t event, std::uint32_t cid,
                            std::uint32_t, M2MB_RM_CLIENT_T* client) {
    const std::uint32_t handle =
        m2mb_rm_handle_get(client, M2MB_FAMILY_PDP, M2MB_RM_TO_USER, internal);
    M2MB_PDP_IND_T payload{{0, 0, handle}, std::uint8_t(event), std::uint8_t(cid), client};
    m2mb_rm_ind(M2MB_FAMILY_PDP, event, &payload, sizeof payload, nullptr, 0, client);
}

void defer(M2MB_PDP_T* pdp, std::uint32_t event, std::uint8_t cid, void* client) {
    const M2MB_RM_SUPP_MESSAGE_T message{
        rm::to_word(pdp),      event, cid, 0, static_cast<M2MB_RM_CLIENT_T*>(client),
        m2mb_pdp_callback_priv};
    m2mb_defer_to_client(&message);
}

// ---- Contexts

template <typename Request>
M2MB_PDP_T* find(const rm::Call& call, const Request& request) {
    return Handles::find(call, request.about.handle);
}

// Of all handles of the module: a deinit leaves their contexts up, which end when the module stops.
// Null when there is no memory.
M2MB_PDP_T* heir_in(const rm::Call& call) {
    // Those of the library are below, and it names one that has gone by UINT32_MAX.
    constexpr std::uint32_t kNoHandleOfModules = 1u << 31;
    M2MB_PDP_T* heir = Handles::find(call, kNoHandleOfModules);
    if (heir != nullptr || m2mb_pdp_init(&heir, nullptr, nullptr) != m2mb::kDone) return heir;
    return Handles::adopt(call, kNoHandleOfModules, heir) ? heir : nullptr;
}

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    M2MB_PDP_T* heir = heir_in(call);
    M2MB_PDP_T* pdp = nullptr;
    if (m2mb_pdp_init(&pdp, defer, call.client) != m2mb::kDone) return m2mb::kFailed;
    m2mb_pdp_set_heir(pdp, heir);
    return m2mb::done_if(Handles::adopt(call, request.handle, pdp));
}

int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_pdp_deinit, m2mb::kDone);
}

int activate(rm::Call& call, const Activate& request) {
    return m2mb_pdp_activate(find(call, request), request.cid, request.apn, request.user,
                             request.password, request.ip_type);
}

int activate_profile(rm::Call& call, const Activate& request) {
    return m2mb_pdp_activateProfile(find(call, request), request.cid, request.apn, request.user,
                                    request.password, request.ip_type, request.profile);
}

int deactivate(rm::Call& call, const Item& request) {
    return m2mb_pdp_deactivate(find(call, request), request.cid);
}

// Null is left to the operation.
bool takes_address(const rm::Call& call, const void* out, std::uint8_t version) {
    return out == nullptr || call.may_write(out, version == M2MB_PDP_IPV6 ? 16 : 4);
}

int get_my_ip(rm::Call& call, const Item& request) {
    if (!takes_address(call, request.item, request.version)) return call.refuse();
    return m2mb_pdp_get_my_ip(find(call, request), request.cid, request.version, request.item);
}

int get_dns(rm::Call& call, const Items& request) {
    if (!takes_address(call, request.first, request.version) ||
        !takes_address(call, request.third, request.version)) {
        return call.refuse();
    }
    return m2mb_pdp_get_DNS(find(call, request), request.cid, request.version, request.first,
                            request.third);
}

int get_data_volume(rm::Call& call, const Items& request) {
    return m2mb_pdp_datavol_get(find(call, request), request.cid, nullptr, nullptr, nullptr);
}

// ---- Items of a context or its profile: one function and one row for each shape

template <auto kGet>
int get_byte(rm::Call& call, const Item& request) {
    return kGet(find(call, request), request.cid, static_cast<std::uint8_t*>(request.item));
}
template <auto kGet>
consteval rm::Operation byte_read(std::uint16_t subfunction) {
    return rm::operation<get_byte<kGet>>(subfunction, rm::writes(&Item::item, 1));
}

// Of a longer value only the low byte counts.
template <auto kSet>
int set_byte(rm::Call& call, const Item& request) {
    if (request.item == nullptr) return m2mb::kFailed;
    return kSet(find(call, request), request.cid, *static_cast<const std::uint8_t*>(request.item));
}
template <auto kSet>
consteval rm::Operation byte_written(std::uint16_t subfunction) {
    return rm::operation<set_byte<kSet>>(subfunction, rm::reads(&Item::item, 1));
}

template <auto kGet>
int get_text(rm::Call& call, const Item& request) {
    return kGet(find(call, request), request.cid, static_cast<char*>(request.item), request.length);
}
template <auto kGet>
consteval rm::Operation text_read(std::uint16_t subfunction) {
    return rm::operation<get_text<kGet>>(subfunction, rm::writes(&Item::item, &Item::length));
}

template <auto kSet>
int set_text(rm::Call& call, const Item& request) {
    return kSet(find(call, request), request.cid, static_cast<const char*>(request.item));
}
template <auto kSet>
consteval rm::Operation text_written(std::uint16_t subfunction) {
    return rm::operation<set_text<kSet>>(subfunction, rm::text(&Item::item));
}

template <auto kActivate>
consteval rm::Operation activation(std::uint16_t subfunction) {
    return rm::operation<kActivate>(subfunction, rm::text(&Activate::apn),
                                    rm::text(&Activate::user), rm::text(&Activate::password));
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_PDP_INIT),
    rm::operation<deinit>(M2MB_PDP_DEINIT),
    activation<activate>(M2MB_PDP_ACTIVATE).sized(M2MB_PDP_ACTIVATE_SIZE),
    rm::operation<deactivate>(M2MB_PDP_DEACTIVATE).sized(M2MB_PDP_DEACTIVATE_SIZE),
    byte_read<m2mb_pdp_get_status>(M2MB_PDP_GET_STATUS),
    rm::operation<get_my_ip>(M2MB_PDP_GET_MY_IP),
    rm::operation<get_dns>(M2MB_PDP_GET_DNS),
    text_written<m2mb_pdp_APN_set>(M2MB_PDP_APN_SET),
    text_read<m2mb_pdp_APN_get>(M2MB_PDP_APN_GET),
    byte_read<m2mb_pdp_apnclass2cid>(M2MB_PDP_APNCLASS2CID),
    byte_read<m2mb_pdp_createProfile>(M2MB_PDP_CREATE_PROFILE),
    activation<activate_profile>(M2MB_PDP_ACTIVATE_PROFILE).sized(M2MB_PDP_ACTIVATE_PROFILE_SIZE),
    byte_read<m2mb_pdp_cid2Profile>(M2MB_PDP_CID2PROFILE),
    byte_written<m2mb_pdp_type_set>(M2MB_PDP_TYPE_SET),
    byte_read<m2mb_pdp_type_get>(M2MB_PDP_TYPE_GET),
    byte_written<m2mb_pdp_authtype_set>(M2MB_PDP_AUTHTYPE_SET),
    byte_read<m2mb_pdp_authtype_get>(M2MB_PDP_AUTHTYPE_GET),
    text_written<m2mb_pdp_profile_name_set>(M2MB_PDP_PROFILE_NAME_SET),
    text_read<m2mb_pdp_profile_name_get>(M2MB_PDP_PROFILE_NAME_GET),
    rm::operation<get_data_volume>(M2MB_PDP_DATAVOL_GET),
};
constexpr rm::Family m2mb_pdp_dispatcher_req_priv = {
    .id = M2MB_FAMILY_PDP,
    .operations = kOperations,
    .result = rm::Result::kByteAt2,
    .response_size = 8,
};

}  // namespace

void m2mb_pdp_register() { rm::serve<m2mb_pdp_dispatcher_req_priv>(); }
