// The instance's data, which the polling reads too. It belongs to the agent's task.
#pragma once

#include <cstdint>

namespace lwm2m::management {

inline constexpr int kObject = 33211;
inline constexpr int kCriticalObservations = 10;
inline constexpr std::uint32_t kPollSeconds = 2;  // also the shortest period

enum Service : int { kPositioning = 0, kUnsolicitedLines = 1, kContextByUser = 2, kServices = 3 };

struct Critical {
    std::uint16_t object, instance, resource;
    bool is_used() const { return object != 0; }
};

struct Settings {
    bool is_on[kServices];
    Critical critical[kCriticalObservations];
};

}  // namespace lwm2m::management
