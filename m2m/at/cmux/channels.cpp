// A channel as its user sees it: a ring each way, settings and lines.
#include <algorithm>
#include <type_traits>
#include <utility>

#include "m2m/at/cmux/engine.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/serial/hw_asc.h"

// Gives the users of a multiplexer channel their side of its two rings, its settings and its
// lines. Outgoing bytes go through CMux_Tx into `to_send`, and `request_pass` then asks the engine
// to send them; CMUX_QueueIn puts the host's bytes into `received`, where CMux_Rx fetches them.
// Functions that take a channel number reach the channel through `with_channel`, which checks the
// number. Flags such as `receive_armed` and `space_wanted` hold which event the user is still
// owed, and the fill of `received` switches RTR.
TRACE_SOURCE("cmux", TC_ATI);

namespace {

using cmux::cmux_dlc;
using cmux::engine;

constexpr int kRefused = -1;
constexpr std::uint32_t kRatherFull = 409;  // a fifth of the transmit ring

// What `use` makes of the channel; 0 when that is nothing.
template <typename Use>
int with_channel(std::uint32_t dlci, Use use, const char* caller = __builtin_FUNCTION(),
                 int line = __builtin_LINE()) {
    // `caller` and `line` get their defaults where `with_channel` is called, so the trace names
    // the public function that was given the wrong number.
    if (dlci > cmux::kLastDlci) {
        TRACE(ERROR, "Fun:[%s] Line:%d iDLCI out of range \n", caller, line);
        return kRefused;
    }
    cmux_dlc& channel = engine.channels[dlci];
    if constexpr (std::is_void_v<decltype(use(channel))>) {
        use(channel);
        return 0;
    } else {
        return static_cast<int>(use(channel));
    }
}

int refuse_null(const char* caller = __builtin_FUNCTION(), int line = __builtin_LINE()) {
    TRACE(ERROR, "Fun:[%s] Line:%d Value Null \n", caller, line);
    return kRefused;
}

std::uint32_t pending(const cmux_dlc& channel) { return channel.open ? channel.to_send.used() : 0; }
// One byte of the ring stays free, as `queue_out` writes no more than this. A closed channel
// reports a whole ring of room because it swallows what it is given.
std::uint32_t room(const cmux_dlc& channel) {
    return channel.open ? channel.to_send.room() - 1 : cmux::kTransmitRing;
}

std::uint32_t queue_out(cmux_dlc& channel, cmux::Bytes data, bool completion) {
    if (!channel.open) return data.size();
    const std::uint32_t available = room(channel);
    const std::uint32_t count = channel.to_send.write(data.first(std::min(data.size(), available)));
    // Both flags are only ever set here, so a later call cannot withdraw an event that an earlier
    // one asked for. 410 bytes waiting are enough for CMUX_SPACE; 409 are not.
    channel.space_wanted |= channel.always_reports_space || pending(channel) > kRatherFull;
    channel.completion_wanted |= completion;
    if (count < data.size()) {
        TRACE(DEBUG,
              "Buflen>avail&setTxsentindication true:[%s] Line:%d [%d] avail:%d bufferlen:%d\n",
              "CMux_Tx", __LINE__, int(channel.dlci), int(available), int(data.size()));
    }
    cmux::request_pass();
    return count;
}

void set_line(cmux_dlc& channel, std::uint8_t bit, std::uint32_t state) {
    if (state == 1) channel.status |= bit;
    if (state == 0) channel.status &= ~bit;
}

std::uint32_t take_out(cmux_dlc& channel, std::span<std::uint8_t> to) {
    const std::uint32_t count = channel.received.peek(to);
    channel.received.drop(count);
    const std::uint32_t held = channel.received.used();
    // An empty ring makes the next data worth a CMUX_RECEIVED again. RTR returns only at the low
    // water mark: an AT channel stops its host at 4095 bytes and calls it back at 1638, so the
    // status does not flicker around one level.
    if (held == 0) channel.receive_armed = true;
    if (held <= channel.low_water && (channel.status & cmux::kRtr) == 0) {
        channel.status |= cmux::kRtr;
        cmux::request_pass();
    }
    return count;
}

}  // namespace

void cmux::CMUX_QueueIn(cmux_dlc& channel, Bytes data) {
    if (!channel.open || channel.indication == nullptr) return;
    // What exceeds the capacity is cut off here, before the search below, so a character among the
    // lost bytes is not reported.
    data = data.first(std::min(data.size(), channel.capacity - channel.received.used()));
    channel.received.write(data);
    const std::uint32_t held = channel.received.used();
    if (held >= channel.high_water) channel.status &= ~kRtr;
    if (channel.online) {
        channel.character_seen |= std::ranges::find(data, channel.character) != data.end();
    }
    // The flag is cleared before the report. If the indication empties the ring with CMux_Rx, that
    // arms it again, and clearing it afterwards would lose the next event.
    if (std::exchange(channel.receive_armed, false)) channel.report(CMUX_RECEIVED, held);
    if (channel.detects_character && std::exchange(channel.character_seen, false)) {
        channel.report(CMUX_CHARACTER);
    }
}

