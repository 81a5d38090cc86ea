// The module's serial ports: 1 and 2 are the UARTs, 3 and 4 the first two USB serial ports.
//
// A port holds 8192 bytes each way. When its receive queue is full the host is held back; what is
// sent waits in the transmit queue while the host takes nothing. Any task may call.
//
//     HW_ASC_Init(1);
//     HW_ASC_SetRxCallback(1, [](std::uint32_t event, std::uint32_t) { ... });
//     ... at HW_ASC_RECEIVED:
//     count = HW_ASC_Rx(1, buffer, sizeof buffer);
//     HW_ASC_Rx_Resume(1);
#pragma once

#include <cstdint>

inline constexpr std::uint32_t kHwAscPorts = 4;
inline constexpr int kHwAscQueueSize = 8192;  // the room of a port that has nothing to send

enum hw_asc_event : std::uint32_t {
    // Bytes wait; the value is their number. Comes once, and again only after a read or a
    // `HW_ASC_Rx_Resume`.
    HW_ASC_RECEIVED = 0,
    HW_ASC_TRANSMITTED = 3,    // what `HW_ASC_Write` queued has left, or was discarded
    HW_ASC_DTR = 4,            // value 1: on
    HW_ASC_CHAR_RECEIVED = 5,  // the event character
};
// Runs in a task of the driver's: it must not wait for long.
using hw_asc_callback = void (*)(std::uint32_t event, std::uint32_t value);

enum hw_asc_flow : std::uint32_t {
    HW_ASC_FLOW_NONE = 0,
    HW_ASC_FLOW_HARDWARE = 5,  // RTS and CTS
    HW_ASC_FLOW_KEEP = 9,      // as it is
};

struct hw_asc_config {
    std::uint32_t rate;    // bit/s; 0 for USB
    std::uint32_t flow;    // HW_ASC_FLOW_NONE or HW_ASC_FLOW_HARDWARE
    std::uint32_t online;  // as `HW_ASC_SetMode` and
    std::uint32_t prompt;  // `HW_ASC_SetPrompt` have set them
};

// Every call answers -1 for a bad port or argument, and for a port that `HW_ASC_Init` has not
// opened; else 0 where nothing else is said.

// Opens the port's device. Again for an open port: 0. Ports 10 to 13, the multiplexer's channels,
// need no device: 0.
int HW_ASC_Init(std::uint32_t port);

// Return the number of bytes queued, which may be fewer. `HW_ASC_Write` ends with the event
// HW_ASC_TRANSMITTED, unless it answers -2, for any failure.
int HW_ASC_Tx(std::uint32_t port, const void* data, std::uint32_t length);
int HW_ASC_Write(std::uint32_t port, const void* data, std::uint32_t length);
int HW_ASC_TxFreeSpace(std::uint32_t port);
int HW_ASC_TxFlush(std::uint32_t port);    // discards what is queued
int HW_ASC_TxSuspend(std::uint32_t port);  // what is queued stays until `HW_ASC_TxResume`
int HW_ASC_TxResume(std::uint32_t port);
int HW_ASC_TxIsSuspended(std::uint32_t port, std::uint32_t* suspended);

int HW_ASC_Rx(std::uint32_t port, void* buffer, std::uint32_t maximum);  // bytes copied
int HW_ASC_RxPending(std::uint32_t port);                                // bytes waiting
// Bytes that still wait are reported anew.
int HW_ASC_Rx_Resume(std::uint32_t port);
int HW_ASC_SetRxCallback(std::uint32_t port, hw_asc_callback callback);  // null: none
// Mode 0 switches the event off. The character is looked for in online mode.
int HW_ASC_SetRxEventChar(std::uint32_t port, std::uint32_t mode, std::uint8_t character);

// `mode` is a hw_asc_flow. These ports have no flow control by characters: `xon`, `xoff` and
// `option` change nothing.
int HW_ASC_SetFlowControl(std::uint32_t port, std::uint8_t xon, std::uint8_t xoff,
                          std::uint32_t mode, std::uint32_t option);
int HW_ASC_GetConfig(std::uint32_t port, hw_asc_config* config);
// 0: command mode. Else the host sees a carrier, until the port loses its callback.
int HW_ASC_SetMode(std::uint32_t port, std::uint32_t online);
int HW_ASC_SetPrompt(std::uint32_t port, std::uint32_t open);
// DSR, CTS, CD and RI as the host sees them: 0 off, 1 on, else unchanged.
int HW_ASC_SetLineState(std::uint32_t port, std::uint32_t dsr, std::uint32_t cts, std::uint32_t cd,
                        std::uint32_t ri);
int HW_ASC_GetDtr(std::uint32_t port);  // 1: on
// 1: DTR has fallen, and not risen since. A line that was never on says nothing about the host.
int HW_ASC_HasHungUp(std::uint32_t port);

// Of UARTs only.
enum hw_asc_request : std::uint32_t {
    HW_ASC_SET_POWER = 22,
    HW_ASC_GET_POWER = 23,
    HW_ASC_GET_LEVEL = 24,  // the functional level (+CFUN)
    HW_ASC_GET_CTS = 25,    // 0: the host does not listen
};
// `value` is read by the first request and written by the others. -1 also for a count other than 1.
int HW_ASC_Ioctl(std::uint32_t port, std::uint32_t request, std::uint32_t count,
                 std::uint32_t* value);
// The handle of the service below the device, 0 when there is none.
std::uint32_t HW_ASC_GetDevHandle(std::uint32_t port);
