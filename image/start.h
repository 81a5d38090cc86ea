// What `main` starts once the command line has been applied and the clock's mode is chosen.
#pragma once

// The board: its flash, the modem, the ports, the secure world, and the files that a new folder
// lacks. False, after a log line, when something cannot be opened.
[[nodiscard]] bool start_board();

// The firmware, as the kernel's root.
void start_firmware();
