// The bus arbiter: who moves much data asks for bandwidth, and the buses on the way are clocked for
// the sum of all requests.
//
//     constexpr icb_route kRoute = {23, 0};
//     npa_client* bus = icbarb_create_suppressible_client("/node/my/driver", &kRoute, 1);
//     icb_request request = {.type = kIcbBandwidth,
//                            .bandwidth = {.peak = 800'000'000, .average = 200'000'000}};
//     icbarb_issue_request(bus, &request, 1);
//
// Wait for "/icb/arbiter" (`npa_resource_available_cb`) before the first call.
#pragma once

#include <cstdint>

#include "core/power/npa/npa.h"

struct icb_route {
    std::uint32_t master;
    std::uint32_t slave;
};

// How a request tells its bandwidth. The types 3 to 5 mean the same as 0 to 2.
enum icb_request_type : std::uint32_t {
    kIcbTransfer = 0,
    kIcbUsage = 1,
    kIcbBandwidth = 2,
    kIcbTransferWithLatency = 6,
    kIcbUsageWithLatency = 7,
    kIcbBandwidthWithLatency = 8,
};
inline constexpr std::uint32_t kIcbRequestTypes = 9;

// Of one route. All zero: nothing.
struct icb_request {
    std::uint32_t type;
    union {
        struct {
            std::uint64_t bytes;
            std::uint32_t transfer_us;  // in which they have to be through
            std::uint32_t period_us;    // after which as many come again
        } transfer;
        struct {
            std::uint64_t bandwidth;  // bytes a second
            std::uint32_t percentage;
            std::uint32_t reserved;
        } usage;
        struct {
            std::uint64_t peak;  // bytes a second
            std::uint64_t average;
        } bandwidth;
    };
    std::uint32_t latency;  // in nanoseconds; types 6 to 8
};
static_assert(sizeof(icb_request) == 24);

enum icb_result : int { kIcbOk = 0, kIcbInvalid = 2, kIcbWrongCount = 5 };

// Null when the arbiter is not there or has no such route. The routes must live on. What a
// suppressible client asks for does not count while the processor sleeps.
npa_client* icbarb_create_client(const char* name, const icb_route* routes, std::uint32_t count);
npa_client* icbarb_create_suppressible_client(const char* name, const icb_route* routes,
                                              std::uint32_t count);

// Replaces all that the client asks for: one request a route, in their order. `kIcbInvalid`: an
// argument is missing, or a request is not sound and the client now asks for nothing.
int icbarb_issue_request(npa_client* client, const icb_request* requests, std::uint32_t count);
void icbarb_complete_request(npa_client* client);
void icbarb_destroy_client(npa_client* client);

// After a sleep in which the buses lost their settings. Nobody calls it on this board, whose buses
// keep them; power saving is a power-off, after which everything starts anew.
void icbarb_restore();

void icbarb_init();  // start-up row `icbarb`
