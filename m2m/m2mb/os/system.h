// What the layer asks of its surroundings beyond kernel services: the memory of its heap.
#pragma once

#include <cstdint>

namespace os {

void* take_region(std::uint32_t bytes);  // null when there is none
void give_region(void* region);

// The heap is wanted before anybody has made it. A module gets one then, the firmware none.
void want_heap();

// Before a block of the heap is freed. All customer modules can read the firmware's, so nothing of
// its last owner stays there.
void clear_block(void* block);

// Whether this thread serves a customer module. In a module, and before the heap: never.
inline bool (*serves_module)() = [] { return false; };

// Modules that take and never give back leave so much of the heap to the firmware, which answers
// its host with it. Until the LwM2M agent has started, or is known not to, they leave it what that
// needs, too.
inline constexpr std::uint32_t kHeapReserve = 64 * 1024;
inline std::uint32_t heap_reserve = kHeapReserve + 160 * 1024;

std::uint32_t heap_free();
// What the agent has taken since so much was free is not kept for it any more.
void shrink_heap_reserve(std::uint32_t free_before);

// Whether a module that has so many things may have one more that lasts longer than its request. Of
// the heap's last part beyond the firmware's reserve only requests live, so that those of other
// modules run; and the part before that is for modules that have few things yet.
bool module_may_keep(std::uint32_t held);

// A counter of 19.2 MHz that nobody can set, unlike the kernel's ticks and the time of day.
std::uint64_t counter();

struct SystemMemory {
    std::uint32_t total;
    std::uint32_t available;
};
SystemMemory system_memory();

}  // namespace os
