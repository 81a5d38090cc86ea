// The files of the profile parameters: the low byte of the flags, the default, the instance's
// value.
#pragma once

#include <cstdint>

#include "m2m/m2mb/atp/parameters.h"

inline constexpr char kProfileFolder[] = "nv/item_files/brant/profile";
inline constexpr char kCurrentFolder[] = "nv/item_files/brant/profile/current";

inline constexpr std::uint32_t kUserProfiles = 2;
inline constexpr std::uint32_t kNoProfile = 2;  // the file's name has no digit for it

bool profile_folders_make();  // those that are missing

// Leaves an existing file alone unless it is empty, or `force`.
bool parameter_write(const AtpParameter& parameter, const char* folder, std::uint32_t instance,
                     std::uint32_t profile, bool force);
bool parameter_write_current(const AtpParameter& parameter, std::uint32_t instance);
// The value of a user profile becomes the current one. What cannot be read leaves it as it is;
// false only without memory.
bool _m2mb_atp_profile_param_upgrade(AtpParameter& parameter, std::uint32_t instance,
                                     std::uint32_t profile);

struct StoredParameter {
    static constexpr std::uint32_t kMostBytes = 128;

    std::uint32_t size;  // of a value
    std::uint8_t bytes[1 + 2 * kMostBytes];

    std::uint8_t flags() const { return bytes[0]; }
    const std::uint8_t* default_value() const { return bytes + 1; }
    const std::uint8_t* value() const { return bytes + 1 + size; }
};
bool parameter_load(const char* path, std::uint32_t file_size, StoredParameter* out);

struct ActiveProfile {
    std::uint8_t profile = 0;
    bool base_only = true;
};
ActiveProfile _m2mb_atp_profile_get_active_profile(std::uint32_t instance);  // makes a missing file
bool active_profile_write(std::uint32_t instance, std::uint8_t byte);
