// The commands for a port's echo (E) and flow control (&K, +IFC). The parser keeps both; the
// commands check, apply and store them.
#pragma once

#include "m2m/m2mb/atp/atp.h"

// Start the groups, with one task each, and give the first three instances their stored settings.
void app_init_atbase(M2MB_ATP_T* parser);  // E
void app_init_atamp(M2MB_ATP_T* parser);   // &K
void app_init_atplus(M2MB_ATP_T* parser);  // +IFC
