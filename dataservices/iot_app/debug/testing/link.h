// The server behind its port, with a debugger that sends raw packets, and modules to try them on.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <numeric>
#include <string>

#include "core/buses/sio/byte_port.h"
#include "core/buses/uart/uart.h"
#include "core/kernel/module/module.h"
#include "core/kernel/testing.h"
#include "core/mproc/rspcom/rspcom.h"
#include "dataservices/iot_app/debug/debug.h"
#include "dataservices/iot_app/debug/testing/workers.h"
#include "platform/flash/files.h"
#include "platform/flash/testing.h"
#include "platform/hw/uart/testing.h"
#include "platform/testing/host.h"

namespace testing_debug {

inline std::string hex(std::uint32_t value, const char* format = "%x") {
    char text[9];
    std::snprintf(text, sizeof text, format, value);
    return text;
}

class Debugger {
  public:
    static constexpr char kSilence[] = "(nothing)";

    // The next packet that comes within a second.
    std::string hear() {
        for (int tick = 0; tick < 100; ++tick) {
            heard_ += host_.received();
            const std::size_t start = heard_.find('$'), end = heard_.find('#');
            if (end != heard_.npos) {
                const std::string packet = heard_.substr(start + 1, end - start - 1);
                heard_.erase(0, end + 1);
                return packet;
            }
            testing_kernel::sleep_ms(10);
        }
        return kSilence;
    }
    std::string ask(const std::string& packet) {
        const auto sum = std::accumulate(packet.begin(), packet.end(), std::uint8_t{0});
        host_.send('$' + packet + '#' + hex(sum, "%02x"));
        return hear();
    }
    void hang_up() {
        host_.hang_up();
        testing_kernel::sleep_ms(100);
    }

  private:
    testing_uart::Host host_{2};
    std::string heard_;
};

class Module {
  public:
    explicit Module(const char* image) {
        const std::string bytes = testing_host::read_file(image);
        EXPECT_EQ(
            flash::replace(flash::Path("/a.bin"), bytes.data(), bytes.size(), {.missing = true}),
            fs_error::kNone);
        EXPECT_EQ(modules::load(instance, "a", "/a.bin"), kernel::kSuccess);
        EXPECT_EQ(kron_module_map_memory(instance), 0);
        start();
    }
    ~Module() { EXPECT_EQ(modules::unload(instance), kernel::kSuccess); }

    void start() {
        static workers::Memory* handed_over;
        modules::set_request_hook([](std::uint32_t, std::uint32_t place, auto...) {
            handed_over = reinterpret_cast<workers::Memory*>(place);
            return 0;
        });
        handed_over = nullptr;
        EXPECT_EQ(modules::start(instance), kernel::kSuccess);
        testing_kernel::sleep_ms(50);
        memory = handed_over;
    }

    modules::Instance instance{};
    workers::Memory* memory = nullptr;  // null while it stands at its entry
};

// Once a process, in virtual time. Without a port the debugger is null.
inline void run(bool has_port, const std::function<void(Debugger*)>& body) {
    const testing_flash::Folder folder;
    testing_kernel::run([&] {
        dsm_init();
        sio::byte_ports_init();
        testing_kernel::spawn("ports", 47, [] { sio::serve_byte_ports(); });
        const auto debugger = has_port ? std::make_unique<Debugger>() : nullptr;
        uart_init();
        rspcom_init();
        rspcom_xport_sio_init();
        kron_txm_module_manager();
        ASSERT_EQ(lldb_driver(), 0);
        testing_kernel::sleep_ms(20);
        body(debugger.get());
    });
}

}  // namespace testing_debug
