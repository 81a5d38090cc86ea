// The AT interface: code inside the module drives an instance of the AT parser as a host on a
// serial line does.
//
//     m2mb_ati_init(&ati, 0, on_event, nullptr);
//     m2mb_ati_send_cmd(ati, "AT+IFC?\r", 8);
//     ... at M2MB_ATI_RECEIVED:
//     length = m2mb_ati_rcv_resp(ati, buffer, sizeof buffer);
//
// While it is open, the instance does not hear the serial port that it had. What is half typed,
// runs or is in data mode when the interface opens or closes ends there, and the other side hears
// nothing of it. What a host types at that port meanwhile waits, and runs when the interface
// closes: who keeps one open for minutes takes an instance whose port nobody uses.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

enum M2MB_ATI_EVENT : std::uint32_t {
    M2MB_ATI_RECEIVED = 1,  // data: the number of new bytes, 32 bits; size 2 all the same
    M2MB_ATI_IDLE = 2,      // no command runs any more
    M2MB_ATI_RUNNING = 4,
    M2MB_ATI_OFFLINE = 8,
    M2MB_ATI_ONLINE = 16,  // or with M2MB_ATI_IDLE: the command that ran is over, too
};

struct M2MB_ATI_T;
// Runs in the parser's task: it must not wait.
using M2MB_ATI_CALLBACK = void (*)(M2MB_ATI_T* handle, std::uint32_t event, std::uint16_t size,
                                   void* data, void* user_data);

void m2mb_ati_start();  // once, before the first init

// For instances 0 to 2. 1; 0: it is open already, or its port cannot be taken; -1: there is no such
// instance, or no callback.
int m2mb_ati_init(M2MB_ATI_T** out, std::int32_t instance, M2MB_ATI_CALLBACK callback,
                  void* user_data);
// Gives the port back. 1; 0: it could not; -1: a null or unknown handle.
int m2mb_ati_deinit(M2MB_ATI_T* handle);
void m2mb_ati_release(M2MB_ATI_T* handle);  // the firmware's own: it goes, with the port or without
// For who has taken an instance from its port and now brings it back: where it belongs. That is the
// interface that is open for it, which will give it `port` when it closes, or else `port` itself.
std::uint32_t m2mb_ati_way_back(std::uint32_t instance, std::uint32_t port);
// All or nothing. 1; 0: there is no room (4095 bytes at most wait), the handle is unknown, or a
// channel of the multiplexer has taken the instance; -1: no data.
// Who has not read for five seconds loses the answers for which there is no room.
int m2mb_ati_send_cmd(M2MB_ATI_T* handle, const void* data, std::uint32_t length);
std::uint32_t m2mb_ati_rcv_resp(M2MB_ATI_T* handle, void* buffer, std::uint32_t length);  // bytes
