// The module's operating mode.
#pragma once

#include <cstdint>

#include "platform/modem/idl/dms.h"

namespace modem {

// `level` is the one that +CFUN tells. The radio goes off with the mode, and on a second after it.
void set_mode(dms_operating_mode mode, std::uint8_t level);

}  // namespace modem
