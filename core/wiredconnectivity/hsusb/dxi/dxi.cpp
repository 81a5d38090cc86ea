/*
 * Gives a module one packet channel over serial port 0x204. What the host sends arrives in
 * `on_received`, waits in `held` and is collected by `read_packet`; `write_packet` copies the
 * module's bytes into an item of the outgoing pool and hands it to the serial layer. The module
 * must open the channel first and then set the callback for received data, as packets that come
 * without one are dropped. Reading, writing and setting callbacks go ahead only if the caller owns
 * the channel.
 */
#include "core/wiredconnectivity/hsusb/dxi/dxi.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "core/kernel/dxi/block.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/dxi/dxi_usb.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/serial/serial.h"

namespace {

using namespace dxi::arguments;
using hsu::GiantLock;

constexpr sio_port_id kPort = 0x204;
constexpr std::uint32_t kPackets = 16;
constexpr std::uint32_t kLowMark = 8192;
constexpr std::uint32_t kHighMark = 15360;
constexpr std::uint32_t kMostBytes = 16384;
constexpr std::uint32_t kFirstCallbackId = 67;  // plus the type
static_assert(kDxiUsbLongestPacket == hsu::kSerialItemSize);

// The channel has pools of its own: with the serial ports' one, a module that does not read, or
// writes to a host that does not, would stop the AT ports.
struct Pool {
    dsm_pool_mgmt_type items;
    alignas(64) std::uint8_t area[kPackets * (kDxiUsbLongestPacket + 68) + 31];

    void init() { dsm_init_pool(&items, area, sizeof area, kDxiUsbLongestPacket, 0, 0); }
};

// Under the giant lock.
struct {
    bool has_pools;
    Pool incoming, outgoing;

    bool is_open;  // until its close is over
    // Handed to the serial port as its transmit queue, so it must outlive the open port.
    dsm_watermark_type to_send;
    q_type to_send_packets;
    q_type held;
    std::array<void (*)(), 2> callbacks;  // by type
} g;

void drop_held() {
    while (auto* chain = static_cast<dsm_item_type*>(q_get(&g.held))) dsm_free_packet(&chain);
}

void on_received(dsm_item_type* chain) {
    if (chain == nullptr) return HSU_LOG(kFailures, "%s, received NULL DSM");
    const GiantLock lock;
    if (g.callbacks[kDxiUsbReceived] == nullptr) {
        HSU_LOG(kData, "%s, dxi_app_cb_func not registered, dropping the DSM");
        return dsm_free_packet(&chain);
    }
    // Queued before the callback runs, so the module can already read it from there.
    q_put(&g.held, q_link(chain, &chain->link));
    g.callbacks[kDxiUsbReceived]();
}

void on_dtr_change(void*) {
    std::uint8_t dtr = 0;
    hsu_al_ser_ioctl(kPort, kSioDtrGet, &dtr);
    // Only a drop of DTR counts as a disconnect. What is still held is discarded before the module
    // hears of it, so a read made in answer does not return packets from before the drop.
    if (dtr != 0) return;
    HSU_LOG(kData, "%s, disconnect event");
    drop_held();
    if (const auto tell = g.callbacks[kDxiUsbDisconnected]) tell();
}

// Also called by `open_channel` with the lock held, so `GiantLock` must allow its holder to take
// it again.
void close_channel(std::uint32_t) {
    const GiantLock lock;
    // Cleared first, so that a packet arriving while the port closes is freed and the module is
    // not called.
    g.callbacks = {};
    hsu_al_ser_close(kPort, nullptr);
    drop_held();
    dsm_queue_destroy(&g.to_send);
    g.is_open = false;
}

constexpr dxi::Owned kChannel{close_channel};

// Holds the giant lock, when the channel is the caller's. The caller may be stopped, and its
// channel closed, while it waits for the lock. Without a channel there may be no lock yet.
class OwnChannel {
  public:
    OwnChannel() {
        if (!kChannel.is_own(kPort)) return;
        lock_.emplace();
        if (!kChannel.is_own(kPort)) lock_.reset();
    }
    explicit operator bool() const { return lock_.has_value(); }

