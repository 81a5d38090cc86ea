// The multiplexer's state, and what its files call of each other.
//
// There is no lock. Frames are read and written in one routine only; the channels' users fill and
// empty their side of the rings, and ask for the routine with `request_pass`.
#pragma once

#include <array>
#include <cstdint>

#include "core/kernel/timers.h"
#include "m2m/at/cmux/frames.h"
#include "platform/bytes/ring.h"

namespace cmux {

inline constexpr std::uint32_t kLastDlci = 4;
inline constexpr std::uint32_t kTransmitRing = 2048;

// Bits of a V.24 status
inline constexpr std::uint8_t kFc = 0x02, kRtc = 0x04, kRtr = 0x08, kIc = 0x40, kDv = 0x80;

// What starts anew with the multiplexer.
struct Link {
    bool open = false;
    std::uint8_t status = kRtc | kRtr;
    std::uint8_t status_sent = 0;
    std::uint8_t host_status = 0;  // until the host tells it, which some hosts never do
    bool msc_pending = true;
};

struct cmux_dlc : Link {
    std::uint32_t dlci = 0;
    std::uint32_t user_port = VSD_UPORT_NULL;
    CMUX_INDICATION indication = nullptr;
    VSD_INIT init = nullptr;

    ByteRing<8192> received;
    std::uint32_t capacity = 0;    // of `received`, as far as this channel may use it
    std::uint32_t high_water = 0;  // from here on the host is asked to stop,
    std::uint32_t low_water = 0;   // and from here down to go on
    bool receive_armed = true;

    std::uint8_t escape = '+';
    bool escapes_on_break = true;
    bool online = false;
    bool detects_character = false;
    bool character_seen = false;
    std::uint8_t character = '\r';

    ByteRing<kTransmitRing> to_send;
    bool heeds_host = false;
    bool always_reports_space = false;
    bool space_wanted = false;
    bool completion_wanted = false;

    kron_timer_t answer_timer = nullptr;  // runs until the host has answered a changed status
    std::uint64_t answer_wait = 0;

    std::uint32_t lower_port() const { return HW_ASC_CMUX1 + dlci - 1; }
    // As the host gets it: some hosts heed only FC, others only RTR.
    std::uint8_t status_octet() const {
        return status | kLastOctet | ((status & kRtr) != 0 ? 0 : kFc);
    }
    bool is_blocked() const {
        const bool is_ready =
            host_status == 0 || (host_status & (kFc | kRtc | kRtr)) == (kRtc | kRtr);
        return !open || (heeds_host && !is_ready);
    }
    void report(CMUX_EVENT event, std::uint32_t value = 0) const {
        if (indication != nullptr) indication(event, value);
    }
};

enum class State : std::uint8_t { kIdle, kStarted, kRunning };  // started: no SABM has come yet

struct Engine {
    Engine();
    std::span<cmux_dlc> data_channels() { return std::span(channels).subspan(1); }

    State state = State::kIdle;
    bool control_open = false;
    std::uint32_t user_port = VSD_UPORT_NULL;  // that ran +CMUX
    std::uint32_t port = HW_ASC_NULL;
    std::uint32_t MaxInfolen = 122;
    bool closes_on_hang_up = true;
    std::array<cmux_dlc, kLastDlci + 1> channels;
};
extern Engine engine;

// ---- cmux.cpp
void request_pass();  // from any task
void CMuxClose();

// ---- control.cpp
void ProcessCmuxFrame(const Frame& frame);
void close_channel(cmux_dlc& channel);
void send_status(cmux_dlc& channel);

// ---- channels.cpp
void CMUX_QueueIn(cmux_dlc& channel, Bytes data);

// ---- transmit.cpp
// False: a pass follows when the port has sent its queue, here and in the next.
bool port_has_room(std::uint32_t octets);
bool has_room_for_answers();    // to any one frame
void send(const Frame& frame);  // the caller has seen that there is room
void transmit();

// ---- users.cpp
void register_carrier();
void detach_starter();  // the instance that ran +CMUX, unless a channel has taken it already
bool attach_user(const cmux_dlc& channel);
void start_user(const cmux_dlc& channel);
void detach_user(const cmux_dlc& channel);
void return_users();

}  // namespace cmux
