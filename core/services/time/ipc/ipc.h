// Keeps the time bases equal to the modem's, and writes their item files. What is set here is sent
// there; what the modem indicates is applied, and neither stored nor sent back.
#pragma once

void time_ipc();             // start-up row, a task
int pcx_time_client_init();  // start-up row; without the service it connects when that comes
