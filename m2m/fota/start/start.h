// An update is carried out across restarts. At each start the state word of the status block names
// one step, and each step ends by writing the next:
//
//     0, 1, 2 ...  install that image; behind the last, check all and restart
//     0xFF15       restart once more
//     0xFF40       announce the new firmware
//     0xFF50       leave the marker files, and erase the status block
//
// So after a power cut the step that was interrupted runs again. An installation that fails waits
// for ever, since half-installed firmware must not start; the next start tries again.
#pragma once

// In the main task. Returns unless the step restarts the module: 0, -1 to -4 when the status block
// cannot be used, -6 for a state word that means nothing.
int fota_main_run();

int fota_main_urc_init();  // 1: images wait to be installed, before anything else may start
int fota_main_pending();   // 1: `fota_stat_boot_check` has found so
