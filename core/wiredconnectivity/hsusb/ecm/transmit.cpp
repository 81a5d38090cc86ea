// The frames in hand are one queue, oldest first: those that the core has, and behind them those
// that wait for the function to be enabled or for the bus to resume.
#include <algorithm>

#include "core/kernel/memory/memory.h"
#include "core/wiredconnectivity/hsusb/ecm/instance.h"
#include "core/wiredconnectivity/hsusb/os/timers.h"

namespace hsu::ecm {
namespace {

constexpr std::uint32_t kLongestFrame = 0x4000;
constexpr std::uint32_t kLookAgainMs = 50;
constexpr std::uint32_t kDropsALine = 5;

struct Frame {
    void* packet;  // the stack's, or the multiplexer's descriptor
    void* data;
    std::uint32_t length;
};

// Places below in_flight are with the core, those from in_flight up to in_hand wait. With 1 in
// flight and 4 in hand, places 1 to 3 wait.
std::array<Frame, 5> frames;
std::size_t in_hand = 0;
std::size_t in_flight = 0;
hsu_timer tx_complete_timer;

void hand_back(const Frame& frame) {
    if (g.is_local()) return g.local_release(frame.packet);
    bam_dmux_rx_done(g.modem, frame.packet, 0, frame.data);
}

void drop(const Frame& frame) {
    ++g.statistics.dropped;
    hand_back(frame);
}

// Closes the gap, so the order stays. Whoever takes a frame that the core had must lower in_flight
// as well.
Frame take(std::size_t index) {
    const Frame frame = frames[index];
    std::shift_left(frames.begin() + index, frames.end(), 1);
    --in_hand;
    return frame;
}

// A running timer is left alone; otherwise a steady stream of dropped frames would put it off
// again and again.
void start_timer() {
    if (!hsu_timer_is_running(tx_complete_timer)) hsu_timer_set(&tx_complete_timer, kLookAgainMs);
}

void stop_timer() {
    if (hsu_timer_is_running(tx_complete_timer)) hsu_timer_cancel(&tx_complete_timer);
}

void hsu_al_ecm_handle_tx_complete(void*) {
    if (!g.is_enabled) return;
    cdc_handle_tx_completion(g.function);
    // On a suspended bus nothing completes.
    const bool is_awake = core_get_device_state(kPrimaryCore) == usb_device_state::kConfigured;
    if (in_hand == frames.size() && g.takes_frames && is_awake) start_timer();
}

// False: the bus is suspended.
bool hsu_al_ecm_write(const Frame& frame) {
    ECM_LOG("%s, pkt_cnt %u ", ++g.statistics.writes);
    const int result = cdc_write_multiple(g.function, &frame.data, &frame.length, 1, 0);
    if (result == kUsbSuspended) return false;
    HSU_ASSERT(result == kUsbOk);
    g.statistics.sent_bytes += frame.length;
    // The count goes up before completions are handled, as hsu_al_ecm_tx_done asserts that no more
    // frames come back than are in flight.
    ECM_LOG("%s, pending_len %u ", ++in_flight);
    g.statistics.most_in_flight = std::max(g.statistics.most_in_flight, in_flight);
    cdc_handle_tx_completion(g.function);
    return true;
}

// The first frame that waits. False: it must go on waiting.
bool hsu_al_ecm_send_tx_buffer() {
    const Frame frame = frames[in_flight];
    // A dropped frame also returns true, so that the next one gets its turn. 0x4000 bytes still
    // pass, 0x4001 do not.
    if (frame.length == 0 || frame.length > kLongestFrame) {
        ECM_LOG("%s, dropping the packet, Len = %u", frame.length);
        drop(take(in_flight));
        return true;
    }
    // Writes what the processor still holds in its data cache to memory, where the controller
    // reads it.
    if (g.is_local()) {
        kron_mem_cache_clean(frame.data, frame.length, CacheOperation::kClean, Cache::kData);
    }
    if (kron_lookup_physaddr(frame.data) != 0) return hsu_al_ecm_write(frame);
    HSU_LOG(kFailures, "%s, Error: Addr passed by Hbx layer is not mapped");
    drop(take(in_flight));
    return true;
}

}  // namespace

void init_transmitting() {
    tx_complete_timer =
        hsu_timer_init(kTxCompleteTimer, kHsuTimerLocked, hsu_al_ecm_handle_tx_complete, nullptr);
}

void hsu_al_ecm_tx_data(void* packet, void* data, std::uint32_t length) {
    const GiantLock lock;
    const Frame frame = {packet, data, length};
    if (data == nullptr) ECM_LOG("%s, tx buffer is NULL");
    // Being configured but not enabled is no reason to drop: the frame is queued and waits.
    if (data == nullptr || !g.is_configured()) return drop(frame);
    if (in_hand == frames.size()) {
        // The total, which also holds the drops of the other direction, is tested before this drop
        // is added: 0, 5 and 10 give a line, 1 to 4 do not.
        if (g.statistics.dropped % kDropsALine == 0) ECM_LOG("%s, DL No free rb, dropping packet ");
        drop(frame);
        return start_timer();
    }
    ECM_LOG("%s, rb to send 0x%X, len %u", &frames[in_hand], length);
    frames[in_hand++] = frame;
    send_waiting_frames();
}

void hsu_al_ecm_tx_done(std::span<const cdc_completion> writes) {
    HSU_ASSERT(writes.size() <= in_flight);
    bool has_failed = false;
    for (const cdc_completion& write : writes) {
        HSU_ASSERT(write.status >= kCdcError && write.status <= kCdcCancelled);
        if (write.status == kCdcDone) ECM_LOG("%s, CDC_TRANSFER_OK 0x%X ", write.buffer);
        if (write.status == kCdcError) ++g.statistics.transmit_errors;
        has_failed |= write.status != kCdcDone;
        // Completions are taken to come in the order of the writes, so each belongs to the oldest
        // frame. The buffer address is not compared.
        --in_flight;
        hand_back(take(0));
    }
    if (has_failed) ECM_LOG("%s, Tx ERR/CNCL");
    stop_timer();
}

// Each round puts one more frame in flight or removes one from the queue, so the loop ends. A
// suspended bus ends it early and leaves the frame in its place.
void send_waiting_frames() {
    while (g.is_enabled && in_flight < in_hand && hsu_al_ecm_send_tx_buffer()) continue;
}

// Later frames move down into the place that is emptied, so the same index is taken until none
// waits. Frames that the core has stay until hsu_al_ecm_tx_done.
void hand_back_waiting_frames() {
    while (in_flight < in_hand) drop(take(in_flight));
    stop_timer();
}

}  // namespace hsu::ecm
