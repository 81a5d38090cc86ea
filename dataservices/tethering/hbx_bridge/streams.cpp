/*
 * Carries data and line states between ports for the bridges and the multiplexer's channels.
 * `Stream::open` creates the queue and hands it to the port, and `transmit` fills it through the
 * port. `close` gives up only the id, and the queue has to stay until the port reports that it is
 * done.
 */
#include <utility>

#include "core/buses/sio/bit_rates.h"
#include "dataservices/tethering/hbx_bridge/internal.h"

namespace hbx {
namespace {

constexpr std::uint32_t kLowBytes = 1024, kHighBytes = 6144, kHighControlBytes = 2048;
constexpr std::uint32_t kBothWays = 4;

}  // namespace

dsm_watermark_type* Queue::create(std::uint32_t index, const Calls& calls, bool for_control) {
    // This limit is what the queue can hold; the marks below only decide when the callbacks run.
    dsm_queue_init(&marks_, hbx_bridge_dne_wm_level, &packets_);
    marks_.low = kLowBytes;
    marks_.high = for_control ? kHighControlBytes : kHighBytes;
    marks_.low_water = calls.low;
    marks_.high_water = calls.high;
    marks_.non_empty = calls.non_empty;
    marks_.low_water_argument = marks_.high_water_argument = marks_.non_empty_argument =
        reinterpret_cast<void*>(index);
    return &marks_;
}

void Queue::destroy() {
    // The marks start zeroed, so a queue that was never created is left alone.
    if (marks_.queue != nullptr) dsm_queue_destroy(&marks_);
}

bool Stream::open(sio_open_type record, std::uint32_t index, const Queue::Calls& calls,
                  bool is_control) {
    record.stream_mode = kBothWays;
    record.rx_bitrate = record.tx_bitrate = kSioBitRateBest;
    record.tx_queue = to_send.create(index, calls, is_control);
    id = is_control ? sio_control_open(&record) : sio_open(&record);
    if (!is_open()) to_send.destroy();
    return is_open();
}

// The id is cleared before the port is told, so the stream already counts as closed when `done`
// runs.
void Stream::close(sio_done_callback done) { sio_close(std::exchange(id, SIO_NO_STREAM_ID), done); }

// A chain costs the port one turn, its items one each. But the queue would drop all of a chain that
// is too long for it, and a control stream would take it for one message.
void Stream::transmit(dsm_item_type* chain, bool is_control) {
    // With a limit of 30'720 and 30'000 bytes waiting, a chain of 1'000 goes item by item, and
    // what still fits is kept.
    if (is_open() && !is_control &&
        to_send.bytes() + dsm_length_packet(chain) <= hbx_bridge_dne_wm_level) {
        return sio_transmit(id, chain);
    }
    while (dsm_item_type* item = chain) {
        chain = std::exchange(item->pkt_ptr, nullptr);
        sio_transmit(id, item);
    }
}

void Stream::command(sio_command command) const {
    std::uint32_t argument = 1;
    sio_ioctl(id, command, &argument);
}

void Stream::watch(sio_command notify, void (*changed)(void*), std::uint32_t argument) const {
    sio_line_callback callback{changed, reinterpret_cast<void*>(argument)};
    sio_ioctl(id, notify, &callback);
}

void Stream::copy_line(const Line& line, const Stream& to) const {
    std::uint8_t on = 0;
    // If the state cannot be read, the other stream's line stays as it is.
    if (sio_ioctl(id, line.get, &on) == 0) to.command(on != 0 ? line.on : line.off);
}

void hbx_bridge_change_dtr(bool on, const Stream& stream) {
    stream.command(on ? kSioDtrOn : kSioDtrOff);
}

}  // namespace hbx
