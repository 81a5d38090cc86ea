// Between the test and its module.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/ids.h"

namespace key_owner {

// The module makes this request with its `Memory` twice: when it has made its key, and at its end.
inline constexpr std::uint32_t kHandOver = dxi::kPwmIds.first;

inline constexpr std::uint8_t kEcKey[] = {0xA4, 0x18, 51,   3, 0x18, 52,   0x19, 1, 0,
                                          0x18, 53,   0x82, 2, 3,    0x18, 54,   4};
inline constexpr std::uint8_t kSha256[] = {0xA1, 0x18, 54, 4};

struct Memory {
    std::uint8_t blob[1024], foreign_blob[1024];  // the test fills in the second
    std::uint32_t blob_length, foreign_length;
    std::uint32_t verified;
    int foreign_result;
    int open_operations;
};

}  // namespace key_owner
