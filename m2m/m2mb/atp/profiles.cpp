#include "m2m/m2mb/atp/profiles.h"

#include <cstring>

#include "m2m/m2mb/atp/parameter_files.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/system.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace {

constexpr std::uint8_t kFactoryProfile = 0x80;

M2MB_ATP_SETTERS_T g_setters;

AtpParameter* find(const char* name, std::uint32_t size) {
    AtpParameter* parameter = parameter_find(name);
    return parameter != nullptr && parameter->size == size ? parameter : nullptr;
}

// Calls `use(parameter)` for all parameters, or for the base ones. False when one call failed.
template <typename Use>
bool for_each(bool all, Use use) {
    bool done = true;
    for (AtpParameter* one = parameters; one != nullptr; one = one->next) {
        if (all || one->is_base()) done = use(*one) && done;
    }
    return done;
}

// The same for one of that name, or for all when there is no name. 1 or 0.
template <typename Use>
int for_named(const char* name, Use use) {
    if (name == nullptr) return m2mb::done_if(for_each(true, use));
    AtpParameter* parameter = parameter_find(name);
    return m2mb::done_if(parameter != nullptr && use(*parameter));
}

// Calls `use(instance)` for the one that is meant, or for all that share the parameter.
template <typename Use>
bool for_sharers(const AtpParameter& parameter, std::uint32_t instance, Use use) {
    if ((parameter.flags & M2MB_ATP_PARAM_PER_INSTANCE) != 0) return use(instance);
    for (std::uint32_t one = 0; one < kAtpInstances; ++one) {
        if (!use(one)) return false;
    }
    return true;
}

bool set_default(AtpParameter& parameter, std::uint32_t instance) {
    return for_sharers(parameter, instance, [&](std::uint32_t one) {
        return parameter_set(parameter, one, parameter.default_value);
    });
}

bool write_current(const AtpParameter& parameter, std::uint32_t instance) {
    return for_sharers(parameter, instance,
                       [&](std::uint32_t one) { return parameter_write_current(parameter, one); });
}

bool write_user_profile(const AtpParameter& parameter, std::uint32_t instance,
                        std::uint32_t profile, bool force) {
    return parameter_write(parameter, kProfileFolder, instance, profile, force);
}

bool write_all(const AtpParameter& parameter, bool force) {
    bool done = true;
    for (std::uint32_t instance = 0; instance < kAtpInstances; ++instance) {
        for (std::uint32_t profile = 0; profile < kUserProfiles; ++profile) {
            done = write_user_profile(parameter, instance, profile, force) && done;
        }
        done = parameter_write_current(parameter, instance) && done;
    }
    return done;
}

bool restore(std::uint32_t instance, bool full) {
    bool done = for_each(full, [&](AtpParameter& parameter) {
        return set_default(parameter, instance) && write_current(parameter, instance);
    });
    for (std::uint32_t profile = 0; profile < kUserProfiles; ++profile) {
        const bool stored = for_each(full, [&](const AtpParameter& parameter) {
            return write_user_profile(parameter, instance, profile, true);
        });
        if (!stored) {
            TRACE(ERROR,
                  "failure storing all user profile params files for current instance "
                  "and for user profile [%u]",
                  unsigned(profile));
        }
        done = done && stored;
    }
    if (!full || active_profile_write(instance, kFactoryProfile)) return done;
    TRACE(ERROR, "failure restoring the factory default active profile for current instance");
    return false;
}

// Without `full` only the base parameters come from the profile.
bool load(std::uint32_t instance, std::uint32_t profile, bool full) {
    return for_each(true, [&](AtpParameter& parameter) {
        const bool is_set = full || parameter.is_base()
                                ? _m2mb_atp_profile_param_upgrade(parameter, instance, profile)
                                : set_default(parameter, instance);
        return is_set && write_current(parameter, instance);
    });
}

using Setter = int (*)(std::uint32_t instance, bool on);

// Nothing is left to do without the parameter or a parser.
bool apply(std::uint32_t instance, const char* name, Setter setter) {
    std::uint8_t value;
    const int found = m2mb_atp_profile_param_get(nullptr, instance, name, &value, sizeof value);
    return found != m2mb::kDone || setter == nullptr || setter(instance, value != 0) == m2mb::kDone;
}

}  // namespace

bool m2mb_atp_profile_has_place(const char* name) {
    constexpr int kMostOfModules = 64;
    const m2mb::Lock held(parameters_mutex);
    int count = 0;
    for (const AtpParameter* one = parameters; one != nullptr; one = one->next) ++count;
    return (count < kMostOfModules && os::module_may_keep(0)) ||
           (name != nullptr && parameter_find(name) != nullptr);
}

