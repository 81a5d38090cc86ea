// The requests of customer modules for interrupts of pins. The first word of each is not used; the
// others are the arguments in dxi_gpioint.h.
//
// A module reaches only the pins that it has registered, and loses them at its end. Its routine
// runs in its callback thread, once for each edge; up to 255 may wait. A level is masked until the
// routine has returned, and one that stays is served in bursts, a tick apart.
#pragma once

#include "core/kernel/dxi/dxi.h"

enum : std::uint32_t {
    kDxiGpioIntRegister = dxi::kGpioInterruptIds.first,
    kDxiGpioIntDeregister,
    kDxiGpioIntSetTrigger,
    kDxiGpioIntEnable,
    kDxiGpioIntDisable,
    kDxiGpioIntTrigger,
    kDxiGpioIntIsPending,
};

extern const kron_dxi_handler dxi_gpioint_request;

void gpioint_start_requests();  // by `dxi_gpioint`
