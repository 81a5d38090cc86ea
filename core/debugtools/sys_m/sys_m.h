// The system monitor: takes the system down in order, and knows why it came up.
#pragma once

#include <cstdint>

// Both return at once, from any thread or interrupt. The monitor's task has the start-up groups
// end, then acts; the first request counts. With the real-time clock's alarm armed, a shutdown
// lasts until it is due.
void sys_m_request_reset();
void sys_m_request_shutdown();
// A shutdown that lasts that long, and leaves the alarm alone. 0, or 1: less than a second.
int sys_m_hibernation(std::uint64_t ms);

// The power-management chip's word: bit 0 a reset, bit 2 the real-time clock, bit 4 a USB cable,
// bit 6 the supply, bit 7 the power key. 0 on success, else -1.
int sys_m_get_pon_reason(std::uint32_t* reason);

// Whether this is a development board, where every crash ends in download mode. Known once the task
// has started; callable in the fatal path.
bool sys_m_platform_query();

// The text that tells other processors why this one failed, 0-terminated.
inline constexpr std::uint32_t kFailureReasonSize = 80;
char* sys_m_failure_reason();

void sys_m_init();                        // start-up row
void sys_m_task(std::uint32_t argument);  // start-up row `sys_m`
