// What the module key_user.cpp and those who load it agree on.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/ids.h"

namespace key_user {

enum Task {
    kNothing,
    kDigests,
    kCiphers,
    kRsa,
    kEcc,
    kStorage,
    kForeignAddresses,
    kOwnKey,
    kTakeAll,  // that it may hold
    kMakeRsaKey,
    // With contexts that stay
    kEncipher16k,
    kDigest64,
    kSignP256,
};

// Requests of a block that no service has.
inline constexpr std::uint32_t kNextTask = dxi::kPwmIds.first;  // answers task + 256 * rounds
inline constexpr std::uint32_t kFailure = kNextTask + 1;        // with the line

}  // namespace key_user
