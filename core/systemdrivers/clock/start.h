#pragma once

#include "core/systemdrivers/dal/dal.h"

// Reads the board's tables and finds out what the boot loader has set. At the first attach; what it
// makes stays for good, since power resources stand on it.
int clock_driver_init(DalDeviceHandle*);
