#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/module/module.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/pcx.h"
#include "core/storage/efs/efs.h"
#include "core/storage/flash/flash_device.h"
#include "dataservices/iot_app/iot_app.h"
#include "m2m/m2mb/appmng/appmng.h"
#include "m2m/m2mb/appmng/family/family.h"
#include "m2m/m2mb/backup/family/family.h"
#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/os/testing.h"
#include "m2m/m2mb/power/family/family.h"
#include "m2m/m2mb/rm/rm.h"
#include "m2m/m2mb/rtc/family/family.h"
#include "m2m/m2mb/trace/family/family.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/testing/lines.h"
#include "platform/flash/testing.h"
#include "platform/modem/modem.h"
#include "platform/modules/modules.h"

namespace {

using testing_module::lines;

std::string host_file(const char* path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

void put(const char* path, const std::string& content) {
    ASSERT_EQ(0, efs_put(path, content.data(), content.size(), kEfsCreate | kEfsDirectories, 0660));
}

void start() {
    constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
    kron_dxi_init(kNone);
    testing_os::start_with(flash_driver);
    ASSERT_EQ(0, ipc_router_init());
    ASSERT_EQ(0, pcx_fw_init());
    kron_txm_module_manager();
    modules::set_request_hook(dxi_module_request_hook);
    for (const auto add : {m2mb_trace_register, m2mb_hwTmr_register, m2mb_rtc_register,
                           m2mb_backup_register, m2mb_appMng_register, m2mb_power_register}) {
        add();
    }
    m2mb_trace_enableAll();
    m2mb_rm_start();
    testing_module::keep_lines();
}

TEST(SystemSample, IsStartedFromTheList) {
    const testing_flash::Folder folder;
    ASSERT_TRUE(modem::start());
    testing_kernel::run([&] {
        start();
        put("/mod/system.bin", host_file(SYSTEM_IMAGE));
        put("/mod/other.bin", host_file(FOREIGN_IMAGE));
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

}  // namespace
