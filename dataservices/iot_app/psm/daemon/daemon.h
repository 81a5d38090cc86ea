// The power-saving daemon. When every client has voted it lets the longest active time run out,
// asks the modem to enter power saving, and switches the module off when the modem has.
//
// The task `psmd` starts it and then turns requests into events. Timers and the modem's indications
// are events too, and `psm_event_task` handles them one by one: nothing here needs a lock.
//
//     tasks.cpp      the two tasks, their pipes, and the start
//     handlers.cpp   what each event does
//     decision.cpp   from "all are ready" to the power-off (core.h)
//     list.cpp       the votes, and the time to wake up (list.h)
//     modem.cpp      requests to the modem and its indications (modem.h)
//     backup.cpp     the modem's settings in a file
//     boot.cpp       what the boot loader has left
#pragma once

#include "core/kernel/pipes.h"

// Start-up rows, in this order.
void psmd_task_entry();
void psm_event_task_entry();

namespace psm {

// Of `psm_daemon_request` and of `psm_daemon_status`. Null until `psmd` has reported its start.
inline kron_pipe_t request_pipe, status_pipe;

}  // namespace psm
