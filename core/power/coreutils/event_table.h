// Callbacks by event identifier, in three priority classes.
#pragma once

#include <cstdint>

struct core_event_table;
using core_event_callback = void (*)(std::uint32_t identifier, void* argument, void* context);

inline constexpr std::uint32_t kCoreEventClasses = 3;  // class 0 is called first

core_event_table* core_event_create(std::uint32_t identifier_count);  // null without memory

// 1, or 0: bad argument, the same callback and context already in that list, out of memory.
int core_event_register(core_event_table* table, std::uint32_t identifier,
                        core_event_callback callback, std::uint32_t priority_class, void* context);
int core_event_deregister(core_event_table* table, std::uint32_t identifier,
                          core_event_callback callback, std::uint32_t priority_class,
                          void* context);  // 1 when it was there

// Calls the callbacks class by class, the newest first, and returns their number.
std::uint32_t core_event_notify(core_event_table* table, std::uint32_t identifier, void* argument);
