// For tests of what the host's tool sees: the diagnostic task on a port of its own.
#pragma once

#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "core/buses/rdm/rdm.h"
#include "core/debugtools/dog/dog.h"
#include "core/power/npa/npa.h"
#include "core/services/diag/task.h"
#include "core/services/timer/testing.h"
#include "platform/flash/testing.h"

namespace testing_diag {

// The far end of the port.
struct Host {
    sio_open_type stream{};
    sio_line_callback line{};
    bool here = true;
    bool reads = true;
    unsigned refused_opens = 0;  // so many fail first
    unsigned opens = 0;
    std::string received;
    std::vector<dsm_item_type*> waiting;  // not read yet

    void take(dsm_item_type* packet) {
        std::string text(dsm_length_packet(packet), '\0');
        dsm_pullup_ext(&packet, text.data(), static_cast<std::uint32_t>(text.size()));
        dsm_free_packet(&packet);
        received += text;
    }
    void read_on() {
        reads = true;
        for (dsm_item_type* packet : std::exchange(waiting, {})) take(packet);
    }
    void connect(bool on) {
        here = on;
        if (line.function != nullptr) line.function(line.argument);
    }
    void send(std::string_view bytes) {
        dsm_item_type* packet = nullptr;
        dsm_pushdown_tail_ext(&packet, bytes.data(), static_cast<std::uint32_t>(bytes.size()),
                              stream.open_param->rx_pool);
        stream.rx_func(packet);
    }
};
inline Host host;

inline const sio_driver_ops kPort{
    .open =
        [](sio_open_type* record) {
            ++host.opens;
            if (host.refused_opens != 0) return static_cast<int>(host.refused_opens--);
            host.stream = *record;
            return 0;
        },
    .close = [](sio_port_id, sio_done_callback done) { done(); },
    .ioctl =
        [](sio_port_id, std::uint32_t command, void* parameter) {
            if (command == kSioDtrGet) *static_cast<std::uint8_t*>(parameter) = host.here;
            if (command == kSioDtrNotify) host.line = *static_cast<sio_line_callback*>(parameter);
            return 0;
        },
    .transmit =
        [](sio_port_id, dsm_item_type* packet) {
            if (host.reads) return host.take(packet);
            host.waiting.push_back(packet);
        },
    .flush_tx = [](sio_port_id, sio_done_callback done) { done(); },
    .port_id = kSioUart2,
};

// Runs the body as a thread beside the service, whose port is open.
inline void run(
    std::function<void()> body, std::function<void()> before = [] {}) {
    static testing_flash::Folder folder;
    testing_kernel::run([=] {
        testing_timer::start();
        npa_init();
        dsm_init();
        dog_init();
        before();
        testing_kernel::spawn("diag", 226, [] {
            diag::start();
            diag::serve();
        });
        testing_kernel::sleep_ms(100);
        sio_register_driver(&kPort);
        rdm_assign_port_ext(kRdmDiag, kRdmUart2, nullptr);
        testing_kernel::sleep_ms(100);
        body();
    });
}

// "7D 5D 01" to bytes and back.
inline std::string bytes(const char* hex) {
    std::string result;
    unsigned value;
    for (int used = 0; std::sscanf(hex, "%2x%n", &value, &used) == 1; hex += used) {
        result += static_cast<char>(value);
    }
    return result;
}
inline std::string hex(std::string_view data) {
    std::string result;
    for (const char c : data) {
        char text[4];
        std::snprintf(text, sizeof text, "%02X ", static_cast<unsigned char>(c));
        result += text;
    }
    if (!result.empty()) result.pop_back();
    return result;
}

// What the service answers within half a second.
inline std::string answer(const std::string& sent) {
    host.received.clear();
    host.send(sent);
    testing_kernel::sleep_ms(500);
    return host.received;
}

}  // namespace testing_diag
