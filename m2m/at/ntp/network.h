// Whether a query has a way out.
#pragma once

#include <cstdint>

namespace at_ntp {

inline constexpr std::uint32_t kFirstCid = 1, kLastCid = 6;

enum class Network : int {
    kUsable = 0,
    kBadCid = 2,
    kNoHandle = 3,
    kNotRegistered = 4,
    kNoStatus = 5,
    kNotActive = 6,
};

// Waits up to 30 seconds for the registration. It does not activate the context.
Network check_network(std::uint8_t cid);

}  // namespace at_ntp
