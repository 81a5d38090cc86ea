// The temperature requests of customer modules. Their arguments are those of the calls in
// dxi_tsens.h; a module's handles are closed at its end.
#pragma once

#include "core/kernel/dxi/dxi.h"

enum : std::uint32_t {
    kDxiTsensOpen = dxi::kSensorIds.first,
    kDxiTsensIsEnabled,
    kDxiTsensRead,
    kDxiTsensHasReading,
    kDxiTsensSetThreshold,
    kDxiTsensEnableThresholds,
    kDxiTsensClose,
};

extern const kron_dxi_handler dxi_tsens_request;
