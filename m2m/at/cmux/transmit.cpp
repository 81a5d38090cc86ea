// From the channels' rings to the port. No frame is written unless all of it fits.
#include <algorithm>
#include <utility>

#include "core/kernel/time_counts.h"
#include "m2m/at/cmux/engine.h"
#include "m2m/serial/hw_asc.h"

namespace cmux {
namespace {

constexpr std::uint32_t cmuxn1 = 100;   // the most data in a frame
constexpr std::uint32_t kBudget = 120;  // and in a pass
constexpr std::uint32_t kRoomForStatus = 12;
// Data waits in its channel: what is in the port's queue comes before every other channel's answer,
// and a kilobyte takes a second at 9600 bit/s. The rest of the queue is the receiver's.
constexpr std::uint32_t kMostAhead = 1000;
// For the answer to a status. At 115200 bit/s a host that has missed its stop fills the channel in
// a third of a second.
constexpr std::uint64_t kFirstWait = 160 * kKronCountsPerMs, kLongestWait = 1024 * kFirstWait;

std::uint32_t turn = 1;

// Noise may take a status, or the answer to it, and then the host would wait for ever. Each wait is
// twice as long as the one before: noise may last for minutes, and some hosts answer none.
void await_answer(cmux_dlc& channel, bool is_repeated) {
    channel.answer_wait = is_repeated ? 2 * channel.answer_wait : kFirstWait;
    if (channel.answer_wait > kLongestWait) return;
    kron_timer_restart(channel.answer_timer, channel.answer_wait);
}

void send_changed_statuses() {
    for (cmux_dlc& channel : engine.data_channels()) {
        const bool has_changed = channel.status != channel.status_sent;
        const bool is_due = has_changed || channel.msc_pending;
        if (!channel.open || !is_due || !port_has_room(kRoomForStatus)) continue;
        await_answer(channel, !has_changed);
        send_status(channel);
    }
}

void report_if_empty(cmux_dlc& channel) {
    if (channel.to_send.used() != 0) return;
    if (std::exchange(channel.space_wanted, false)) channel.report(CMUX_SPACE);
    if (std::exchange(channel.completion_wanted, false)) channel.report(CMUX_COMPLETE);
}

// At most one frame; the number of data octets in it.
std::uint32_t serve(cmux_dlc& channel, std::uint32_t budget) {
    if (channel.is_blocked()) return 0;
    const std::uint32_t count =
        std::min({channel.to_send.used(), cmuxn1, budget, engine.MaxInfolen});
    if (count != 0) {
        if (!port_has_room(kHwAscQueueSize - kMostAhead)) return 0;
        std::array<std::uint8_t, cmuxn1> buffer;
        const auto data = std::span(buffer).first(count);
        channel.to_send.drop(channel.to_send.peek(data));
        send({address_of(channel.dlci), kUih, data});
    }
    report_if_empty(channel);
    return count;
}

// True: there may be more, for a pass with a new budget.
bool CMuxProcessTx() {
    send_changed_statuses();
    std::uint32_t budget = kBudget;
    for (std::uint32_t skipped = 0; skipped < kLastDlci;) {
        cmux_dlc& channel = engine.channels[turn];
        turn = turn % kLastDlci + 1;
        const std::uint32_t count = serve(channel, budget);
        budget -= count;
        if (count != 0 && (budget == 0 || channel.to_send.used() != 0)) return true;
        skipped = count == 0 ? skipped + 1 : 0;
    }
    return false;
}

}  // namespace

bool port_has_room(std::uint32_t octets) {
    if (HW_ASC_TxFreeSpace(engine.port) >= static_cast<int>(octets)) return true;
    HW_ASC_Write(engine.port, "", 0);  // tells when all has left
    return false;
}

bool has_room_for_answers() { return port_has_room(kLongestFrame); }

void send(const Frame& frame) {
    static std::array<std::uint8_t, kLongestFrame> buffer;
    const Bytes octets = encode(frame, buffer);
    HW_ASC_Tx(engine.port, octets.data(), octets.size());
}

void transmit() {
    while (CMuxProcessTx()) {
    }
}

}  // namespace cmux
