// For tests whose AT commands go to the modem.
#pragma once

#include "core/buses/rdm/rdm.h"
#include "core/buses/sio/byte_port.h"
#include "core/buses/smd_sio/smd_sio.h"
#include "core/buses/vsd/vsd.h"
#include "core/kernel/testing.h"
#include "dataservices/netmgr/atfwd/atfwd.h"
#include "dataservices/tethering/hbx_bridge/hbx_bridge.h"

namespace testing_bridge {

// The modem's ports and the virtual ones, and the task that serves them.
inline void start_ports() {
    sio::byte_ports_init();
    smd_register();
    m2m_vsd_init();
    testing_kernel::spawn("smdtask", 47, [] { sio::serve_byte_ports(); });
}

// Behind that, the timers, the system's pools and the message framework. Without a map that was
// read, the five virtual ports are bridged. The daemon runs when the test first waits.
inline void start() {
    testing_kernel::spawn("atfwd_daemon", 148, atfwd_daemon);
    hbx_bridge();
    testing_kernel::spawn("hbx_bridge_task", 49, hbx_bridge_task);
    rdm_opens();
}

}  // namespace testing_bridge
