// Between the sources of this component.
#pragma once

#include "core/kernel/dxi/dxi.h"

extern const kron_dxi_handler dxi_PSM_Handler;

namespace psm {

// The number is taken, and by the calling module.
bool is_callers(std::int32_t id);

// What a module's callable is called with: its buffer, the three words of the status, and who was
// meant. This asks it in the module's callback thread, when the call before has returned, and fills
// the buffer.
bool hand_over(const std::uint32_t (&words)[5]);

}  // namespace psm
