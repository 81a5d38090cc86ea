// What others ask of a sleep: how quickly they must be served, and until when it may last.
#pragma once

#include <cstdint>

namespace sleeping {

inline constexpr std::uint32_t kCountsPerSleepTick = 586;  // the sleep clock has 32.768 kHz
inline constexpr std::uint32_t kNoRestriction = 0xFFFFFFFF;

std::uint32_t latency_budget();  // in counts of 19.2 MHz

// Until the next timer or time-out of a thread. Exact time-outs are left out: the kernel ends the
// sleep for them by itself.
std::uint64_t hard_duration();
std::uint64_t soft_duration();  // until the next wake-up requested on "/core/cpu/wakeup"
void complete_wakeup();         // once it has come, the resource shows the next one

void start_demands();  // the resources "/core/cpu/latency" and "/core/cpu/wakeup"

// ---- What the idle thread runs, the resource "/sleep/idle/plugin"

enum IdlePlugin : std::uint32_t {
    kIdleDefault = 0,   // looks for a mode that is worth it
    kIdleSwfiOnly = 1,  // only waits for an interrupt
};
IdlePlugin idle_plugin();
// The latency that the plugin stands for, in ticks of the sleep clock.
std::uint32_t idle_plugin_latency();
void choose_idle_plugin();  // after a change of the latency
void start_idle_plugin();

}  // namespace sleeping
