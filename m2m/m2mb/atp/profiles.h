// Profile parameters of the AT parser: named settings with a default, a current value for each AT
// instance, and two user profiles for each instance, all kept in files.
//
// Echo ("Eset") and flow control ("nKset") are base parameters: their current values survive a
// restart. The others start with what the instance's active profile holds. A host's `ATZ` sets them
// to their defaults until the next start, and `AT&F1` for good; those that the instances share, at
// whatever port it is typed. So what has to outlast a host's programs belongs in a file.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_ATP_T;  // the parser's handle; it is not looked at here

inline constexpr std::uint32_t kAtpInstances = 5;

// Flags of a parameter
inline constexpr std::uint32_t M2MB_ATP_PARAM_PER_INSTANCE = 0x01;  // else all share one value
inline constexpr std::uint32_t M2MB_ATP_PARAM_BASE = 0x80;          // set by the parameter's name

// 1: done; 0: no such parameter, no memory or a file was not written; -1: an argument that can
// never be right. Names have 1 to 16 characters, without "/". Values of more than 128 bytes are in
// no file.

// Again for a known name: it keeps its values, unless the size is another one.
int m2mb_atp_profile_param_register(M2MB_ATP_T* handle, const char* name, std::uint32_t flags,
                                    const void* default_value, std::uint32_t size);
int m2mb_atp_profile_param_set(M2MB_ATP_T* handle, std::uint32_t instance, const char* name,
                               const void* value, std::uint32_t size);
int m2mb_atp_profile_param_get(M2MB_ATP_T* handle, std::uint32_t instance, const char* name,
                               void* out, std::uint32_t size);
// A null name: all parameters, here and below. Sets the default, in memory only.
int m2mb_atp_profile_param_restore(M2MB_ATP_T* handle, std::uint32_t instance, const char* name);
// Writes the current value into user profile 0 or 1.
int m2mb_atp_profile_param_store(M2MB_ATP_T* handle, std::uint32_t instance, const char* name,
                                 std::uint32_t profile);

// The user profile, 0 or 1, from which an instance starts; bit 7: only its base parameters.
int m2mb_atp_profile_set_active_profile(M2MB_ATP_T* handle, std::uint32_t instance,
                                        std::uint8_t value);
int m2mb_atp_profile_get_active_profile(M2MB_ATP_T* handle, std::uint32_t instance,
                                        std::uint8_t* out);

// For the family: whether a module may register that name. The files outlive the module.
bool m2mb_atp_profile_has_place(const char* name);

// ---- For the parser

// At its start, before anything is registered: loads the values. 0; -1: no memory or no room for
// the folders; -3: a folder cannot be listed.
int m2mb_init_profiles();

// For `pcx_fs_register_profile_cb`: the modem's parser ran a profile command.
int _extatp_profile_cb(int restore, int instance, int profile, int full);

// How such a command applies the base parameters to an instance; both answer 1 for success.
struct M2MB_ATP_SETTERS_T {
    int (*echo)(std::uint32_t instance, bool on);
    int (*flow_control)(std::uint32_t instance, bool on);
};
void m2mb_atp_profile_setters(const M2MB_ATP_SETTERS_T& setters);
