// For tests of what votes for power saving. A life that sleeps ends its process; the next one on
// the same flash folder finds the clock at the moment of waking.
//
//     const testing_flash::Folder folder;
//     const std::string log = testing_psm::live(folder, "set psm 1", [] { ... });
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/debugtools/sys_m/sys_m.h"
#include "core/kernel/dxi/dxi.h"
#include "core/kernel/module/module.h"
#include "core/kernel/rcinit/rcevt.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/pcx.h"
#include "core/services/timer/testing.h"
#include "core/systemdrivers/chip/chip_power.h"
#include "core/systemdrivers/pm/rtc.h"
#include "core/systemdrivers/tlmm/tlmm.h"
#include "dataservices/iot_app/psm/client/client.h"
#include "dataservices/iot_app/psm/daemon/daemon.h"
#include "platform/flash/files.h"
#include "platform/flash/testing.h"
#include "platform/log/log.h"
#include "platform/modem/modem.h"
#include "platform/modem/script/script.h"
#include "platform/testing/host.h"

namespace testing_psm {

// Inside `testing_kernel::run`, after the timers, the clock and the messages to the modem.
inline void start_tasks() {
    testing_kernel::spawn("sys_m", 20, [] { sys_m_task(0); });
    testing_kernel::spawn("groups", 70, [] {
        rcevt_wait_count(rcevt_create("ssr:shutdown"), 1);
        rcevt_signal_by_name("ssr:ack");
    });
    testing_kernel::spawn("psmd", 148, psmd_task_entry);
    testing_kernel::spawn("psm_client_cb", 148, psm_client_callback_entry);
    testing_kernel::spawn("psm_event_task", 148, psm_event_task_entry);
    testing_kernel::sleep_ms(100);
}

inline void script(const std::string& steps) {
    std::string fault;
    EXPECT_TRUE(modem::run_script(steps, &fault)) << fault;
}

// The same with all that they need but the modules' requests.
inline void start(const std::string& steps) {
    testing_dal::start({{"SystemTimer", &system_timer_driver},
                        {nullptr, &interrupt_controller_driver},
                        {nullptr, &register_mapping_driver},
                        {nullptr, &tlmm_driver},
                        {nullptr, &chip_power_driver}});
    testing_timer::start_service();
    pm_init();
    ASSERT_TRUE(modem::start());
    script(steps);
    ASSERT_EQ(ipc_router_init(), 0);
    ASSERT_EQ(pcx_fw_init(), 0);
    start_tasks();
}

inline void put(const testing_flash::Folder& folder, const std::string& name,
                std::string_view text) {
    testing_host::write_file(folder.path() + "/files/ril/psm/" + name, text);
}

// Runs one life until `body` is over or the module is off, and gives the host's log of it.
inline std::string live(const testing_flash::Folder& folder, const std::string& steps,
                        const std::function<void()>& body) {
    const std::string log = folder.path() + "/life";
    std::filesystem::remove(log);
    const int end = folder.start([&] {
        log_to_file(log.c_str());
        testing_kernel::run([&] {
            constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
            kron_dxi_init(kNone);
            modules::set_request_hook(kron_dxi_dispatch);
            kron_txm_module_manager();
            start(steps);
            body();
        });
    });
    EXPECT_TRUE(end == 0 || end == hw::kResetStatus) << testing_host::read_file(log);
    return testing_host::read_file(log);
}

}  // namespace testing_psm