// A null indication also stops reception: CMUX_QueueIn then drops the data instead of storing it.
int CMux_SetIndicationFunction(std::uint32_t dlci, CMUX_INDICATION indication) {
    return with_channel(dlci, [=](cmux_dlc& channel) { channel.indication = indication; });
}

int CMux_SetInitFunction(std::uint32_t dlci, VSD_INIT init) {
    return with_channel(dlci, [=](cmux_dlc& channel) { channel.init = init; });
}

int CMux_SetVirtualPort(std::uint32_t dlci, std::uint32_t user_port) {
    return with_channel(dlci, [=](cmux_dlc& channel) { channel.user_port = user_port; });
}

int CMux_Tx(std::uint32_t dlci, const void* data, std::uint32_t length, bool completion) {
    if (data == nullptr) return refuse_null();
    const cmux::Bytes bytes(static_cast<const std::uint8_t*>(data), length);
    return with_channel(dlci,
                        [=](cmux_dlc& channel) { return queue_out(channel, bytes, completion); });
}

int CMux_TxQue(std::uint32_t dlci) { return with_channel(dlci, room); }

int CMux_TxQuePending(std::uint32_t dlci) { return with_channel(dlci, pending); }

int CMUX_TxFlushed(std::uint32_t dlci) {
    return with_channel(dlci, [](cmux_dlc& channel) {
        // Asking while bytes are pending is itself the order for CMUX_SPACE, so a user can wait
        // for the event after a 0. A closed channel counts as flushed.
        channel.space_wanted |= pending(channel) != 0;
        return pending(channel) == 0;
    });
}

int CMUX_TxFlowBlocked(std::uint32_t dlci) {
    return with_channel(dlci, [](const cmux_dlc& channel) { return channel.is_blocked(); });
}

int CMUX_NeedAttention() { return std::ranges::any_of(engine.data_channels(), pending); }

int CMux_Rx(std::uint32_t dlci, void* buffer, std::uint32_t length) {
    if (buffer == nullptr || dlci == 0) return refuse_null();  // the control channel has no ring
    const std::span to(static_cast<std::uint8_t*>(buffer), length);
    return with_channel(dlci, [=](cmux_dlc& channel) { return take_out(channel, to); });
}

int CMux_RxQue(std::uint32_t dlci) {
    return with_channel(dlci, [](cmux_dlc& channel) {
        // Finding the ring empty arms CMUX_RECEIVED just as reading it empty does.
        channel.receive_armed |= channel.received.used() == 0;
        return channel.received.used();
    });
}

int CMux_ConfigProgram(std::uint32_t dlci, std::uint32_t, std::uint32_t flow,
                       bool always_report_space) {
    return with_channel(dlci, [=](cmux_dlc& channel) {
        // This takes effect even when `flow` leaves the rest as it is. A pass is needed after a
        // change of `heeds_host`, since bytes held back by the host's status may now go.
        channel.always_reports_space = always_report_space;
        if (flow == HW_ASC_FLOW_KEEP) return;
        channel.heeds_host = flow != HW_ASC_FLOW_NONE;
        cmux::request_pass();
    });
}

int CMUX_SetParameters(std::uint32_t dlci, std::uint32_t break_mode, std::uint32_t escape) {
    constexpr std::uint32_t kLastBreakMode = 2, kKeepEscape = 255;
    return with_channel(dlci, [=](cmux_dlc& channel) {
        if (escape < kKeepEscape) channel.escape = static_cast<std::uint8_t>(escape);
        if (break_mode <= kLastBreakMode) channel.escapes_on_break = break_mode == 0;
    });
}

int CMUX_SetFOC(std::uint32_t dlci, bool detect, std::uint8_t character) {
    return with_channel(dlci, [=](cmux_dlc& channel) {
        channel.detects_character = detect;
        channel.character = character;
        // A match with the former character must not be reported as one with the new.
        channel.character_seen = false;
    });
}

int CMUX_OnLineMode(std::uint32_t dlci, bool on) {
    return with_channel(dlci, [=](cmux_dlc& channel) { channel.online = on; });
}

int CMUX_SetLines(std::uint32_t dlci, std::uint32_t rtr, std::uint32_t rtc, std::uint32_t dv,
                  std::uint32_t ic) {
    return with_channel(dlci, [=](cmux_dlc& channel) {
        set_line(channel, cmux::kRtr, rtr);
        set_line(channel, cmux::kRtc, rtc);
        set_line(channel, cmux::kDv, dv);
        set_line(channel, cmux::kIc, ic);
        cmux::request_pass();
    });
}

// Reads what the host last told, not the module's own lines that CMUX_SetLines changes. On -1
// neither result is written.
int CMUX_GetLines(std::uint32_t dlci, bool* rtc, bool* rtr) {
    if (rtc == nullptr || rtr == nullptr) return refuse_null();
    return with_channel(dlci, [=](const cmux_dlc& channel) {
        *rtc = (channel.host_status & cmux::kRtc) != 0;
        *rtr = (channel.host_status & cmux::kRtr) != 0;
    });
}
