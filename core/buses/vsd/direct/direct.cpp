#include "core/buses/vsd/direct/direct.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "core/buses/sio/byte_port.h"
#include "core/buses/vsd/vsd.h"

namespace {

// The modem names its AT channels by these indexes.
constexpr std::uint32_t kIndexes[kVsdDevices] = {6, 11, 7, 8, 9};

// What one port receives waits where the other one takes what it sends, so either side holds back
// the other when the queue is full.
struct Queue {
    static constexpr std::uint32_t kLimit = 8192;

    Queue() {
        dsm_queue_init(&bytes, kLimit, &packets);
        // The ports do not know that they share it.
        bytes.non_empty =
            bytes.gone_empty = [](dsm_watermark_type*, void*) { sio::byte_ports_changed(); };
    }

    dsm_watermark_type bytes{};
    q_type packets;
};

struct Joint {
    explicit Joint(std::uint32_t device)
        : device_stream(open(kSioVirtual + device, to_modem, to_device)),
          modem_stream(open(kSioModemAt[device], to_device, to_modem)) {
        sio_line_callback changed{[](void* joint) { static_cast<Joint*>(joint)->pass_on_dtr(); },
                                  this};
        sio_ioctl(device_stream, kSioDtrNotify, &changed);
    }

    void pass_on_dtr() const {
        std::uint8_t on = 0;
        sio_ioctl(device_stream, kSioDtrGet, &on);
        sio_ioctl(modem_stream, on != 0 ? kSioDtrOn : kSioDtrOff, nullptr);
    }

    static std::int16_t open(sio_port_id port, Queue& received, Queue& to_send) {
        sio_open_type record{.stream_mode = 4,
                             .rx_queue = &received.bytes,
                             .tx_queue = &to_send.bytes,
                             .port_id = port};
        return sio_open(&record);
    }

    Queue to_modem, to_device;
    std::int16_t device_stream, modem_stream;
};

std::array<Joint, kVsdDevices>& joints() {
    static std::array<Joint, kVsdDevices> all{Joint(0), Joint(1), Joint(2), Joint(3), Joint(4)};
    return all;
}

constexpr m2m_vsd_bridge kBridge = {
    .find_port =
        [](sio_port_id port, std::int16_t** stream) {
            *stream = &joints()[port - kSioVirtual].device_stream;
        },
    .save_stream = nullptr,
    .smd_to_index = [](sio_port_id port) -> std::uint32_t {
        const auto* channel = std::ranges::find(kSioModemAt, port);
        return channel == std::end(kSioModemAt) ? 0 : kIndexes[channel - kSioModemAt];
    },
    .index_to_smd = [](std::uint32_t index) -> sio_port_id {
        const auto* found = std::ranges::find(kIndexes, index);
        return found == std::end(kIndexes) ? 0 : kSioModemAt[found - kIndexes];
    },
};

}  // namespace

void m2m_vsd_join_modem() {
    joints();
    m2m_vsd_connect_bridge(kBridge);
}
