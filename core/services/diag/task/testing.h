// For tests of what the host's tool sees: the diagnostic task on a port of its own.
#pragma once

#include <cstdio>
#include <string>

#include "core/buses/rdm/rdm.h"
#include "core/debugtools/dog/dog.h"
#include "core/power/npa/npa.h"
#include "core/services/diag/diagbuf/testing.h"
#include "core/services/diag/diagcomm/testing.h"
#include "core/services/diag/task/task.h"
#include "core/services/timer/testing.h"
#include "core/services/utils/crc.h"
#include "core/storage/efs/efs.h"
#include "platform/flash/testing.h"

namespace testing_diag {

using testing_diagbuf::hex;
using testing_diagcomm::host;

inline std::vector<testing_dal::Device> devices;  // further ones, set before the run

// Runs the body as a thread beside the service, which opens UART 2 in between. `before` makes the
// port.
inline void run_on(std::function<void()> before, std::function<void()> body) {
    static testing_flash::Folder folder;
    testing_kernel::run([=] {
        testing_timer::start(devices);
        npa_init();
        dsm_init();
        dog_init();
        before();
        testing_kernel::spawn("diag", 226, [] {
            diag_init();
            diag::serve();
        });
        testing_kernel::sleep_ms(100);
        efs_put("/nv/item_files/rdm_map", "0 2\n", 4, kEfsCreate | kEfsDirectories, 0644);
        rdm_persistence();
        rdm_opens();
        testing_kernel::sleep_ms(100);
        body();
    });
}
inline void run(
    std::function<void()> body, std::function<void()> before = [] {}) {
    run_on(
        [=] {
            sio_register_driver(&testing_diagcomm::kPort);
            before();
        },
        body);
}

// "7D 5D 01" to bytes.
inline std::string bytes(const char* hex) {
    std::string result;
    unsigned value;
    for (int used = 0; std::sscanf(hex, "%2x%n", &value, &used) == 1; hex += used) {
        result += static_cast<char>(value);
    }
    return result;
}

// As the host sends a packet.
inline std::string framed(std::string packet) {
    const std::uint16_t crc =
        crc_16_l_step(0, packet.data(), static_cast<std::uint32_t>(packet.size()));
    packet += static_cast<char>(crc);
    packet += static_cast<char>(crc >> 8);
    std::uint8_t frame[2048];
    ByteWriter out(frame);
    diagbuf_escape(out, {reinterpret_cast<const std::uint8_t*>(packet.data()), packet.size()});
    out.u8(0x7E);
    return {reinterpret_cast<const char*>(frame), out.size()};
}

// What the service answers within half a second.
inline std::string answer(const std::string& sent) {
    host.received.clear();
    host.send(sent);
    testing_kernel::sleep_ms(500);
    return host.received;
}

}  // namespace testing_diag
