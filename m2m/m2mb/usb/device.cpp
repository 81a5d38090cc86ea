/*
 * Moves bytes between a user and one serial port of the driver. Packets that arrive are parked in
 * a queue and read out as a plain byte stream; bytes to send are packed into pool items and handed
 * to the driver, with `outgoing_` as its queue. A successful open must come before the other
 * calls, and close gives back what was not read.
 */
#include "m2m/m2mb/usb/device.h"

#include <algorithm>

#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/serial/serial.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_usb", TC_USB);

namespace usb_family {
namespace {

constexpr std::uint32_t kQueueBytes = 1024;
static_assert(kQueueBytes <= hsu::kSerialItemSize, "one item holds all that waits");

}  // namespace

bool Device::open(sio_port_id port, sio_receive_callback received, void (*has_room)()) {
    if (is_open_) return false;
    has_room_ = has_room;
    dsm_queue_init(&outgoing_, kQueueBytes, &outgoing_packets_);
    outgoing_.low = 1;
    outgoing_.high = kQueueBytes - 1;
    outgoing_.high_water = [](dsm_watermark_type*, void*) { TRACE(DEBUG, "hi_WM_hit"); };
    outgoing_.low_water = [](dsm_watermark_type*, void* self) {
        TRACE(DEBUG, "low_WM_hit");
        static_cast<Device*>(self)->has_room_();
    };
    outgoing_.low_water_argument = this;
    record_ = {.stream_id = 1,
               .stream_type = 2,
               .stream_mode = 4,
               .tx_queue = &outgoing_,
               .port_id = port,
               .rx_func = received};
    is_open_ = hsu_al_ser_open(&record_) == kHsuOpened;
    if (is_open_) {
        q_init(&incoming_);
    } else {
        // Undone so that a later open can start afresh.
        dsm_queue_destroy(&outgoing_);
    }
    return is_open_;
}

void Device::close() {
    hsu_al_ser_close(record_.port_id, nullptr);
    while (take_next()) dsm_free_packet(&current_);
    held_ = 0;
    q_destroy(&incoming_);
    dsm_queue_destroy(&outgoing_);
    // Last, since closing waits without the lock: an open that comes meanwhile must still be
    // refused.
    is_open_ = false;
}

void Device::hold(dsm_item_type* chain) {
    held_ += dsm_length_packet(chain);
    q_put(&incoming_, q_link(chain, &chain->link));
}

bool Device::take_next() {
    if (current_ == nullptr) current_ = static_cast<dsm_item_type*>(q_get(&incoming_));
    return current_ != nullptr;
}

// Packet borders vanish: with "abc" and "de" held, a read of 2 gives "ab" and leaves "c" in
// `current_`, and a read of 8 then gives "cde". `held_` goes from 5 to 3 to 0.
std::uint32_t Device::read(std::span<std::uint8_t> to) {
    std::uint32_t count = 0;
    while (count < to.size() && take_next()) {
        count += dsm_pullup_ext(&current_, &to[count], to.size() - count);
    }
    held_ -= count;
    return count;
}

std::span<const std::uint8_t> Device::send(std::span<const std::uint8_t> data) {
    while (!data.empty()) {
        const auto piece = data.first(std::min(data.size(), hsu::kSerialItemSize));
        if (!send_piece(piece)) break;
        data = data.subspan(piece.size());
    }
    return data;
}

// A piece joins the item that waits in the queue. With an item each, short lines that nobody reads
// would empty the pool that all ports share.
bool Device::send_piece(std::span<const std::uint8_t> piece) {
    const bool may_wait = hsu_al_ser_has_host(record_.port_id);
    // With 1020 bytes waiting, 4 more fit and 5 do not. What fits here also fits into the waiting
    // item, because an item holds at least kQueueBytes.
    const bool fits = outgoing_.current + piece.size() <= kQueueBytes;
    if (!fits && may_wait) return false;
    dsm_item_type* item = fits && outgoing_.current != 0 ? dsm_dequeue(&outgoing_)
                                                         : dsm_new_buffer(&hsu::serial_pool);
    // Without a host the piece counts as sent though it is dropped, so that the caller does not
    // wait for a reader who is not there.
    if (item == nullptr) return !may_wait;
    std::ranges::copy(piece, item->data_ptr + item->used);
    item->used += piece.size();
    hsu_al_ser_transmit(record_.port_id, item);
    return true;
}

}  // namespace usb_family
