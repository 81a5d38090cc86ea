// The profile parameters in memory, newest first.
#pragma once

#include <cstdint>

#include "m2m/m2mb/atp/profiles.h"
#include "m2m/m2mb/os/os.h"

inline constexpr std::uint32_t kLongestParameterName = 16;

struct AtpParameter {
    char name[kLongestParameterName + 1];
    std::uint16_t flags;
    std::uint8_t* default_value;
    std::uint8_t* current[kAtpInstances];  // null: the default
    std::uint16_t size;
    std::uint16_t last_instance;  // of the latest set
    AtpParameter* next;

    bool is_base() const { return (flags & M2MB_ATP_PARAM_BASE) != 0; }
    const std::uint8_t* value(std::uint32_t instance) const {
        return current[instance] != nullptr ? current[instance] : default_value;
    }
};

// Held by whoever uses what is below. Null before `m2mb_init_profiles`.
extern M2MB_OS_MTX_T* parameters_mutex;
extern AtpParameter* parameters;

bool parameter_name_fits(const char* name);
bool parameter_name_is_base(const char* name);
std::uint16_t parameter_flags(const char* name, std::uint32_t flags);

AtpParameter* parameter_find(const char* name);  // null: there is none
AtpParameter* parameter_add(const char* name, std::uint32_t flags, const void* default_value,
                            std::uint32_t size);  // null: no memory
void parameter_remove(AtpParameter* parameter);
// False: no memory, and nothing has changed.
bool parameter_set(AtpParameter& parameter, std::uint32_t instance, const void* value);
