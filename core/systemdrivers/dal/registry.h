// The registered drivers and the mutex of the framework.
#pragma once

#include "core/kernel/mutexes.h"
#include "core/systemdrivers/dal/dal.h"

// Held while drivers are attached, detached and registered.
kron_mutex_t& dal_mutex();

// The driver that serves the id, and the device with that name, or null; with the mutex held.
const DalDriverInfo* dal_driver_of(std::uint32_t id);
const DalStringDevice* dal_device_named(const char* name);
