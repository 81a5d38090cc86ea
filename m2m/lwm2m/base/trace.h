// The agent's trace, which puts the name of the calling agent before each line, and its
// unsolicited lines to the host. Neither claims a record of the task table.
//
//     TRACE_SOURCE("lwm2m_core", TC_LWM2M);
//     ...
//     AGENT_TRACE(ERROR, "Failed to lookup object %d\n", object);
#pragma once

#include <cstdint>

#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"

// `level` is FATAL, ERROR, WARNING, LOG or DEBUG.
#define AGENT_TRACE(level, ...) \
    brant_lwm2m_debug_print(kTraceName, __LINE__, kTraceClass, M2MB_TRACE_##level, __VA_ARGS__)

// May wait for another task's line. The message is cut at 4089 bytes.
[[gnu::format(printf, 5, 6)]] int brant_lwm2m_debug_print(const char* source, std::uint32_t line,
                                                          std::uint32_t trace_class,
                                                          std::uint32_t level, const char* format,
                                                          ...);
M2MB_OS_SEM_T* brant_lwm2m_debug_sem_get();  // made when it is missing

// To every AT instance, by the calling task's parser handle. Unless forced, only while
// `brant_lwm2m_urc_get_forced` says so.
int brant_lwm2m_utils_debug_urc(const char* text, bool force);

namespace lwm2m {

// A handle or an address, for "%x".
inline unsigned word(const void* address) { return reinterpret_cast<std::uintptr_t>(address); }

}  // namespace lwm2m
