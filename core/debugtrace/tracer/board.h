// What the tracer shares with the control of the trace hardware.
#pragma once

#include <cstdint>

// The client "dbgss" of "/clk/dbgss" votes while either of them holds the clock.
enum class dbgss_clock_holder : std::uint8_t { kTracer = 1, kDevices = 2 };
bool dbgss_clock_create();  // false when there is no such resource
bool dbgss_clock_hold(dbgss_clock_holder holder);
void dbgss_clock_release(dbgss_clock_holder holder);
bool dbgss_clock_is_held(dbgss_clock_holder holder);

// What the boot loader asks to be traced from the start on; 0 without its marker.
inline constexpr std::uint32_t kDbgssBootHardwareEvents = 0x5;
inline constexpr std::uint32_t kDbgssBootSoftwareEvents = 0x2;
std::uint32_t dbgss_boot_request();
