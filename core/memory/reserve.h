// What the default heap keeps back from customer modules.
#pragma once

#include <cstddef>

namespace heap {

// Of the last `kReserve` bytes a customer module gets small blocks only: parts of the firmware
// cannot go on without memory. `serves_module` tells whether the calling thread works for one.
inline constexpr std::size_t kReserve = 1 << 20;
inline constexpr std::size_t kSmall = 4096;
void keep_reserve(bool (*serves_module)());

// For what only holds a module's data, like the copies that a waiting request keeps: in a module's
// thread it leaves the whole reserve alone, however small the block is.
void* malloc_data(std::size_t size);

// Whether a block of that size leaves half of it. For what a peer sends to a module and would only
// send again, in a thread of the firmware.
bool spares_reserve(std::size_t size);
void* malloc_spare(std::size_t size);  // null when it does not

}  // namespace heap
