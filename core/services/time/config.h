// Reads the configuration at start.
#pragma once

#include "core/services/time/time.h"

void config_read();
