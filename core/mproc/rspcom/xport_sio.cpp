// Carries the link over the debug port. A task of its own serves it: a debugger that has to wait
// must not hold up the other serial ports.
#include "core/buses/sio/bit_rates.h"
#include "core/buses/sio/sio.h"
#include "core/debugtools/err.h"
#include "core/kernel/signals.h"
#include "core/kernel/start_thread.h"
#include "core/mproc/rspcom/link.h"
#include "core/mproc/rspcom/rspcom.h"
#include "core/services/msg/msg.h"

namespace {

constexpr std::uint32_t kQueueLimit = 4096;
constexpr std::uint16_t kPriority = 18;  // that of the debug server
constexpr std::uint32_t kStackSize = 4096;

// The reasons to wake the task: the line's state has changed, or bytes have come.
enum : std::uint32_t { kLine = 1, kData = 2 };
kron_signal_t changed;

std::int16_t stream = SIO_NO_STREAM_ID;
dsm_watermark_type in, out;
q_type in_packets, out_packets;

// Copies the bytes into a packet for the driver, so the caller may reuse its buffer at once. When
// the pool runs out midway, the part already built is freed and nothing is sent.
bool send(std::span<const std::uint8_t> bytes) {
    const auto length = static_cast<std::uint32_t>(bytes.size());
    dsm_item_type* packet = nullptr;
    if (dsm_pushdown_tail(&packet, bytes.data(), length, &dsm_large_pool) != length) {
        dsm_free_packet(&packet);
        MSG_ERROR("no memory for %u bytes", unsigned{length});
        return false;
    }
    sio_transmit(stream, packet);
    return true;
}

// Reads the line's present state, since several changes may have merged into one signal. If a
// debugger left and another came meanwhile, `connected` alone is enough: it resets the reader and
// the last packet too.
void serve_line() {
    std::uint8_t is_on = 0;
    sio_ioctl(stream, kSioDtrGet, &is_on);
    if (is_on != 0) return rspcom::connected(send);
    rspcom::disconnected();
}

// One signal may stand for several packets, so the queue is emptied each time. Cutting them into
// pieces of 256 bytes does no harm, as the link's reader carries its state from one call to the
// next.
void serve_data() {
    while (dsm_item_type* packet = dsm_dequeue(&in)) {
        std::uint8_t piece[256];
        while (const std::uint32_t count = dsm_pullup_ext(&packet, piece, sizeof piece)) {
            rspcom::received({piece, count});
        }
    }
}

void serve(void*) {
    for (;;) {
        const std::uint32_t bits = kron_signal_wait(&changed, kLine | kData, kSignalClear);
        // The line goes first: `connected` resets the reader, which would lose the start of a
        // packet if the new debugger's first bytes had been read before it.
        if ((bits & kLine) != 0) serve_line();
        if ((bits & kData) != 0) serve_data();
    }
}

void start_task() {
    kron_thread_t task;
    const int result = start_thread(&task, "rspcom", kPriority, kStackSize, serve);
    if (result != 0) ERR_FATAL("rspcom", __LINE__, result, 0, 0);
}

bool open_port() {
    dsm_queue_init(&in, kQueueLimit, &in_packets);
    dsm_queue_init(&out, kQueueLimit, &out_packets);
    // Runs wherever the driver enqueues, so it only wakes the task. It is set before the port
    // opens, so that no early packet goes unnoticed.
    in.each_enqueue = [](dsm_watermark_type*, void*) { kron_signal_set(&changed, kData); };
    sio_open_type record{.stream_mode = 4,
                         .rx_queue = &in,
                         .tx_queue = &out,
                         .rx_bitrate = kSioBitRateBest,
                         .tx_bitrate = kSioBitRateBest,
                         .port_id = kSioUart3};
    stream = sio_open(&record);
    return stream != SIO_NO_STREAM_ID;
}

}  // namespace

bool rspcom_has_port() { return stream != SIO_NO_STREAM_ID; }

void rspcom_xport_sio_init() {
    if (!kRspcomEnabled) return;
    // Must precede `open_port`, whose queue callback sets this signal. Without a port no task is
    // started, and `rspcom_send` keeps failing because no debugger ever connects.
    kron_signal_init(&changed);
    if (!open_port()) return;
    start_task();
    sio_line_callback line{[](void*) { kron_signal_set(&changed, kLine); }, nullptr};
    sio_ioctl(stream, kSioDtrNotify, &line);
}
