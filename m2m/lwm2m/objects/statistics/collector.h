// The one collection of all agents. A task of its own samples the modem's counters when it is asked
// to, and adds up the differences; a timer asks every three minutes, before one can wrap twice.
#pragma once

#include <cstdint>
#include <optional>

#include "m2m/lwm2m/base/agent.h"

namespace lwm2m::statistics {

inline constexpr int kObject = 7;

// While the collection runs, there is none of what the last sample could not get.
struct Totals {
    std::optional<std::uint32_t> messages_sent;
    std::optional<std::uint64_t> bytes_sent, bytes_received;
};

// Anew and from zero, with the calling task's handles. A period of 0 has no end. 0 or 1.
int StartTimerCollector(TarnStaticClient* client, std::uint64_t period_ms);
void stop_collecting();     // only one without an end
void abandon_collecting();  // any that the calling task has started, without a last sample

Totals sample_totals();  // takes 50 ms, or as long as the modem does

}  // namespace lwm2m::statistics
