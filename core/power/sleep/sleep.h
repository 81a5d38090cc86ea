// What the processor does when nobody needs it: it sleeps as deeply as the time until the next
// timer and the latency that everybody tolerates allow.
//
// Who must be served quickly votes on "/core/cpu/latency/usec" (microseconds) or
// "/core/cpu/latency" (ticks of the 32.768 kHz clock); the smallest request counts, 0 is none. The
// log "Sleep Info" tells each decision.
//
// A driver whose hardware may sleep too says so through a client of "/sleep/lpr", once that exists:
//
//     npa_client* crystal =
//         npa_create_sync_client("/sleep/lpr", "/clock", NPA_CLIENT_REQUIRED, 0, nullptr);
//     sleep_register_lpr(crystal, "cxo");
//     npa_issue_scalar_request(crystal, 1);  // it may; a completed request: it may not
#pragma once

#include <cstdint>

#include "core/power/npa/npa.h"

// Registers the board's low-power resource of that name: "cpu_vdd", "cxo", "vdd_dig" or "rpm". From
// then on the client's request is a mask of the modes that may be entered. An unknown name is
// logged only; registering one twice is fatal.
void sleep_register_lpr(npa_client* client, const char* name);

// What the resources answer to `npa_query_by_name`.
enum SleepQuery : std::uint32_t {
    kSleepTimeToWakeup = 4096,   // of "/core/cpu/wakeup": until the requested one, -1: none
    kSleepHardDuration = 4097,   // likewise: until the next timer, at most 32 bits
    kSleepLatency = 4098,        // of "/core/cpu/latency": the state
    kSleepLatencyPlugin = 4099,  // likewise: or that of the idle plugin, if smaller
    kSleepRegistry = 4096,       // of "/sleep/lpr": the list of low-power resources (lpr.h)
    kSleepRegister = 4097,       // likewise: adds the one in the result
};

// How often the chip has slept without its crystal.
struct SleepCrystalCounts {
    std::uint32_t at_full_voltage;
    std::uint32_t at_minimum_voltage;  // of "vdd_dig"
};
SleepCrystalCounts sleep_crystal_counts();

void sleep_init();  // start-up row `sleep_init`
