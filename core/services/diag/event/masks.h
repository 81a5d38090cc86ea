// Which events the host wants.
#pragma once

#include <cstdint>

namespace event_masks {

bool is_wanted(std::uint16_t id);

}  // namespace event_masks
