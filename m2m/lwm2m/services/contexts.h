// Packet data contexts: which one an APN class means, their profiles, and bringing one up and down.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "m2m/lwm2m/base/agent.h"

namespace lwm2m {

inline constexpr std::size_t kApnSize = 64;  // with the terminator

// The status in a task's record of a context.
enum PdpStatus : std::uint8_t {
    kPdpNone = 0,
    kPdpByAgent = 1,
};

enum PdpAction : int {
    kPdpReleased = 0,
    kPdpActivated = 1,
};

}  // namespace lwm2m

int brant_lwm2m_utils_pdp_init();
int brant_lwm2m_utils_pdp_deinit();  // its contexts stay up

// ---- Up and down

// Makes the class's context the task's, and asks for it; it is up when the task's `CidNotify` flag
// is raised. Asks at most once in 90 s, and never for a context that somebody else manages. One
// that is up already is joined.
int brant_lwm2m_utils_pdp_activate(int apn_class);
int brant_lwm2m_utils_pdp_reset(int apn_class);  // leaves it; its other users keep it

bool brant_lwm2m_utils_cid_active(int cid);
bool brant_lwm2m_utils_task_cid_active();
bool brant_lwm2m_utils_class_active(int apn_class);
std::uint32_t brant_lwm2m_utils_get_my_ip_by_class(int apn_class);  // IPv4, network order; or 0

// When a context, 1 to 6, last came up or went down, in milliseconds of the time of day; else 0.
int brant_lwm2m_utils_set_pdp_action_time(int cid, int action, std::uint64_t time_ms);
int brant_lwm2m_utils_get_pdp_action_time(int cid, int action, std::uint64_t* time_ms);

// Bytes. The second sums over the contexts from 1 on that have a profile.
int brant_lwm2m_utils_get_pdp_datavol(lwm2m::Task task, int cid, std::uint64_t* sent,
                                      std::uint64_t* received);
int brant_lwm2m_utils_pdp_datavol_all_cids(lwm2m::Task task, int highest_cid, std::uint64_t* sent,
                                           std::uint64_t* received);

// ---- Classes

int brant_lwm2m_utils_apnclass2cid(int apn_class, std::uint8_t* cid);
// The context of the setting APN_CLASS. Without one 2, or 0 with `or_none`.
int brant_lwm2m_utils_class_cid_or_default(bool or_none);
// How many of the classes 1 to 19, but for one, have an APN that begins with these bytes; -1 when
// the modem has not told.
int brant_lwm2m_utils_count_apn_users(const char* apn, std::size_t length, int skipped_class);
// For the agent VZW: class 3 gets the APN with which the module has attached.
int brant_lwm2m_utils_update_apn_profile();

// ---- Profiles. Types are the service's (`m2m/m2mb/pdp`).

// Nothing when the modem has not told.
std::optional<bool> brant_lwm2m_utils_has_profile(int cid);
int brant_lwm2m_utils_get_apnname_by_cid(int cid, char* out, std::size_t size);
int brant_lwm2m_utils_set_apnname_by_cid(int cid, const char* apn);
int brant_lwm2m_utils_get_apnname_by_class(int apn_class, char* out, std::size_t size);
int brant_lwm2m_utils_set_apnname_by_class(int apn_class, const char* apn);
int brant_lwm2m_utils_get_profile_name_by_cid(int cid, char* out, std::size_t size);
int brant_lwm2m_utils_set_profile_name_by_cid(int cid, const char* name);
int brant_lwm2m_utils_get_pdp_authtype_by_cid(int cid, std::uint8_t* type);
int brant_lwm2m_utils_set_pdp_authtype_by_cid(int cid, std::uint8_t type);
int brant_lwm2m_utils_get_pdp_type_by_cid(int cid, std::uint8_t* type);
int brant_lwm2m_utils_set_pdp_type_by_cid(int cid, std::uint8_t type);

namespace lwm2m {

// Between those and the values of the APN Connection Profile object. -1: it has no counterpart.
int pdp_type_to_object(int type);
int pdp_type_to_service(int type);
int authentication_to_object(int type);
int authentication_to_service(int type);

}  // namespace lwm2m
