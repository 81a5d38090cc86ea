// For tests that call an application directly.
#pragma once

#include <cstdint>

struct tabase_bandwidth {
    std::uint32_t level;
    std::uint32_t times_raised;
};

extern "C" {

void tabase_set_property(const char* name, std::uint32_t value);
const tabase_bandwidth* tabase_get_bandwidth();

}  // extern "C"
