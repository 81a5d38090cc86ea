// Inside the trace: classes and levels, and the output port.
#pragma once

#include <cstdint>

namespace trace {

inline constexpr std::uint32_t kClasses = 26;

struct Class {
    const char* name;
    bool enabled;
};
extern Class classes[kClasses];

// Without "TC_"; the class is below `kClasses`.
const char* short_name(std::uint32_t trace_class);
const char* level_name(std::uint32_t level);  // null: there is no such level

void reset_port();  // without closing it

}  // namespace trace
