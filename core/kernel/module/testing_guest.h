// What the module `guest` and the tests that load it agree on.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/ids.h"

namespace guest {

// Requests of a block that no service has.
inline constexpr std::uint32_t kHandOver = dxi::kPwmIds.first;  // its `Memory`
inline constexpr std::uint32_t kCalled = kHandOver + 1;         // the words that a routine got

struct Memory {
    std::uint32_t routine, other_routine;  // they make the request `kCalled`
    std::uint32_t flags;                   // event flags
    std::uint32_t delete_flags;            // a function
    std::uint32_t offer_region;            // a function: its pool, for a handle and a type; with a
                                           // third word of 1, one of 1000 bytes
    std::uint32_t free_in_region;          // a function: the free bytes of that pool
    std::uint32_t further[10];             // words of a request
    alignas(8) std::uint8_t room[512];
    alignas(8) std::uint8_t buffer[4096];  // for what a service keeps using
};

}  // namespace guest