  private:
    std::optional<GiantLock> lock_;
};

void prepare_queues() {
    // The pools and `held` are set up by the first opening only. The watermark is destroyed by
    // each close and has to be rebuilt each time.
    if (!std::exchange(g.has_pools, true)) {
        g.incoming.init();
        g.outgoing.init();
        q_init(&g.held);
    }
    g.to_send = {};
    dsm_queue_init(&g.to_send, kMostBytes, &g.to_send_packets);
    g.to_send.low = kLowMark;
    g.to_send.high = kHighMark;
    g.to_send.packet_limit = kPackets;
    g.to_send.low_water = [](dsm_watermark_type*, void*) { HSU_LOG(kData, "%s, low_WM_hit"); };
    g.to_send.high_water = [](dsm_watermark_type*, void*) { HSU_LOG(kData, "%s, hi_WM_hit"); };
}

int open_channel() {
    // This test comes before the lock, which may not exist until the stack has started.
    if (!hsu::stack_is_started()) return dxi::kFailed;
    const GiantLock lock;
    if (g.is_open) {
        HSU_LOG(kFailures, "%s, ser3_channel_already_open");
        return kDxiUsbAlreadyOpen;
    }
    prepare_queues();
    sio_open_param parameters = {.rx_pool = &g.incoming.items};
    sio_open_type record = {.stream_id = 1,
                            .tx_queue = &g.to_send,
                            .port_id = kPort,
                            .rx_func = on_received,
                            .open_param = &parameters};
    if (hsu_al_ser_open(&record) != kHsuOpened) {
        HSU_LOG(kFailures, "%s, ser open failed");
        dsm_queue_destroy(&g.to_send);
        return dxi::kFailed;
    }
    g.is_open = true;
    // Without a recorded owner no caller could use the channel, yet it would block later openings,
    // so the whole opening is undone.
    if (!kChannel.adopt(kPort)) {
        close_channel(kPort);
        return dxi::kFailed;
    }
    sio_line_callback notice = {on_dtr_change, nullptr};
    hsu_al_ser_ioctl(kPort, kSioDtrNotify, &notice);
    return 0;
}

int read_packet(void* const* place, std::uint16_t size) {
    const OwnChannel channel;
    if (!channel) {
        HSU_LOG(kFailures, "%s, User called read without opening the channel");
        return kDxiUsbNotOpen;
    }
    // That nothing is held is reported before the buffer is looked at, so a null `place` then
    // still gives `kDxiUsbNoData`.
    auto* chain = static_cast<dsm_item_type*>(q_cnt(&g.held) != 0 ? q_check(&g.held) : nullptr);
    if (chain == nullptr) {
        HSU_LOG(kData, "%s, no_data");
        return kDxiUsbNoData;
    }
    void* buffer = nullptr;
    if (place != nullptr && !dxi_copy_from_module(buffer, place)) return dxi::kFailed;
    // A buffer that is too short leaves the packet at the head of the queue: with 100 bytes held
    // and a size of 64, the module can try again with more room.
    if (buffer == nullptr || size < chain->used) return kDxiUsbBadParameter;
    const bool may_copy = dxi_module_may_write(buffer, chain->used);
    if (may_copy) {
        std::copy_n(chain->data_ptr, chain->used, static_cast<std::uint8_t*>(buffer));
    } else {
        HSU_LOG(kFailures, "%s, unable to send data to user %d bytes", chain->used);
    }
    // Removed even if the copy was refused, so a buffer that the module may not write costs it the
    // packet.
    q_get(&g.held);
    dsm_free_packet(&chain);
    return may_copy ? 0 : dxi::kFailed;
}

int write_packet(const std::uint8_t* data, std::uint16_t size) {
    const OwnChannel channel;
    if (!channel) {
        HSU_LOG(kFailures, "%s, User called write without opening the channel");
        return kDxiUsbNotOpen;
    }
    if (data == nullptr) return kDxiUsbBadParameter;
    // The pool is tested before an item is taken below. An empty write also gets `kDxiUsbNoRoom`
    // when the pool is exhausted, as its own test comes later.
    if (size > kDxiUsbLongestPacket || g.outgoing.items.free_count == 0) return kDxiUsbNoRoom;
    if (!dxi_module_may_read(data, size)) {
        HSU_LOG(kFailures, "%s, unable to copy data from user %d bytes", size);
        return dxi::kFailed;
    }
    if (size == 0) return 0;
    dsm_item_type* item = dsm_new_buffer(&g.outgoing.items);
    std::copy_n(data, size, item->data_ptr);
    item->used = size;
    // From here on the serial layer has the item; it is neither touched nor freed here.
    hsu_al_ser_transmit(kPort, item);
    return 0;
}

int set_callback(std::uint8_t type, std::uint32_t function, std::uint32_t dispatcher) {
    const bool is_known = type < g.callbacks.size();
    // The check gets the address of `function`, and what it leaves there is what is stored. Type 0
    // is checked with id 67, type 1 with 68.
    if (is_known && !dxi_module_callable(&function, kFirstCallbackId + type, dispatcher)) {
        return dxi::kFailed;
    }
    const OwnChannel channel;
    if (!channel) {
        HSU_LOG(kFailures, "%s, User called ioctl without opening the channel");
        return kDxiUsbNotOpen;
    }
    // Reported only now, so that a caller without a channel hears `kDxiUsbNotOpen` even for an
    // unknown type.
    if (!is_known) return kDxiUsbBadParameter;
    g.callbacks[type] = reinterpret_cast<void (*)()>(function);
    return 0;
}

// The functions check their pointers themselves: the answer depends on what is held.
constexpr dxi::Row kRows[] = {
    dxi::row<open_channel>(kDxiUsbOpen),
    dxi::row<read_packet>(kDxiUsbRead, opaque, value),
    dxi::row<write_packet>(kDxiUsbWrite, opaque, value),
    dxi::row<set_callback>(kDxiUsbIoctl, value, value, value),
};
constexpr dxi::Block kBlock{.rows = kRows};

}  // namespace

const kron_dxi_handler dxi_usb_request = dxi::handler<kBlock>;
