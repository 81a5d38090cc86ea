// The ADC requests of customer modules. Their arguments are those of the calls in dxi_adc.h; a
// module's handles are closed at its end.
#pragma once

#include "core/kernel/dxi/dxi.h"

enum : std::uint32_t {
    kDxiAdcOpen = dxi::kAdcIds.first,
    kDxiAdcClose,
    kDxiAdcInputProperties,
    kDxiAdcRead,
    kDxiAdcFirstUnsupported,  // five of them; the third and the fifth check their second word
};

extern const kron_dxi_handler dxi_adc_request;
