// For tests of the network function: the user of its port, and an IP stack that can echo.
#pragma once

#include <deque>

#include "core/wiredconnectivity/hsusb/start/testing.h"
#include "platform/usb/testing.h"

namespace testing_usb {

inline const Start kLocalMode = {.items = {{"device_composition", "\x83"}}};

struct NetworkPort {
    NetworkPort() {
        dsm_queue_init(&outgoing, 100'000, &outgoing_packets);
        dsm_queue_init(&incoming, 1'000'000, &incoming_packets);
    }
    ~NetworkPort() {
        sio_control_close(stream, nullptr);
        sleep_ms(30);
        dsm_queue_destroy(&outgoing);
        dsm_queue_destroy(&incoming);
    }
    bool open() {
        stream = sio_control_open(&record);
        sleep_ms(50);
        return stream != SIO_NO_STREAM_ID;
    }

    dsm_watermark_type outgoing{}, incoming{};
    q_type outgoing_packets{}, incoming_packets{};
    sio_open_type record = {.stream_mode = 4,
                            .rx_queue = &incoming,
                            .tx_queue = &outgoing,
                            .rx_bitrate = 0x7FFE,
                            .tx_bitrate = 0x7FFE,
                            .port_id = 775};
    std::int16_t stream = SIO_NO_STREAM_ID;
};

// It sends each frame back from the buffer in which it came, unless it keeps them.
struct EchoingStack {
    static void start() {
        hsu_al_ecm_usb_iNiche_cb_reg(receive, &receive_done, &transmit, release);
    }

    static void receive(void* frame, std::uint32_t length) {
        keeps ? kept.push_back(frame) : transmit(frame, frame, length);
    }
    static void release(void* packet) {
        ++released;
        receive_done(packet);
    }

    static inline void (*receive_done)(void* frame);
    static inline void (*transmit)(void* data, void* packet, std::uint32_t length);
    static inline bool keeps = false;
    static inline std::deque<void*> kept;
    static inline unsigned released = 0;
};

}  // namespace testing_usb
