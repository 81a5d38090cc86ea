// Whether a USB cable brings its supply.
#pragma once

#include <cstdint>

#include "core/systemdrivers/pm/results.h"

// `callback` gets 1 or 0: the present state at once, then every change, in an interrupt. There is
// one callback; a later one replaces it.
pm_err_flag pmapp_usb_vbus_status_register(void (*callback)(std::uint32_t present));
