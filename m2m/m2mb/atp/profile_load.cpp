// At the start: the parameters take their values from the files.
#include <cstdio>
#include <cstring>

#include "core/storage/efs/efs.h"
#include "m2m/m2mb/atp/parameter_files.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace {

constexpr int kFailed = -1;
constexpr int kNotListed = -3;

// "<parameter>_<instance><profile>", or without the profile.
struct FileName {
    char parameter[kLongestParameterName + 1];
    std::uint32_t instance;
    std::uint32_t profile;
};

std::uint32_t digit(char character) { return static_cast<std::uint8_t>(character) - '0'; }

bool complain(const char* text) {
    TRACE(WARNING, "%s", text);
    return false;
}

// Parameters may have a "_" in their name.
bool parse(const char* name, std::uint32_t digits, FileName* out) {
    const char* end = std::strrchr(name, '_');
    const std::uint32_t length = end != nullptr ? end - name : 0;
    if (length < 1 || length > kLongestParameterName || std::strlen(end + 1) != digits) {
        return complain("invalid file name");
    }
    std::memcpy(out->parameter, name, length);
    out->parameter[length] = '\0';
    out->instance = digit(end[1]);
    if (out->instance >= kAtpInstances) return complain("invalid atpInstance value");
    out->profile = digits > 1 ? digit(end[2]) : kNoProfile;
    if (digits > 1 && out->profile >= kUserProfiles) return complain("invalid profileID value");
    return true;
}

// False only without memory.
bool take_over(const FileName& name, const StoredParameter& stored, const std::uint8_t* value) {
    AtpParameter* parameter = parameter_find(name.parameter);
    if (parameter == nullptr) {
        TRACE(LOG, "element is not present in the list; register it");
        parameter =
            parameter_add(name.parameter, stored.flags(), stored.default_value(), stored.size);
        if (parameter == nullptr) return false;
    } else if (parameter->size != stored.size) {
        TRACE(WARNING, "element exists, but the parameter size is different. Ignore this file");
        return true;
    } else if (std::memcmp(parameter->default_value, stored.default_value(), stored.size) != 0) {
        TRACE(WARNING, "element exists, but the default parameter is different. Ignore this file");
        return true;
    }
    const bool is_set = parameter_set(*parameter, name.instance, value);
    TRACE(DEBUG, "%s", is_set ? "element set ok" : "element set fail");
    return is_set;
}

struct Path {
    Path(const char* folder, const char* name) {
        std::snprintf(text, sizeof text, "%s/%s", folder, name);
    }
    char text[300];
};

// Calls `use(path, entry)` for every file in the folder, until a result is not 0, and returns that.
template <typename Use>
int for_each_file(const char* folder, Use use) {
    efs_dir* directory = efs_opendir(folder);
    if (directory == nullptr) return kNotListed;
    int result = 0;
    while (result == 0) {
        const efs_dirent* entry = efs_readdir(directory);
        if (entry == nullptr) break;
        if (!entry->is_directory()) result = use(Path(folder, entry->name).text, *entry);
    }
    efs_closedir(directory);
    return result;
}

// What the host set last for echo and flow control goes on. All other current values have ended.
int load_current() {
    return for_each_file(kCurrentFolder, [](const char* path, const efs_dirent& entry) {
        FileName name;
        StoredParameter stored;
        const bool goes_on = parse(entry.name, 1, &name) &&
                             parameter_name_is_base(name.parameter) &&
                             parameter_load(path, entry.status.size, &stored);
        if (goes_on) return take_over(name, stored, stored.value()) ? 0 : kFailed;
        efs_unlink(path);
        return 0;
    });
}

int load_profiles(const ActiveProfile (&active)[kAtpInstances]) {
    return for_each_file(kProfileFolder, [&](const char* path, const efs_dirent& entry) {
        FileName name;
        if (!parse(entry.name, 2, &name)) return 0;
        const ActiveProfile& wanted = active[name.instance];
        if (name.profile != wanted.profile) return 0;
        const AtpParameter* known = parameter_find(name.parameter);
        if (known != nullptr && known->current[name.instance] != nullptr) return 0;
        StoredParameter stored;
        if (!parameter_load(path, entry.status.size, &stored)) {
            TRACE(WARNING, "invalid file length");
            return 0;
        }
        const bool is_base = (stored.flags() & M2MB_ATP_PARAM_BASE) != 0;
        const bool takes_default = wanted.base_only && !is_base;
        const std::uint8_t* value = takes_default ? stored.default_value() : stored.value();
        return take_over(name, stored, value) ? 0 : kFailed;
    });
}

ActiveProfile active_profile(std::uint32_t instance) {
    const ActiveProfile active = _m2mb_atp_profile_get_active_profile(instance);
    if (active.profile < kUserProfiles) return active;
    TRACE(WARNING, "unable to get activeProfileID, then use default %x", 0x80u);
    return {};
}

}  // namespace

int m2mb_init_profiles() {
    if (parameters_mutex == nullptr) parameters_mutex = m2mb::make_mutex("atpProfiles");
    if (parameters_mutex == nullptr) return kFailed;
    if (!profile_folders_make()) return kFailed;
    const m2mb::Lock held(parameters_mutex);
    ActiveProfile active[kAtpInstances];
    for (std::uint32_t i = 0; i < kAtpInstances; ++i) active[i] = active_profile(i);
    const int loaded = load_current();
    return loaded != 0 ? loaded : load_profiles(active);
}
