#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/buses/spi/dxi_spi.h"
#include "core/kernel/module/module.h"
#include "core/storage/dxi_fs/requests.h"
#include "core/storage/efs/efs.h"
#include "core/storage/flash/flash_device.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/appmng/family/family.h"
#include "m2m/m2mb/backup/family/family.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/power/family/family.h"
#include "m2m/m2mb/rm/rm.h"
#include "m2m/m2mb/rtc/family/family.h"
#include "m2m/m2mb/testing/testing.h"
#include "m2m/m2mb/trace/family/family.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/testing/lines.h"
#include "platform/modules/modules.h"

namespace {

using testing_module::lines;

using testing_host::read_file;
using testing_m2mb::put;

TEST(SystemSample, IsStartedFromTheList) {
    const testing_m2mb::Ground ground{
        .modem = true,
        .device = &flash_driver,
        .starts = {kron_txm_module_manager, m2mb_trace_register, m2mb_hwTmr_register,
                   m2mb_rtc_register, m2mb_backup_register, m2mb_appMng_register,
                   m2mb_power_register, m2mb_trace_enableAll},
    };
    testing_m2mb::run(ground, [&] {
        testing_module::keep_lines();
        put("/mod/system.bin", read_file(SYSTEM_IMAGE));
        put("/mod/other.bin", read_file(FOREIGN_IMAGE));
        put("/mod/appcfg.ini",
            "[m2m]\nrun=1\n[exe]\nname=system.bin\nrun=1\n[exe]\nname=other.bin\n");
        ASSERT_EQ(0u, m2mb_appMng_init());
        testing_kernel::sleep_ms(5000);
        const std::vector<std::string> wanted{
            "clock: set 0, got 0, 2030-6-1 12:30, zone -8",
            "clock: read 0, 190654740, alarm 0, closed 0",
            "backup: 1, set 1, got 1, 0, deleted 1",
            "applications: 2, system.bin, none 1",
            "foreign: -1, 0, 11",
            "other: 0, 1, 0, 2",
            "argument: 0, 0, hello",
            "power: 1, off 1, again 0",
        };
        EXPECT_EQ(wanted, lines);
        EXPECT_EQ(0u, m2mb_appMng_deinit());
    });
}

TEST(PlatformCalls, ReachFilesAndBusesUntilTheModuleStops) {
    const testing_m2mb::Ground ground{
        .modem = true,
        .starts = {kron_txm_module_manager, m2mb_trace_register, m2mb_trace_enableAll},
    };
    testing_m2mb::run(ground, [&] {
        testing_module::keep_lines();
        kron_dxi_register(dxi::kFileIds, dxi_fs_request);
        kron_dxi_register(dxi::kSpiIds, dxi_spi_request);
        put("/mod/calls.bin", read_file(PLATFORM_CALLS_IMAGE));
        static modules::Instance instance;
        ASSERT_EQ(kernel::kSuccess, modules::load(instance, "calls", "/mod/calls.bin"));
        ASSERT_EQ(kernel::kSuccess, modules::start(instance));
        testing_kernel::sleep_ms(100);
        EXPECT_EQ((std::vector<std::string>{"file: 45 at 4, into code -2", "bus: ab"}), lines);

        ASSERT_EQ(kernel::kSuccess, modules::unload(instance));
        dxi_spim_handle bus = 0;
        dxi_SPIM_Open(1, &bus);
        EXPECT_EQ(-1, dxi_SPIM_Power_Off(bus)) << "the module's vote has gone with it";
    });
}

}  // namespace
