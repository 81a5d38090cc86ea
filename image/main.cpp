// The module: starts the kernel, which starts everything in the start-up table.
#include <cstdlib>

#include "core/kernel/start.h"
#include "image/options.h"
#include "image/start.h"
#include "platform/hw/clock.h"
#include "platform/hw/reset.h"
#include "platform/hw/stop_request.h"
#include "platform/kernel/kernel.h"

int main(int argc, char** argv) {
    constexpr int kUsageStatus = 2;
    hw::kept_restore();
    if (!options_apply(argc, argv)) return kUsageStatus;
    hw::clock_mode(hw::ClockMode::kHost);
    hw::reset_in_place(argc, argv);
    if (!start_board()) return kUsageStatus;
    hw::on_stop_request([] { kernel::stop(0); });
    // Devices put the host's side back (a terminal's mode) at a quick exit.
    std::quick_exit(kron_start(start_firmware));
}
