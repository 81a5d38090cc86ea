// The logic rail carries what running clocks and sources need.
#include "core/systemdrivers/clock/nodes.h"

namespace {

constexpr char kRail[] = "/vdd/cx";

ClockDriverCtxt& driver = clock_driver_context;

ClockVRegLevelType& tally(ClockNeed need) {
    return need == ClockNeed::kRequired ? driver.required : driver.suppressible;
}

void ask(const ClockVRegLevelType& votes) {
    if (votes.client != nullptr) npa_issue_scalar_request(votes.client, votes.corner);
}

// Finds the highest corner with a vote and asks the rail for it if it changed. While deferred, or
// before the rail's client exists, the corner is only remembered; clock_voltage_resume or
// rail_available sends it later. A lower corner is sent without waiting, a higher one is not,
// since its user needs the voltage first.
void update(ClockVRegLevelType& votes) {
    std::uint8_t highest = kCornerCount - 1;
    while (highest > kCornerOff && votes.votes[highest] == 0) --highest;
    const std::uint8_t before = votes.corner;
    if (highest == before) return;
    votes.corner = highest;
    if (driver.voltage_deferred) return;
    if (highest < before && votes.client != nullptr) {
        npa_set_request_attribute(votes.client, kNpaFireAndForget);
    }
    ask(votes);
}

void rail_available(void*, std::uint32_t, void*, std::uint32_t) {
    ClockLock lock;
    driver.required.client =
        npa_create_sync_client(kRail, "clock", NPA_CLIENT_REQUIRED, 0, nullptr);
    driver.suppressible.client =
        npa_create_sync_client(kRail, "clock", NPA_CLIENT_SUPPRESSIBLE, 0, nullptr);
    ask(driver.required);
    ask(driver.suppressible);
}

}  // namespace

void clock_vote(ClockVote& vote, std::uint32_t corner, ClockNeed need) {
    // A corner out of range leaves the old vote standing.
    if (corner >= kCornerCount) return;
    std::uint32_t& old = tally(vote.need).votes[vote.corner];
    // A vote that was never cast has nothing to take back, hence the test for 0.
    if (old != 0) --old;
    vote = {static_cast<std::uint8_t>(corner), need};
    ++tally(need).votes[corner];
    // Both tallies are updated only after the move, so neither sees the vote missing in between.
    update(driver.required);
    update(driver.suppressible);
}

void clock_voltage_start() { npa_resource_available_cb(kRail, rail_available, nullptr); }

void clock_voltage_defer() {
    ClockLock lock;
    driver.voltage_deferred = true;
}

void clock_voltage_resume(bool issue) {
    ClockLock lock;
    driver.voltage_deferred = false;
    if (!issue) return;
    ask(driver.required);
    ask(driver.suppressible);
}