int m2mb_atp_profile_param_register(M2MB_ATP_T*, const char* name, std::uint32_t flags,
                                    const void* default_value, std::uint32_t size) {
    const bool fits = parameter_name_fits(name) && default_value != nullptr && size != 0;
    if (!fits || size > UINT16_MAX) return m2mb::kInvalid;
    if (size > StoredParameter::kMostBytes) return m2mb::kFailed;  // no file could hold it
    const m2mb::Lock held(parameters_mutex);
    AtpParameter* parameter = parameter_find(name);
    bool is_same = true;
    if (parameter != nullptr && parameter->size != size) {
        TRACE(WARNING, "invalid size, remove previously registered parameter");
        parameter_remove(parameter);
        parameter = nullptr;
        is_same = false;
    }
    if (parameter == nullptr) {
        parameter = parameter_add(name, flags, default_value, size);
        if (parameter == nullptr) return m2mb::kFailed;
    } else {
        is_same = std::memcmp(parameter->default_value, default_value, size) == 0;
        std::memcpy(parameter->default_value, default_value, size);
        parameter->flags = parameter_flags(name, flags);
    }
    return m2mb::done_if(write_all(*parameter, !is_same));
}

int m2mb_atp_profile_param_set(M2MB_ATP_T*, std::uint32_t instance, const char* name,
                               const void* value, std::uint32_t size) {
    if (instance >= kAtpInstances || name == nullptr || value == nullptr || size == 0)
        return m2mb::kInvalid;
    const m2mb::Lock held(parameters_mutex);
    AtpParameter* parameter = find(name, size);
    if (parameter == nullptr) return m2mb::kFailed;
    parameter->last_instance = instance;
    return m2mb::done_if(for_sharers(*parameter, instance, [&](std::uint32_t one) {
        return parameter_set(*parameter, one, value) && parameter_write_current(*parameter, one);
    }));
}

int m2mb_atp_profile_param_get(M2MB_ATP_T*, std::uint32_t instance, const char* name, void* out,
                               std::uint32_t size) {
    if (instance >= kAtpInstances || name == nullptr || out == nullptr || size == 0)
        return m2mb::kInvalid;
    const m2mb::Lock held(parameters_mutex);
    const AtpParameter* parameter = find(name, size);
    if (parameter == nullptr) return m2mb::kFailed;
    std::memcpy(out, parameter->value(instance), size);
    return m2mb::kDone;
}

int m2mb_atp_profile_param_restore(M2MB_ATP_T*, std::uint32_t instance, const char* name) {
    if (instance >= kAtpInstances) return m2mb::kInvalid;
    const m2mb::Lock held(parameters_mutex);
    return for_named(name,
                     [&](AtpParameter& parameter) { return set_default(parameter, instance); });
}

int m2mb_atp_profile_param_store(M2MB_ATP_T*, std::uint32_t instance, const char* name,
                                 std::uint32_t profile) {
    profile &= 0x7F;
    const bool is_name = name == nullptr || parameter_name_fits(name);
    if (instance >= kAtpInstances || profile > kNoProfile || !is_name) return m2mb::kInvalid;
    const m2mb::Lock held(parameters_mutex);
    return for_named(name, [&](const AtpParameter& parameter) {
        return write_user_profile(parameter, instance, profile, true);
    });
}

int m2mb_atp_profile_set_active_profile(M2MB_ATP_T*, std::uint32_t instance, std::uint8_t value) {
    if (instance >= kAtpInstances) return m2mb::kInvalid;
    active_profile_write(instance, value);
    return m2mb::kDone;
}

int m2mb_atp_profile_get_active_profile(M2MB_ATP_T*, std::uint32_t instance, std::uint8_t* out) {
    if (instance >= kAtpInstances || out == nullptr) return m2mb::kInvalid;
    const ActiveProfile active = _m2mb_atp_profile_get_active_profile(instance);
    *out = active.profile | (active.base_only ? 0x80 : 0);
    return m2mb::kDone;
}

int _extatp_profile_cb(int is_restore, int instance, int profile, int full) {
    // A negative number from the modem is too large as well.
    const auto index = static_cast<std::uint32_t>(instance);
    const auto wanted = static_cast<std::uint32_t>(profile);
    if (index >= kAtpInstances || wanted >= kUserProfiles) return 0;
    bool done;
    {
        const m2mb::Lock held(parameters_mutex);
        done = is_restore != 0 ? restore(index, full != 0) : load(index, wanted, full != 0);
    }
    done = apply(index, "Eset", g_setters.echo) && done;
    done = apply(index, "nKset", g_setters.flow_control) && done;
    if (!done) return 0;
    TRACE(LOG, "_extatp_profile_cb instance [%d] SUCCESS", instance);
    return 1;
}

void m2mb_atp_profile_setters(const M2MB_ATP_SETTERS_T& setters) { g_setters = setters; }
