// The AT group with which a host manages the module's files and the customers' applications. All
// of it runs in the group's one task, but #M2MLIST and #M2MREAD, whose answers may take long.
//
//     apps.cpp          the names, and which function serves which form
//     applications.cpp  +M2M and #M2MRUN
//     files.cpp         #M2MCHDIR, #M2MDEL, #M2MMKDIR, #M2MRMDIR, #M2MLIST, #M2MREAD, #M2MRAM
//     download.cpp      #M2MWRITE
//     port_switch.cpp   takes a port from the parser for raw bytes, and gives it back
#pragma once

#include <cstdint>
#include <initializer_list>

#include "m2m/at/task/command.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/serial/hw_asc.h"

// Registers further names on the group's task; `flags` are those of its own. 1: done.
using m2mapps_more_names = int (*)(M2MB_ATP_T* parser, const atptask_ctx* group,
                                   std::uint32_t flags);

// Once, when the parser runs. 1, or 0 when the group or one of the names is missing.
int init_m2mapps_AT_cmd(std::initializer_list<m2mapps_more_names> more = {});
const atptask_ctx* m2mapps_group();  // null before that

namespace at_apps {

void sleep_ms(std::uint32_t ms);
// OK for the host, and a restart of the module after the delay.
at_task::Answer end_and_restart(const at_task::Command& command, std::uint32_t delay_ms);

}  // namespace at_apps

// ---- Raw bytes from the port of a command that runs

// A port that is taken is read and written with `HW_ASC_Rx` and `HW_ASC_Tx`.
struct m2mapps_port {
    std::uint32_t user_port;
    std::uint32_t lower_port;
    std::uint32_t echo;  // a VSD_ECHO, as it was
};

// Held while a port is taken or given back; its owner may lock it again. Null: no memory.
M2MB_OS_MTX_T* m2mapps_port_mutex();

// Lets the port send what it has, takes it from the parser and drops what waits to be read: 200 ms
// or more. `received` then tells that bytes wait, in a driver's task, where it must not wait.
// False: the instance is not at a UART or USB port, or the host does not read.
[[nodiscard]] bool deactivate_VSD_switch(std::uint32_t instance, void (*received)(),
                                         m2mapps_port* out);
// The program that sent has closed the port, and another one has opened it.
bool m2mapps_has_new_host(const m2mapps_port& port);
bool m2mapps_has_port(std::uint32_t lower_port);  // taken, and not given back
// What has not been read is the parser's. False: the instance does not have the port again.
bool reactivate_VSD_switch(const m2mapps_port& port);

namespace at_apps {

// An upload takes so much at a time: then the other ports' commands have their turn. The port tells
// anew of what it still has.
inline constexpr std::uint32_t kPieceSize = 2048;
inline constexpr int kMostPieces = kHwAscQueueSize / kPieceSize;

}  // namespace at_apps
