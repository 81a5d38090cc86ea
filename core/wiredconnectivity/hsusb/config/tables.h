// Between the sources of this folder.
#pragma once

#include "core/wiredconnectivity/hsusb/config/config.h"

namespace hsu {

const Composition* find_composition(std::uint32_t nv_value);  // null: none that can be selected

void store_composition(std::uint8_t nv_value);  // and reads the item again

}  // namespace hsu
