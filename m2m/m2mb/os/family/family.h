// What customer modules ask of the OS layer: all else their own library does.
#pragma once

// Once, at start
void m2mb_os_register();
void m2mb_hwTmr_register();
