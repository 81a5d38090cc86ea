// The commands for the module's configuration: #M2MBACKUP, #TID, and #MBNMCFG with its two sisters
// for the modem's configuration packages.
#pragma once

#include "m2m/m2mb/atp/atp.h"

void app_init_atm2m(M2MB_ATP_T* parser);  // starts the group, with its one task
