// Packet data contexts: bringing them up and down, their addresses, and the modem's profiles behind
// them. A context is named by its `cid`, 1 to 19.
//
// Who uses a context holds it, by activating it also when it is up already: that only joins. It
// ends when nobody holds it any more, and only its holders can end it.
//
// All calls answer 1 or 0 unless their line says otherwise. Only the first five look at the handle.
// contexts.cpp keeps who holds which context; settings.cpp reads and writes through profiles.h.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

enum M2MB_PDP_EVENT : std::uint32_t {
    M2MB_PDP_UP = 0,
    M2MB_PDP_DOWN = 1,  // or it did not come up, or this handle has left it to the others
};

enum M2MB_PDP_IP_TYPE : std::uint8_t {
    M2MB_PDP_IPV4 = 0,
    M2MB_PDP_IPV6 = 1,
    M2MB_PDP_IPV4V6 = 2,
};

struct M2MB_PDP_T;
// In the firmware it runs in the thread of the data-call manager, or in the caller's. It may call
// anything here.
using M2MB_PDP_CALLBACK = void (*)(M2MB_PDP_T* handle, std::uint32_t event, std::uint8_t cid,
                                   void* user_data);

int m2mb_pdp_init(M2MB_PDP_T** out, M2MB_PDP_CALLBACK callback, void* user_data);
// Its contexts stay up; those of a customer module, until that stops.
int m2mb_pdp_deinit(M2MB_PDP_T* handle);

// Writes the texts that are not null or empty into the context's profile, adds the type's IP
// families to those that it has, and starts the call with the type's alone. When the context has a
// call already, the handle only joins it, unless one wants IPv4 alone and the other IPv6: then both
// have one. An event follows, in two minutes at the latest. Of two IP families it tells only the
// first: the other one may come later.
// An APN has at most 150 characters, the other two 127. They hold for the call even when the modem
// refuses them for the profile. Without an APN the call has the context's own.
int m2mb_pdp_activate(M2MB_PDP_T* handle, std::uint8_t cid, const char* apn, const char* user,
                      const char* password, std::uint8_t ip_type);
// The settings go into `profile`, and the call names `cid` as its profile.
int m2mb_pdp_activateProfile(M2MB_PDP_T* handle, std::uint8_t cid, const char* apn,
                             const char* user, const char* password, std::uint8_t ip_type,
                             std::uint8_t profile);
// Leaves the context, and ends its call when nobody else holds it. The handle hears "down".
int m2mb_pdp_deactivate(M2MB_PDP_T* handle, std::uint8_t cid);

int m2mb_pdp_get_status(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t* is_active);
// `version` is M2MB_PDP_IPV4 or M2MB_PDP_IPV6: addresses have 4 or 16 bytes, in network order.
int m2mb_pdp_get_my_ip(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t version, void* address);
// A server that the network has not named is all zeros; 0 when it has named none.
int m2mb_pdp_get_DNS(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t version, void* primary,
                     void* secondary);

// ---- Profiles. Their PDP types are the modem's: 0 IPv4, 1 PPP, 2 IPv6, 3 IPv4v6.

int m2mb_pdp_APN_set(M2MB_PDP_T* handle, std::uint8_t cid, const char* apn);
// An empty text when there is no profile, or it has no APN; 0 when the modem has not told.
int m2mb_pdp_APN_get(M2MB_PDP_T* handle, std::uint8_t cid, char* buffer, std::uint32_t length);
int m2mb_pdp_type_set(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t type);  // -1 for PPP
int m2mb_pdp_type_get(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t* type);
int m2mb_pdp_authtype_set(M2MB_PDP_T* handle, std::uint8_t cid, std::uint32_t type);
int m2mb_pdp_authtype_get(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t* type);
int m2mb_pdp_createProfile(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t* profile);
int m2mb_pdp_cid2Profile(M2MB_PDP_T* handle, std::uint8_t cid, std::uint8_t* profile);
int m2mb_pdp_apnclass2cid(M2MB_PDP_T* handle, std::uint8_t apn_class, std::uint8_t* cid);

// ---- Not available: they answer 0.

int m2mb_pdp_profile_name_set(M2MB_PDP_T* handle, std::uint8_t cid, const char* name);
int m2mb_pdp_profile_name_get(M2MB_PDP_T* handle, std::uint8_t cid, char* buffer,
                              std::uint32_t length);
int m2mb_pdp_datavol_get(M2MB_PDP_T* handle, std::uint8_t cid, void* total, void* sent,
                         void* received);

// ---- For the firmware only

// The socket layer's: the context has a new address, and nobody has heard yet that it is up.
extern void (*m2mb_pdp_address_hook)(std::uint8_t cid);

void m2mb_pdp_release(M2MB_PDP_T* handle);  // deactivates what it holds, then ends it

// From its deinit on, the heir holds what the handle has held; until then a deactivation counts for
// both.
void m2mb_pdp_set_heir(M2MB_PDP_T* handle, M2MB_PDP_T* heir);

// Activates the context with what its profile says, and leaves that as it is. Also 0 when the modem
// has not told the profile's type: a later try may succeed.
int m2mb_pdp_activate_as_is(M2MB_PDP_T* handle, std::uint8_t cid);

// Whether the context has an IPv6 address and none for IPv4, which may come a moment later.
bool m2mb_pdp_has_ipv6_alone(std::uint8_t cid);

// 0, or a negative result of the data service.
int m2mb_pdp_get_iface_name(std::uint8_t cid, char* buffer, int length);

// The bytes of all calls to the context's APN since the start, whoever had them and also while it
// is down.
int m2mb_pdp_get_traffic(std::uint8_t cid, std::uint64_t* sent, std::uint64_t* received);
int m2mb_pdp_get_attach_APN(M2MB_PDP_T* handle, char* buffer, std::uint32_t length);
