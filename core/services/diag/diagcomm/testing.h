// For tests of what goes over the service's serial port: its far end.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/buses/sio/testing.h"
#include "core/memory/dsm/dsm.h"

namespace testing_diagcomm {

struct Host {
    sio_open_type stream{};
    sio_line_callback line{};
    bool here = true;
    bool reads = true;
    unsigned refused_opens = 0;  // so many fail first
    unsigned opens = 0;
    std::string calls;  // of the port, a request by its number
    std::string received;
    std::vector<dsm_item_type*> waiting;  // not read yet

    void take(dsm_item_type* packet) { received += sio::testing::text_of(packet); }
    void read_one() {
        take(waiting.front());
        waiting.erase(waiting.begin());
    }
    void read_on() {
        reads = true;
        while (!waiting.empty()) read_one();
    }
    void connect(bool on) {
        here = on;
        if (line.function != nullptr) line.function(line.argument);
    }
    void send(std::string_view bytes) {
        dsm_pool_mgmt_type* pool = stream.open_param->rx_pool;
        dsm_item_type* packet = bytes.empty() ? dsm_new_buffer(pool) : nullptr;
        dsm_pushdown_tail_ext(&packet, bytes.data(), static_cast<std::uint32_t>(bytes.size()),
                              pool);
        stream.rx_func(packet);
    }
};
inline Host host;

inline const sio_driver_ops kPort{
    .open =
        [](sio_open_type* record) {
            host.calls += "open ";
            ++host.opens;
            if (host.refused_opens != 0) return static_cast<int>(host.refused_opens--);
            host.stream = *record;
            return 0;
        },
    .close = [](sio_port_id, sio_done_callback) { host.calls += "close "; },
    .ioctl =
        [](sio_port_id, std::uint32_t command, void* parameter) {
            host.calls += std::to_string(command) + ' ';
            if (command == kSioDtrGetNow) *static_cast<std::uint8_t*>(parameter) = host.here;
            if (command == kSioDtrNotify) host.line = *static_cast<sio_line_callback*>(parameter);
            return 0;
        },
    .transmit =
        [](sio_port_id, dsm_item_type* packet) {
            if (host.reads) return host.take(packet);
            host.waiting.push_back(packet);
        },
    .flush_tx = [](sio_port_id, sio_done_callback done) { host.calls += "flush ", done(); },
    .port_id = kSioUart2,
};

}  // namespace testing_diagcomm
