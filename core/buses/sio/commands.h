// The I/O control commands of all serial drivers, each with what its parameter points to.
#pragma once

#include <cstdint>

// "Line" commands: `on` and `off` drive the line (no parameter), `get` stores 1 or 0 in a
// std::uint8_t, `notify` registers a sio_line_callback and `quiet` removes it.
enum sio_command : std::uint32_t {
    kSioCdOn = 0,
    kSioCdOff = 1,
    kSioCdGet = 2,
    kSioRiOn = 3,
    kSioRiOff = 4,
    kSioRiGet = 5,
    kSioDtrNotify = 6,
    kSioDtrQuiet = 7,
    kSioInboundFlowOn = 8,   // received data is delivered: the state after open, but for CMUX ports
    kSioInboundFlowOff = 9,  // received data waits and then holds back its sender
    kSioDtrOn = 10,          // the line this side drives: towards a host it arrives as DSR
    kSioDtrOff = 11,
    kSioDtrGet = 12,  // the line the far side drives
    kSioRtsGet = 13,
    kSioFlowControlSet = 14,  // sio_flow_control
    kSioFlowControlGet = 15,  // sio_flow_control
    kSioBitRateSet = 21,      // std::uint16_t, a code of bit_rates.h
    kSioModeChange = 23,      // sio_open_type: replaces queues, receive function and settings
    kSioDtrNotifyExt = 33,    // the same as kSioDtrNotify
    kSioDtrQuietExt = 34,
    kSioCdNotify = 35,
    kSioCdQuiet = 36,
    kSioRiNotify = 37,
    kSioRiQuiet = 38,
    kSioDtrGetNow = 49,           // kSioDtrGet, read anew from the wire
    kSioNetworkConnected = 52,    // std::uint8_t; network ports, as the next four
    kSioNetworkSpeed = 53,        // two std::uint32_t: upstream, downstream
    kSioPacketFilterNotify = 54,  // sio_filter_callback
    kSioHostMacGet = 55,          // 13 characters
    kSioIsEcmGet = 56,            // std::uint8_t
    kSioEndpointGet = 78,         // sio_endpoint
    kSioBitRateGet = 79,          // std::uint16_t
    kSioRtsNotify = 80,           // sio_rts_callback
};

// Called in a task at every change of the line.
struct sio_line_callback {
    void (*function)(void* argument);
    void* argument;
};

struct sio_filter_callback {
    void (*function)(std::uint16_t filter, void* argument);
    void* argument;
};

struct sio_rts_callback {
    void (*function)(std::uint32_t on);
};

struct sio_flow_control {  // 0: none, else by the lines
    std::uint8_t tx;
    std::uint8_t rx;
};

struct sio_endpoint {
    std::uint8_t type;
    std::uint32_t id;
};
