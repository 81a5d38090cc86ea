// For tests of serial ports: packets as text, and a stream with its queues.
#pragma once

#include <string>
#include <string_view>

#include "core/buses/sio/sio.h"

namespace sio::testing {

// The caller owns the result. Texts of up to 1024 bytes come from the small pool, which is the one
// the tests count, and longer ones from the large pool.
inline dsm_item_type* packet_of(std::string_view text) {
    dsm_item_type* packet = nullptr;
    dsm_pushdown_tail(&packet, text.data(), static_cast<std::uint32_t>(text.size()),
                      text.size() <= 1024 ? &dsm_small_pool : &dsm_large_pool);
    return packet;
}

// The pointer is passed by value, so the caller's own copy is stale afterwards. The length is read
// first because the pull-up takes the bytes out of the packet.
inline std::string text_of(dsm_item_type* packet) {  // and frees it
    std::string text(dsm_length_packet(packet), '\0');
    dsm_pullup_ext(&packet, text.data(), static_cast<std::uint32_t>(text.size()));
    dsm_free_packet(&packet);
    return text;
}

// Received data waits in the queue, or goes to `receive`. The queues end with the stream.
class QueuedStream {
  public:
    static constexpr std::uint32_t kLimit = 8192;

    // A refused open is not reported here: `id()` is then `SIO_NO_STREAM_ID`, and the queues still
    // have to be destroyed.
    explicit QueuedStream(sio_port_id port, sio_receive_callback receive = nullptr,
                          sio_open_param* parameters = nullptr) {
        dsm_queue_init(&in_, kLimit, &in_packets_);
        dsm_queue_init(&out_, 30720, &out_packets_);
        sio_open_type record{.stream_mode = 4,
                             .rx_queue = &in_,
                             .tx_queue = &out_,
                             .port_id = port,
                             .rx_func = receive,
                             .open_param = parameters};
        id_ = sio_open(&record);
    }
    QueuedStream(const QueuedStream&) = delete;
    QueuedStream& operator=(const QueuedStream&) = delete;
    ~QueuedStream() { close(); }

    std::int16_t id() const { return id_; }

    void close() {
        // A destroyed queue marks the stream as closed, so the destructor may follow an explicit
        // close.
        if (in_.queue == nullptr) return;
        // Has to come before the queues are destroyed, as the driver holds pointers to them while
        // the stream is open.
        sio_close(id_, nullptr);
        dsm_queue_destroy(&in_);
        dsm_queue_destroy(&out_);
    }

    std::string read() {
        std::string text;
        while (dsm_item_type* packet = dsm_dequeue(&in_)) text += text_of(packet);
        return text;
    }

  private:
    q_type in_packets_, out_packets_;
    dsm_watermark_type in_{}, out_{};
    std::int16_t id_;
};

}  // namespace sio::testing
