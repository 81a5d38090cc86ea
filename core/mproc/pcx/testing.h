// For tests of clients and services that meet the modem. TEST_NEEDS platform/modem.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/testing.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/pcx.h"
#include "platform/modem/modem.h"
#include "platform/modem/script/script.h"

namespace testing_pcx {

// Inside `testing_kernel::run`, after `modem::start`.
inline void start() {
    static constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
    kron_dxi_init(kNone);
    ASSERT_EQ(0, ipc_router_init());
    ASSERT_EQ(0, pcx_fw_init());
}

inline void run(std::function<void()> body) {
    ASSERT_TRUE(modem::start());
    testing_kernel::run([&] {
        start();
        body();
    });
}

inline void script(const char* text) {
    std::string fault;
    EXPECT_TRUE(modem::run_script(text, &fault)) << fault;
}

// What reaches the host's log from these steps on, within that time.
inline std::string log_of(const char* steps, std::uint32_t ms) {
    testing::internal::CaptureStderr();
    script(steps);
    testing_kernel::sleep_ms(ms);
    return testing::internal::GetCapturedStderr();
}

}  // namespace testing_pcx
