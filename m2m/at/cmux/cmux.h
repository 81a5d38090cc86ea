// The multiplexer of 3GPP TS 27.010, basic option, on one serial port. The host opens the channels:
// 0 for control, 1 to 3 for the AT instances 0 to 2, and 4 for the trace's user port.
//
// The way through this folder:
//
//     command.cpp     +CMUX starts the engine on the port at which it was typed
//     cmux.cpp        start, close, and the routine in which all frames are read and written
//     frames.cpp      bytes to frames and back
//     control.cpp     what a frame of the host does
//     channels.cpp    the rings, as the channels' users see them
//     transmit.cpp    from the rings to the port
//     users.cpp       AT instances move to channels and back; the virtual serial devices' carrier
#pragma once

#include <cstdint>

#include "m2m/m2mb/vsd/vsd.h"

void atcmux_app_init();  // starts the group of +CMUX; the parser must run

// ---- The engine

inline constexpr std::uint32_t kCmuxLargestFrame = 1500;

// Starts on the serial port behind that user port, with RTS and CTS unless `flow` is 0. 1, or 0
// when it runs already or there is no such port.
int CmuxInit(std::uint32_t ignored, std::uint32_t flow, std::uint32_t user_port);
int Cmux_Active();

int CMux_SetFrameSize(std::uint32_t size);  // of the information field; -1 unless 1 to the largest
int CMux_GetFrameSize();

inline constexpr std::uint32_t CMUX_MODE_MSC_ON_OPEN = 0x01;  // -1 without it
inline constexpr std::uint32_t CMUX_MODE_IGNORE_DTR = 0x04;   // else a hang-up closes
int CMux_SetMode(std::uint32_t flags);
int CMux_GetMode();

// ---- A channel. Any task may call; all answer -1 for a channel above 4, setters else 0.

enum CMUX_EVENT : std::uint32_t {
    CMUX_RECEIVED = 0,  // value: bytes held. Again only after the ring was seen empty.
    CMUX_COMPLETE = 1,  // what asked for completion has left the ring
    CMUX_BREAK = 2,
    CMUX_SPACE = 3,  // the transmit ring, which was rather full, is empty
    CMUX_RTC = 4,    // value 4: the host is ready; 0: it is not, or has closed the channel
    CMUX_CHARACTER = 5,
};
// Runs in a task of the drivers': it must not wait for long.
using CMUX_INDICATION = void (*)(std::uint32_t event, std::uint32_t value);
int CMux_SetIndicationFunction(std::uint32_t dlci, CMUX_INDICATION indication);
int CMux_SetInitFunction(std::uint32_t dlci, VSD_INIT init);  // called when the channel opens
int CMux_SetVirtualPort(std::uint32_t dlci, std::uint32_t user_port);

// The number of bytes queued. A closed channel swallows all.
int CMux_Tx(std::uint32_t dlci, const void* data, std::uint32_t length, bool completion);
int CMux_TxQue(std::uint32_t dlci);  // room
int CMux_TxQuePending(std::uint32_t dlci);
int CMUX_TxFlushed(std::uint32_t dlci);  // 1, or 0 and CMUX_SPACE follows
int CMUX_TxFlowBlocked(std::uint32_t dlci);
int CMUX_NeedAttention();  // 1: some channel has something to send

int CMux_Rx(std::uint32_t dlci, void* buffer, std::uint32_t length);  // bytes copied
int CMux_RxQue(std::uint32_t dlci);                                   // bytes held

// `flow` 0: sends whatever the host's status says; 9: as it is; else only while the host is ready.
// With `always_report_space` each `CMux_Tx` ends in CMUX_SPACE.
int CMux_ConfigProgram(std::uint32_t dlci, std::uint32_t ignored, std::uint32_t flow,
                       bool always_report_space);
// Break mode 0: the host's break arrives as three escape characters; 1 and 2: it does not. An
// escape character of 255 or more stays as it is.
int CMUX_SetParameters(std::uint32_t dlci, std::uint32_t break_mode, std::uint32_t escape);
int CMUX_SetFOC(std::uint32_t dlci, bool detect, std::uint8_t character);  // in online mode
int CMUX_OnLineMode(std::uint32_t dlci, bool on);

// The module's status: 0 off, 1 on, else unchanged.
int CMUX_SetLines(std::uint32_t dlci, std::uint32_t rtr, std::uint32_t rtc, std::uint32_t dv,
                  std::uint32_t ic);
int CMUX_GetLines(std::uint32_t dlci, bool* rtc, bool* rtr);  // the host's
