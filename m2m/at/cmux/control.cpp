// What the host's frames do: channels open and close, and channel 0 carries messages.
#include <algorithm>
#include <utility>

#include "m2m/at/cmux/engine.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("cmux", TC_ATI);

namespace cmux {
namespace {

enum MessageType : std::uint8_t {
    kNsc = 0x04,
    kTest = 0x08,
    kPsc = 0x10,
    kCld = 0x30,
    kMsc = 0x38
};

constexpr std::uint8_t response(MessageType type) { return type << 2 | kLastOctet; }
constexpr std::uint8_t command(MessageType type) { return response(type) | kCommand; }
constexpr std::uint8_t length_octet(std::uint8_t length) { return length << 1 | kLastOctet; }

void answer(const Frame& frame, Control control) { send({frame.address, control}); }
void send_message(Bytes message) { send({address_of(0), kUih, message}); }

void send_back(Bytes message) {
    static std::array<std::uint8_t, kCmuxLargestFrame> copy;
    std::ranges::copy(message, copy.begin());
    copy.front() &= ~kCommand;
    send_message(Bytes(copy).first(message.size()));
}

// What one host has left is not for the next.
void empty_rings(cmux_dlc& channel) {
    channel.received.drop(channel.received.used());
    channel.to_send.drop(channel.to_send.used());
    channel.receive_armed = true;
    channel.status |= kRtr;
    kron_timer_stop(channel.answer_timer);
}

// ---- Messages

void take_break(cmux_dlc& channel) {
    const std::uint8_t escapes[] = {channel.escape, channel.escape, channel.escape};
    if (channel.escapes_on_break) CMUX_QueueIn(channel, escapes);
    channel.report(CMUX_BREAK);
}

void CMuxDoModemStatus(Bytes message, Bytes value) {
    constexpr std::uint8_t kBreak = 0x02;
    ByteReader in(value);
    const std::uint32_t dlci = in.u8() >> 2;
    const std::uint8_t status = in.u8();
    if (!in.ok() || dlci > kLastDlci) return;
    cmux_dlc& channel = engine.channels[dlci];
    if ((in.u8() & kBreak) != 0) take_break(channel);
    const std::uint8_t before = std::exchange(channel.host_status, status);
    const bool is_first = before == 0;  // until then the host counts as ready
    if (is_first || ((before ^ status) & kRtc) != 0) channel.report(CMUX_RTC, status & kRtc);
    send_back(message);
}

void take_answer(Bytes value) {
    ByteReader in(value);
    const std::uint32_t dlci = in.u8() >> 2;
    const std::uint8_t status = in.u8();
    if (!in.ok() || dlci > kLastDlci) return;
    cmux_dlc& channel = engine.channels[dlci];
    if (status == channel.status_octet()) kron_timer_stop(channel.answer_timer);
}

void CMuxDoMCC_Test(Bytes message) { send_back(message); }

void CMuxDoMCC_NSC(std::uint8_t type) {
    const std::uint8_t message[] = {response(kNsc), length_octet(1), type};
    send_message(message);
}

void close_down(const Frame& frame) {
    answer(frame, kUa);
    CMuxClose();
}

void take_message(const Frame& frame) {
    constexpr std::uint8_t kPowerSaving[] = {response(kPsc), length_octet(1), 0x01};
    if (frame.information.empty()) {
        TRACE(WARNING, " Info is empty\n");
        return;
    }
    ByteReader in(frame.information);
    const std::uint8_t type = in.u8();
    const std::uint8_t length = in.u8();
    const std::uint32_t more = (length & kLastOctet) != 0 ? 0 : in.u8() >> 1;
    const Bytes value = in.bytes(more << 7 | length >> 1);
    if (!in.ok()) return;
    switch (type | kLastOctet) {
        case command(kMsc):
            return CMuxDoModemStatus(frame.information, value);
        case response(kMsc):
            return take_answer(value);
        case command(kTest):
            return CMuxDoMCC_Test(frame.information);
        case command(kPsc):
            return send_message(kPowerSaving);
        case command(kCld):
            // No checksum covers a message, so a disturbed status may look like this one. But its
            // frame is longer.
            if (frame.information.size() == 2) close_down(frame);
            return;
        case response(kNsc):
            return CMuxDoMCC_NSC(type);
        default:
            return;
    }
}

// ---- Frames

void open_channel(const Frame& frame, cmux_dlc& channel) {
    if (attach_user(channel)) {
        answer(frame, kUa);
        empty_rings(channel);
        channel.open = true;
        channel.host_status = 0;
        start_user(channel);
    } else {
        answer(frame, kDm);
    }
    send_status(channel);
}

void take_sabm(const Frame& frame) {
    engine.state = State::kRunning;
    if (frame.dlci() > kLastDlci) return answer(frame, kDm);
    if (frame.dlci() != 0) return open_channel(frame, engine.channels[frame.dlci()]);
    answer(frame, kUa);
    engine.control_open = true;
}

void take_disc(const Frame& frame) {
    if (frame.dlci() > kLastDlci) return answer(frame, kDm);
    if (frame.dlci() == 0) return close_down(frame);
    close_channel(engine.channels[frame.dlci()]);
    answer(frame, kUa);
}

void take_uih(const Frame& frame) {
    if ((frame.address & kCommand) == 0 || frame.dlci() > kLastDlci) return;
    if (frame.dlci() == 0) return take_message(frame);
    CMUX_QueueIn(engine.channels[frame.dlci()], frame.information);
}

}  // namespace

void ProcessCmuxFrame(const Frame& frame) {
    switch (frame.control) {
        case kSabm:
            return take_sabm(frame);
        case kDisc:
            return take_disc(frame);
        case kUih:
            return take_uih(frame);
        default:
            return;
    }
}

void close_channel(cmux_dlc& channel) {
    channel.host_status = 0;
    if (!channel.open) return;
    channel.report(CMUX_RTC, 0);
    channel.open = false;
    detach_user(channel);
    empty_rings(channel);
}

void send_status(cmux_dlc& channel) {
    channel.status_sent = channel.status;
    channel.msc_pending = false;
    const std::uint8_t message[] = {command(kMsc), length_octet(2),
                                    std::uint8_t(address_of(channel.dlci) | kCommand),
                                    channel.status_octet()};
    send_message(message);
}

}  // namespace cmux
