// Between the sources of this component.
#pragma once

#include "core/kernel/dxi/dxi.h"

extern const kron_dxi_handler dxi_PSM_Handler;

namespace psm {

// What a module's callable is called with: its buffer, then the three words of the status. This
// asks it in the module's callback thread, when the call before has returned, and fills the buffer.
bool hand_over(const std::uint32_t (&words)[5]);

}  // namespace psm
