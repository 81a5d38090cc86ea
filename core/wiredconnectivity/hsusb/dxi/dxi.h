// Serves the requests of dxi_usb.h.
#pragma once

#include "core/kernel/dxi/dxi.h"

extern const kron_dxi_handler dxi_usb_request;
