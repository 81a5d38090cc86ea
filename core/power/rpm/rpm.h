// Requests to the resource power manager, the processor that owns clocks, regulators and buses.
//
// A request replaces what the same resource asked for in the same set. Most callers vote through a
// power resource instead: give it an `rpm_remote` and the protocol "/protocol/rpm/rpm".
#pragma once

#include <cstdint>

#include "core/power/rpm/kvp.h"

enum rpm_set : std::uint32_t {
    kRpmActiveSet = 0,  // holds while this processor runs
    kRpmSleepSet = 1,   // while it sleeps
    kRpmNextActiveSet = 2,
    kRpmSemiActiveSet = 3,
};

// Types and keys are text of up to four characters in a little-endian word: "smpa", "bw".
constexpr std::uint32_t rpm_name(const char* text) {
    std::uint32_t name = 0;
    for (unsigned i = 0; i < 4 && text[i] != '\0'; ++i) {
        name |= static_cast<std::uint32_t>(static_cast<unsigned char>(text[i])) << 8 * i;
    }
    return name;
}

// Sends the pairs and returns the message's number, 0 when nothing was sent. Without pairs the
// resource's request in that set is withdrawn.
std::uint32_t rpm_post_request(std::uint32_t set, std::uint32_t type, std::uint32_t id,
                               const kvp_buffer* pairs);
// The same for pairs that need no buffer.
std::uint32_t rpm_post_pairs(std::uint32_t set, std::uint32_t type, std::uint32_t id,
                             KvpBytes pairs);

// Returns when the power manager has acknowledged that message; at once for 0.
void rpm_barrier(std::uint32_t message);

// Not 0 while a message waits for its acknowledgement. Callable with interrupts masked.
std::uint32_t rpm_message_in_flight();

// The `data` of a remote resource: what its state is sent as, a 4-byte value.
struct rpm_remote {
    std::uint32_t type;
    std::uint32_t id;
    std::uint32_t key;
};
inline constexpr char kRpmProtocol[] = "/protocol/rpm/rpm";

void rpm_transport_init();  // start-up entry `xport_rpm`
void rpm_init();            // start-up entry `rpm`: the resources, then the marker "/init/rpm"
