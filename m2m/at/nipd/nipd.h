// The host's commands for one context without IP: #NIPDCFG, #NIPDCONN, #NIPDSEND and #NIPDRECV.
// What arrives is kept for the host and announced with #NIPDSRING.
#pragma once

#include "m2m/m2mb/atp/atp.h"

void app_init_NIPD(M2MB_ATP_T* parser);  // once, at start
