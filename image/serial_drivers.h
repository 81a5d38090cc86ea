// Start-up row `sio`.
#pragma once

// Makes the serial framework ready and registers the drivers that have no row of their own.
void serial_drivers_init();
