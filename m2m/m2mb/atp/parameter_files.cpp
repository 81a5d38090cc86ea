#include "m2m/m2mb/atp/parameter_files.h"

#include <cstdio>
#include <cstring>

#include "core/storage/efs/efs.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace {

constexpr char kActiveFolder[] = "nv/item_files/brant/active";
constexpr int kFolderMode = 0660;
constexpr int kFileMode = 0666;
constexpr std::uint32_t kLongestFolder = 108;
constexpr std::uint8_t kFactoryProfile = 0x80;

struct Path {
    char text[kLongestFolder + kLongestParameterName + 8];
};

Path parameter_path(const char* folder, const char* name, std::uint32_t instance,
                    std::uint32_t profile) {
    Path path;
    const int length =
        std::snprintf(path.text, sizeof path.text, "%s/%s_%u", folder, name, unsigned(instance));
    if (profile != kNoProfile) {
        std::snprintf(path.text + length, sizeof path.text - length, "%u", unsigned(profile));
    }
    return path;
}

Path active_path(std::uint32_t instance) {
    Path path;
    std::snprintf(path.text, sizeof path.text, "%s/active_profile_%u", kActiveFolder,
                  unsigned(instance));
    return path;
}

bool exists(const char* path) {
    efs_stat_buf status;
    return efs_stat(path, &status) == 0;
}

bool holds(const char* path, const void* data, std::uint32_t size) {
    std::uint8_t stored[sizeof StoredParameter::bytes];
    return size <= sizeof stored && efs_get(path, stored, size) == static_cast<int>(size) &&
           std::memcmp(stored, data, size) == 0;
}

// In one step: a power cut leaves the old file or the new one. Writing takes long and wears the
// flash, so what is there already is left alone.
bool write(const char* path, const void* data, std::uint32_t size) {
    if (holds(path, data, size)) return true;
    if (efs_put(path, data, size, kEfsCreate, kFileMode) == 0) return true;
    TRACE(ERROR, "fwrite fail");
    return false;
}

}  // namespace

bool profile_folders_make() {
    constexpr const char* kFolders[] = {
        "nv", "nv/item_files", "nv/item_files/brant", kProfileFolder, kCurrentFolder, kActiveFolder,
    };
    for (const char* path : kFolders) {
        if (!exists(path) && efs_mkdir(path, kFolderMode) != 0) return false;
    }
    return true;
}

bool parameter_write(const AtpParameter& parameter, const char* folder, std::uint32_t instance,
                     std::uint32_t profile, bool force) {
    const bool is_valid = parameter.size <= StoredParameter::kMostBytes &&
                          parameter.last_instance < kAtpInstances && profile <= kNoProfile;
    if (!is_valid) {
        TRACE(ERROR, "_m2mb_atp_profile_param_dump: invalid param handle");
        return false;
    }
    const Path path = parameter_path(folder, parameter.name, instance, profile);
    efs_stat_buf status;
    if (!force && efs_stat(path.text, &status) == 0 && status.size != 0) return true;
    std::uint8_t bytes[sizeof StoredParameter::bytes];
    bytes[0] = static_cast<std::uint8_t>(parameter.flags);
    std::memcpy(bytes + 1, parameter.default_value, parameter.size);
    std::memcpy(bytes + 1 + parameter.size, parameter.value(instance), parameter.size);
    return write(path.text, bytes, 1 + 2 * parameter.size);
}

bool parameter_write_current(const AtpParameter& parameter, std::uint32_t instance) {
    return parameter_write(parameter, kCurrentFolder, instance, kNoProfile, true);
}

bool _m2mb_atp_profile_param_upgrade(AtpParameter& parameter, std::uint32_t instance,
                                     std::uint32_t profile) {
    const Path path = parameter_path(kProfileFolder, parameter.name, instance, profile);
    StoredParameter stored;
    const bool is_read = parameter.size <= StoredParameter::kMostBytes &&
                         parameter_load(path.text, 1 + 2 * parameter.size, &stored);
    if (is_read) return parameter_set(parameter, instance, stored.value());
    TRACE(LOG, exists(path.text) ? "read fail" : "open fail");
    return true;
}

bool parameter_load(const char* path, std::uint32_t file_size, StoredParameter* out) {
    const int size = static_cast<int>(file_size);
    if (file_size < 3 || file_size % 2 == 0 || file_size > sizeof out->bytes) return false;
    if (efs_get(path, out->bytes, size) != size) return false;
    out->size = (file_size - 1) / 2;
    return true;
}

ActiveProfile _m2mb_atp_profile_get_active_profile(std::uint32_t instance) {
    if (!profile_folders_make()) return {};
    std::uint8_t byte = kFactoryProfile;
    const Path path = active_path(instance);
    if (efs_get(path.text, &byte, 1) != 1) {
        TRACE(LOG, "stat fail, instance profile not found, try to create it using default [%d]",
              byte);
        write(path.text, &byte, 1);
    }
    const ActiveProfile active{.profile = static_cast<std::uint8_t>(byte & 0x7F),
                               .base_only = (byte & 0x80) != 0};
    TRACE(DEBUG, "profileID %d %s", active.profile, active.base_only ? "(base only)" : "");
    return active;
}

bool active_profile_write(std::uint32_t instance, std::uint8_t byte) {
    return profile_folders_make() && write(active_path(instance).text, &byte, 1);
}
