// For tests of what asks the modem's services.
#pragma once

#include "core/kernel/dxi/dxi.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/pcx.h"
#include "m2m/m2mb/os/testing.h"

namespace testing_os {

// `start` and the way to the modem; false when there is none.
[[nodiscard]] inline bool start_with_modem() {
    constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
    kron_dxi_init(kNone);
    start();
    return ipc_router_init() == 0 && pcx_fw_init() == 0;
}

}  // namespace testing_os
