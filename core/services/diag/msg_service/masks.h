// Which levels of which subsystems the host wants to see: one word of level bits an id. Written by
// the diagnostic task, read by everybody who sends a message.
#pragma once

#include <cstdint>

#include "core/services/diag/masks/mask_commands.h"

namespace msg_masks {

inline constexpr std::size_t kRanges = 25;
mask_range range(std::size_t index);

// False for an id outside every range; the mask is 0 then.
bool get(std::uint16_t id, std::uint32_t* mask);
bool get_built(std::uint16_t id, std::uint32_t* mask);  // the levels that the image can send

bool is_wanted(std::uint16_t id, std::uint32_t level);

// Ids behind a range belong to it once they are set, up to 200 and as far as the next one. False
// for any other.
bool set(std::uint16_t id, std::uint32_t mask);
void set_all(std::uint32_t mask);
void changed();  // after one or more calls of the two above

}  // namespace msg_masks
