/*
 * Counts votes for the crypto clocks under one mutex. The first vote requests bus bandwidth and
 * then enables the clocks; the last one dropped disables the clocks and then withdraws the
 * bandwidth. Votes in between only change the count.
 */
#include "core/securemsm/clock_vote/clock_vote.h"

#include <span>
#include <utility>

#include "core/kernel/static_mutex.h"
#include "core/power/icb/icbarb.h"
#include "core/power/npa/npa.h"
#include "core/systemdrivers/clock/clock.h"
#include "core/systemdrivers/dal/dal.h"

namespace {

constexpr int kFailed = -1;

constexpr icb_route kRoute = {23, 0};
constexpr struct {
    std::uint64_t peak, average;
} kLevels[] = {
    {2'400'000'000, 111'000'000}, {1'600'000'000, 55'250'000}, {300'000'000, 12'350'000}};

// In the order in which they are switched, on and off.
enum { kAxi, kAhb, kCore, kClockCount };
constexpr const char* kClockNames[] = {"gcc_crypto_axi_clk", "gcc_crypto_ahb_clk",
                                       "gcc_crypto_clk"};

constinit StaticMutex g_mutex;
struct {
    bool asked_for_bus;
    // Null until the arbiter resource exists and the callback has run.
    npa_client* bus;
    DalDeviceHandle* driver;
    ClockNode* clocks[kClockCount];
    std::uint32_t votes;
} g;

void create_bus_client(void*, std::uint32_t, void*, std::uint32_t) {
    g.bus = icbarb_create_suppressible_client("/node/apss/crypto", &kRoute, 1);
}

bool ask_bus(const icb_request& request) {
    // Without a bus client this counts as success, so the clocks can be voted for before the
    // arbiter is there.
    return g.bus == nullptr || icbarb_issue_request(g.bus, &request, 1) == kIcbOk;
}

bool find_clocks() {
    // The handle and the clock ids are kept, so a repeated call looks up only what is still
    // absent.
    if (g.driver == nullptr && DalSys_DeviceAttach(kClockDeviceId, &g.driver) != kDalOk) {
        g.driver = nullptr;
        return false;
    }
    for (int i = 0; i < kClockCount; ++i) {
        if (g.clocks[i] == nullptr && dal_call(g.driver, &ClockInterface::Clock_GetClockId,
                                               kClockNames[i], &g.clocks[i]) != kClockOk) {
            return false;
        }
    }
    return true;
}

bool disable(std::span<ClockNode*> clocks) {
    bool all = true;
    for (ClockNode* clock : clocks) {
        // &= does not short-circuit, so the remaining clocks are disabled even after one has
        // failed.
        all &= dal_call(g.driver, &ClockInterface::Clock_DisableClock, clock) == kClockOk;
    }
    return all;
}

// All of them, or none.
bool enable_clocks() {
    if (!find_clocks() || dal_call(g.driver, &ClockInterface::Clock_ResetClock, g.clocks[kCore],
                                   kClockRelease) != kClockOk) {
        return false;
    }
    for (int i = 0; i < kClockCount; ++i) {
        if (dal_call(g.driver, &ClockInterface::Clock_EnableClock, g.clocks[i]) == kClockOk)
            continue;
        // Undoes only what was enabled: a failure at index 1 disables index 0 alone.
        disable(std::span(g.clocks).first(i));
        return false;
    }
    return true;
}

int drop_vote() {
    const Lock lock(g_mutex);
    // Dropping without a vote does nothing and succeeds. Of two votes the first drop ends here;
    // the second goes on to switch off.
    if (g.votes == 0 || --g.votes != 0) return 0;
    const bool disabled = disable(g.clocks);
    ask_bus({});
    return disabled ? 0 : kFailed;
}

}  // namespace

int crypto_clk_vote(std::uint32_t level) {
    const Lock lock(g_mutex);
    // Registers the callback once, even when the level is then refused.
    if (!std::exchange(g.asked_for_bus, true)) {
        npa_resource_available_cb("/icb/arbiter", create_bus_client, nullptr);
    }
    if (level >= std::size(kLevels)) return kFailed;
    // Only the first vote's level takes effect: after a first vote at level 2, one at level 0
    // leaves the peak at 300'000'000.
    if (g.votes == 0) {
        const auto [peak, average] = kLevels[level];
        if (!ask_bus({.type = kIcbBandwidth, .bandwidth = {peak, average}, .latency = 0})) {
            return kFailed;
        }
        if (!enable_clocks()) {
            // The count is still 0, so the next vote tries everything again.
            ask_bus({});
            return kFailed;
        }
    }
    ++g.votes;
    return 0;
}

int crypto_clk_enable(std::uint32_t level, bool on) {
    return on ? crypto_clk_vote(level) : drop_vote();
}
