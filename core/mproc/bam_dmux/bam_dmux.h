// The data multiplexer: frames to and from the modem, nine channels over one pair of pipes.
//
// Callbacks run in the multiplexer's own task and may call everything here.
#pragma once

#include <cstdint>

using bam_dmux_handle = struct bam_dmux_channel*;

enum : std::int32_t {
    kBamDmuxOk = 0,
    kBamDmuxBadArgument = -1,
    kBamDmuxOpen = -2,        // the channel is open already
    kBamDmuxFull = -3,        // event `kBamDmuxRoom` tells when to go on
    kBamDmuxNoHeadroom = -4,  // also logged
    kBamDmuxNotOpen = -5,     // the channel is not open on both sides
    kBamDmuxTooLong = -6,     // above what the other side's buffers hold
};

inline constexpr std::uint32_t kBamDmuxChannels = 9;
inline constexpr std::uint32_t kBamDmuxLongest = 8192;

// A frame to send has this much room in front of it, and the room begins with this word. The
// multiplexer puts its own header there.
inline constexpr std::uint32_t kBamDmuxHeadroom = 8;
inline constexpr std::uint32_t kBamDmuxHeadroomMark = 0xF4520BAD;

enum bam_dmux_event : std::uint32_t {
    kBamDmuxFlowOn = 1,  // the far side has opened the channel too
    kBamDmuxRoom = 2,    // after a `kBamDmuxFull`
};

using bam_dmux_event_callback = void (*)(bam_dmux_handle channel, void* private_data,
                                         std::uint32_t event);
// The frame's memory is its owner's again. Called once for each accepted frame, in their order.
using bam_dmux_tx_callback = void (*)(bam_dmux_handle channel, void* packet);
// The buffer is the receiver's until it gives it back with `bam_dmux_rx_done`.
using bam_dmux_rx_callback = void (*)(bam_dmux_handle channel, void* private_data, void* descriptor,
                                      void* data, std::uint32_t length);

// Channels 0 to 8. The callbacks may be null; what is received without one is dropped.
std::int32_t bam_dmux_open(std::uint32_t channel, void* private_data, std::uint32_t unused,
                           bam_dmux_event_callback event, bam_dmux_tx_callback transmitted,
                           bam_dmux_rx_callback received, bam_dmux_handle* out);

// `data` points at the headroom; `length` counts what follows it. `packet`, which may be null, is
// what the transmit callback gets. A refused frame stays the caller's, unchanged.
std::int32_t bam_dmux_tx(bam_dmux_handle channel, void* packet, void* data, std::uint32_t length);

// Gives a received buffer back. -1 when it is not out.
std::int32_t bam_dmux_rx_done(bam_dmux_handle channel, void* descriptor, std::uint32_t unused,
                              void* data);

void bam_dmux_init();  // start-up row `bam_dmux`
