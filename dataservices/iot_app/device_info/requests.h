// The device-information requests of customer modules. Their arguments are those of the calls with
// a handle in device_info.h.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/dxi.h"

enum : std::uint32_t {
    kDxiInfoInit = dxi::kDeviceInfoIds.first,
    kDxiInfoGet,
    kDxiInfoRelease,
    kDxiInfoSetCallback,  // and the module's dispatcher
    kDxiInfoReset,
    kDxiInfoSet,
};

// A module can use only the handles that it opened itself; they are released at its end.
extern const kron_dxi_handler dxi_Device_Info_Handler;
