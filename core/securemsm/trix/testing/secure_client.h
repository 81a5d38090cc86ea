// Between the tests and their module.
#pragma once

#include <cstdint>

#include "core/securemsm/trix/requests.h"

namespace secure_client {

// The module opens the test application's service, then makes this request with its `Memory`. The
// test goes on in the module's thread.
inline constexpr std::uint32_t kHandOver = dxi::kPwmIds.first;

struct Memory {
    int opened;  // what its two requests have answered, added up
    std::int32_t opener, service;
    trix_invoke_req request;
    trix_driver_arg args[20];
    std::uint32_t words[8];
};

}  // namespace secure_client
