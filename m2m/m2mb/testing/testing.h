// What a test of the upper layers stands on, started in the image's order.
//
//     testing_m2mb::run({.modem = true, .starts = {m2mb_rtc_register}}, [] {
//         const testing_m2mb::Module clock(CLOCK_IMAGE);
//         ...
//     });
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/module/module.h"
#include "core/kernel/testing.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/pcx.h"
#include "dataservices/iot_app/iot_app.h"
#include "m2m/m2mb/os/testing.h"
#include "m2m/m2mb/rm/rm.h"
#include "platform/flash/files.h"
#include "platform/flash/testing.h"
#include "platform/modem/modem.h"
#include "platform/modem/script/script.h"
#include "platform/modules/modules.h"
#include "platform/testing/host.h"

namespace testing_m2mb {

struct Ground {
    bool modem = false;  // the one that the image runs with; the router is there without it, too
    const DalDriverInfo* device = nullptr;                // one more than the timers need
    std::vector<const DalDriverInfo*> devices = {};       // or several
    std::vector<testing_dal::Device> named_devices = {};  // beside those
    // Further services, then the families' registrations; the resource manager starts behind them.
    std::vector<std::function<void()>> starts = {};
};

// Runs `body` on a new flash folder and in virtual time. Once a process.
inline void run(const Ground& ground, const std::function<void()>& body) {
    const testing_flash::Folder folder;
    ASSERT_TRUE(!ground.modem || modem::start());
    testing_kernel::run([&] {
        constexpr kron_dxi_block kNone[] = {{0, 0, nullptr}};
        kron_dxi_init(kNone);
        const auto devices = ground.device != nullptr ? std::vector{ground.device} : ground.devices;
        devices.empty() ? testing_os::start()
                        : testing_os::start_with(devices, ground.named_devices);
        ASSERT_EQ(0, ipc_router_init());
        ASSERT_EQ(0, pcx_fw_init());
        kron_txm_module_manager();
        modules::set_request_hook(dxi_module_request_hook);
        for (const auto& start : ground.starts) start();
        m2mb_rm_start();
        body();
    });
}

inline void script(const std::string& text) {  // for the modem
    std::string fault;
    EXPECT_TRUE(modem::run_script(text, &fault)) << fault;
}

inline void put(const std::string& path, const std::string& content) {  // into the file system
    EXPECT_EQ(fs_error::kNone, flash::replace(flash::Path(path), content.data(), content.size(),
                                              {.missing = true, .directories = true}));
}

// A customer module, copied to "/mod" and started. It is unloaded with this object.
class Module {
  public:
    explicit Module(const std::filesystem::path& image) {
        const std::string path = "/mod" / image.filename();
        put(path, testing_host::read_file(image));
        EXPECT_EQ(kernel::kSuccess, modules::load(instance, image.stem().c_str(), path.c_str()));
        EXPECT_EQ(kernel::kSuccess, modules::start(instance));
    }
    Module(const Module&) = delete;
    Module& operator=(const Module&) = delete;
    ~Module() { EXPECT_EQ(kernel::kSuccess, modules::unload(instance)); }

    modules::Instance instance{};
};

}  // namespace testing_m2mb
