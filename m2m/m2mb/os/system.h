// What the layer asks of its surroundings beyond kernel services: the memory of its heap.
#pragma once

#include <cstdint>

namespace os {

void* take_region(std::uint32_t bytes);  // null when there is none
void give_region(void* region);

// Whether this thread serves a customer module. In a module, and before the heap: never.
inline bool (*serves_module)() = [] { return false; };

// A counter of 19.2 MHz that nobody can set, unlike the kernel's ticks and the time of day.
std::uint64_t counter();

struct SystemMemory {
    std::uint32_t total;
    std::uint32_t available;
};
SystemMemory system_memory();

}  // namespace os
