// For tests of AT commands: hosts' programs at the module's ports, its parser and the modem behind.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "core/buses/vsd/vsd.h"
#include "core/kernel/testing.h"
#include "core/mproc/pcx/csi.h"
#include "core/mproc/pcx/pcx.h"
#include "core/mproc/pcx_fs_svc/fs_svc.h"
#include "dataservices/tethering/hbx_bridge/testing.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/testing/testing.h"
#include "m2m/serial/hw_asc.h"
#include "m2m/serial/tal_io.h"

namespace testing_atp {

// The program at one port. What the module writes is under way until the program reads it.
class Host {
  public:
    void send(std::string_view text) {
        to_module_ += text;
        tell(kReceived, text.size());
    }
    std::string received() { return std::exchange(from_module_, ""); }  // since the last call
    // Sends, gives the module some time and returns what it has written.
    std::string talk(std::string_view text, std::uint32_t ms = 200) {
        send(text);
        testing_kernel::sleep_ms(ms);
        return received();
    }
    void stop_reading() { reads_ = false; }
    void go_on_reading() {
        reads_ = true;
        take();
    }
    void take() {  // what is under way, and no more
        if (const std::size_t size = std::exchange(under_way_, 0); size != 0) {
            tell(kTransmitted, size);
        }
    }

    std::uint32_t level = 1;      // the module's functional level, as the port knows it
    std::uint32_t power = 1;      // of the port
    std::uint32_t listening = 1;  // the line by which the program allows output

    static tal_io_driver device(const char* prefix);

  private:
    enum Event : std::uint32_t { kReceived, kTransmitted };
    enum Request : std::uint32_t {
        kSetCallback = 2,
        kSetUser = 4,
        kGetDevice = 6,
    };

    void tell(Event event, std::size_t size) {
        auto count = static_cast<std::uint32_t>(size);
        callback_(0, event, sizeof count, &count, user_);
    }
    int configure(std::uint32_t request, std::uint32_t argument) {
        std::uint32_t* const lines[] = {&power, &level, &listening};
        if (request == HW_ASC_SET_POWER) power = argument;
        if (request > HW_ASC_SET_POWER && request <= HW_ASC_GET_CTS) {
            *reinterpret_cast<std::uint32_t*>(argument) = *lines[request - HW_ASC_GET_POWER];
        }
        if (request == kSetCallback) callback_ = reinterpret_cast<tal_io_callback>(argument);
        if (request == kSetUser) user_ = reinterpret_cast<void*>(argument);
        return request == kGetDevice ? -1 : 0;
    }
    int read(void* buffer, std::uint32_t size) {
        const std::size_t count = to_module_.copy(static_cast<char*>(buffer), size);
        to_module_.erase(0, count);
        return static_cast<int>(count);
    }
    int write(const void* data, std::uint32_t size) {
        if (power == 0) return -1;
        from_module_.append(static_cast<const char*>(data), size);
        under_way_ = size;
        if (reads_) take();
        return static_cast<int>(size);
    }

    tal_io_callback callback_ = nullptr;
    void* user_ = nullptr;
    std::string to_module_, from_module_;
    std::size_t under_way_ = 0;
    bool reads_ = true;
};

inline Host hosts[2];  // of the first UART, AT instance 0, and the first USB port, instance 1
inline Host& host = hosts[0];

inline tal_io_driver Host::device(const char* prefix) {
    return {
        .prefix = prefix,
        .open = [](const char* path, std::uint32_t) -> int {
            if (path[8] != '0') return -1;
            return std::string_view(path).starts_with("/dev/USB") ? 1 : 0;
        },
        .close = [](int) { return 0; },
        .ioctl = [](int handle, std::uint32_t request,
                    std::uint32_t argument) { return hosts[handle].configure(request, argument); },
        .read = [](int handle, void* buffer,
                   std::uint32_t size) { return hosts[handle].read(buffer, size); },
        .write = [](int handle, const void* data,
                    std::uint32_t size) { return hosts[handle].write(data, size); },
        .set_callback = kSetCallback,
        .set_user_data = kSetUser,
        .get_device = kGetDevice,
        .received = kReceived,
        .transmitted = kTransmitted,
    };
}

inline void join_modem() {
    testing_bridge::start_ports();
    testing_bridge::start();
    pcx_fs_service_start();
}

inline void start_services() {
    dsm_init();
    join_modem();
}

inline M2MB_ATP_T* start_parser() {
    static const tal_io_driver uarts = Host::device("/dev/tty"), usb = Host::device("/dev/USB");
    EXPECT_TRUE(TalIoRegister(&uarts) && TalIoRegister(&usb));
    M2MB_ATP_T* parser = nullptr;
    const M2MB_ATP_CALLBACK owner = [](M2MB_ATP_T*, std::uint32_t, std::uint32_t, const void*,
                                       void*) {};
    EXPECT_EQ(1, m2mb_atp_init(&parser, owner, nullptr));
    m2mb_extatp_start(parser);
    testing_kernel::sleep_ms(100);  // the modem's service hears of it
    return parser;
}

// Runs `body` when the parser serves the ports; it knows no command yet. Once a process.
inline void run(std::function<void(M2MB_ATP_T* parser)> body,
                std::vector<std::function<void()>> families = {}) {
    families.insert(families.begin(), start_services);
    testing_m2mb::run({.modem = true, .starts = families}, [&] { body(start_parser()); });
}

using testing_m2mb::script;

}  // namespace testing_atp
