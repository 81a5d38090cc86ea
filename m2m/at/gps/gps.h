// The host's commands for the satellite receiver: $GPSP switches it on and off, and $GPSNMUN sends
// its NMEA sentences to every AT port.
#pragma once

#include "m2m/m2mb/atp/atp.h"

int app_init_atgps(M2MB_ATP_T* parser);  // once, at start: 1, or 0 when a step has failed
