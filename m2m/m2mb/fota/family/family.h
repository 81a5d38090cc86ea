// Firmware updates for customer modules: the calls of m2m/fota/api/fota.h.
#pragma once

void m2mb_fota_register();  // once, at start
