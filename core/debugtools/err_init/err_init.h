// Prepares the fatal path: from here on a fatal error tells everybody before it resets.
//
// What follows the reset is said by the file "/nv/item_files/dnt/err/err_fatal_action", one digit:
// 0 the image starts again, 1 the board stays in download mode, 2 the secure world decides. On a
// development board it is always 1.
#pragma once

int err_init();  // start-up row; 1
