// The bridge between the control stream of the USB network function (port 775) and the modem's
// control channel (port 1074): a host that uses the module as a modem talks to its services this
// way. The host's DTR, or its first message, opens the channel.
//
// Opening port 775 also starts the function's frames. When they go to the local stack, the access
// point manager follows DTR instead.
#pragma once

void hbx_task_init();   // start-up row `hbx`
void hbx_task_entry();  // start-up row `hbx_task`
