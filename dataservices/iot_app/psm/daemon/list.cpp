/*
 * Collects votes on how long the device may sleep and turns them into one decision. Votes of the
 * clients, the modem and the daemon itself share the array in g, each stamped with the time it
 * came. Before a decision psm_list_adjust_psm_time() wipes the votes that have lapsed, and the
 * rest is judged. In a health check entries without a vote are flagged, an acknowledgement clears
 * the flag, and psm_list_handle_healthcheck() votes for clients still flagged. Adding and removing
 * move the entries, so a pointer to one holds only until then.
 */
#include "dataservices/iot_app/psm/daemon/list.h"

#include <algorithm>
#include <span>

#include "dataservices/iot_app/psm/daemon/core.h"
#include "dataservices/iot_app/psm/daemon/modem.h"
#include "dataservices/iot_app/psm/rtc.h"

namespace {

constexpr std::size_t kMostEntries = 23;  // twenty clients, the absent one, and the daemon's two

struct Vote {
    bool needs_modem;
    std::uint32_t active_s, start_s, end_s;
    std::uint32_t arrival;  // on the real-time clock
    bool is_idle;           // its active time counts as over

    // Of one of its times.
    std::uint32_t left(std::uint32_t Vote::*time, std::uint32_t now) const {
        // Unsigned, so a clock set back gives a huge elapsed time and the vote reads as over. Of
        // 300 seconds voted at 1000, 180 are left at 1120 and none from 1300 on.
        const std::uint32_t elapsed = now - arrival;
        return this->*time > elapsed ? this->*time - elapsed : 0;
    }
};

struct psm_vote_entry {
    std::int32_t id;
    Vote vote;
    bool is_pending;  // it owes an acknowledgement

    bool is_client() const { return id >= 0; }
    // Both times must be non-zero, so assigning an empty Vote withdraws a vote while its entry
    // stays.
    bool is_voted() const { return vote.start_s != 0 && vote.end_s != 0; }
};
using Entry = psm_vote_entry;

struct {
    Entry entries[kMostEntries];  // the newest first
    std::size_t count;
} g;

std::span<Entry> entries() { return {g.entries, g.count}; }

Entry* find(std::int32_t id) {
    const auto found = std::ranges::find(entries(), id, &Entry::id);
    return found != entries().end() ? &*found : nullptr;
}

// Null: nobody has the place of such a client.
Entry* find_former(std::int32_t id) {
    const auto found = std::ranges::find_if(entries(), [=](const Entry& entry) {
        // With twenty places, ids 3 and 23 would share one. The tests for clients keep the
        // daemon's negative ids from taking or losing a place.
        return id >= 0 && entry.is_client() && entry.id % kPsmPlaces == id % kPsmPlaces;
    });
    return found != entries().end() ? &*found : nullptr;
}

Entry* add(std::int32_t id) {
    // The newcomer gets the slot of the former holder, so this works in a full list too.
    if (Entry* former = find_former(id)) return &(*former = {id, {}, false});
    if (g.count == kMostEntries) return nullptr;
    ++g.count;
    // The count is raised first so that the range takes in the free slot at the end; the last
    // entry moves there and slot 0 becomes free.
    std::shift_right(g.entries, g.entries + g.count, 1);
    g.entries[0] = {id, {}, false};
    return g.entries;
}

// An entry that is there keeps what it says of the modem.
void renew_own_vote(Entry* entry, std::int32_t id, std::uint32_t seconds, bool needs_modem) {
    if (entry == nullptr) {
        entry = add(id);
        if (entry == nullptr) return;
        entry->vote.needs_modem = needs_modem;
    }
    entry->vote.start_s = entry->vote.end_s = seconds;
    entry->vote.arrival = psm::now();
}

// Applications may start up to a minute late: as many as were there before the sleep are waited for
// that long.
bool lacks_somebody() {
    constexpr std::uint32_t kPatienceSeconds = 90;
    // A number never stored counts as 0, and then nobody is waited for. With 3 stored and 2 there,
    // this is true until 90 seconds after psm_core.start.
    return psm_list_count_joined() < psm::modem_settings.joined.value_or(0) &&
           psm::now() - psm_core.start < kPatienceSeconds;
}

int psm_list_adjust_psm_time() {
    std::uint32_t now = 0;
    if (entries().empty() || psm_rtc_get_time(&now) != 0) return -1;
    for (Entry& entry : entries()) {
        const Vote& vote = entry.vote;
        // The vote lapses when either time has run out: one with start 100 and end 200 goes after
        // 100 seconds. It is wiped whole, its active time included.
        const bool holds = vote.left(&Vote::start_s, now) != 0 && vote.left(&Vote::end_s, now) != 0;
        if (entry.is_voted() && !holds) entry.vote = {};
    }
    // Only a modem that is in control has a say without a vote.
    const Entry* modem = find(psm::kModemVoter);
    if (modem != nullptr && !modem->is_voted() && !psm::modem_controls())
        psm_list_remove_client(psm::kModemVoter);
    // Looked up only now, because the removal above may have moved the entries.
    const Entry* absent = find(kPsmAbsentVoter);
    if (absent != nullptr && !absent->is_voted()) psm_list_remove_client(kPsmAbsentVoter);
    return 0;
}

// The set points into the caller's array, which has to outlive it. An entry without a vote goes in
// too, with 0 left for both times.
psm_wake_interval_set psm_list_make_interval_group(psm_wake_interval (&room)[kMostEntries]) {
    if (entries().empty()) PSM_LOG("No clients present.. Exit");
    std::ranges::transform(entries(), room, [now = psm::now()](const Entry& entry) {
        const Vote& vote = entry.vote;
        return psm_wake_interval{psm_in(vote.left(&Vote::start_s, now)),
                                 psm_in(vote.left(&Vote::end_s, now)), vote.needs_modem};
    });
    return {std::ssize(entries()), room};
}

// The end of the window when the next voter wants to be woken soon after it, else its start.
std::uint32_t moment_in(const psm_wake_interval& window,
                        std::span<const psm_wake_interval> sorted) {
    // The first hit is the nearest start only if the intervals ascend by start.
    const auto next = std::ranges::find_if(
        sorted, [&](const auto& one) { return one.start.seconds > window.start.seconds; });
    if (next == sorted.end()) {
        psm::log("psm_list_get_psm_time", "No next wakeup interval");
        return window.start.seconds;
    }
    psm::log("psm_list_get_psm_time", "Next wakeup interval start %u end %u", next->start.seconds,
             next->end.seconds);
    // Signed and in 64 bits, as the next start may lie before the window's end and an unsigned
    // difference would wrap. For a window of 100 to 160 and a pull_s of 30, a next start at 180
    // gives a gap of 20 and the answer 160; one at 400 gives 240 and the answer 100.
    const std::int64_t gap = std::int64_t{next->start.seconds} - window.end.seconds;
    return gap <= psm_core.config.pull_s ? window.end.seconds : window.start.seconds;
}

}  // namespace

int psm_list_add_newclient(std::int32_t id) {
    psm::Call call;
    if (find(id) != nullptr) {
        PSM_LOG("client with client_fd - %d already exist", id);
    } else if (add(id) == nullptr) {
        PSM_LOG("failed to allocate memory for newclient node");
        return call.ends(-1);
    }
    return call.ends(0);
}

int psm_list_remove_client(std::int32_t id) {
    psm::Call call;
    // The entries that stay keep their order, and what comes back is the leftover tail, whose size
    // is the number removed. Lowering the count hides it.
    const std::size_t removed = std::ranges::remove(entries(), id, &Entry::id).size();
    g.count -= removed;
    return call.ends(removed != 0 ? 0 : -1);
}

int psm_list_get_number_of_clients(bool counts_all) {
    return counts_all ? std::ssize(entries()) : std::ranges::count_if(entries(), &Entry::is_client);
}

int psm_list_send_psmstatus_to_allclients(psm_status status, psm_reason reason) {
    psm::Call call;
    if (entries().empty()) PSM_LOG("No clients registered... No need to send psm status");
    int result = 0;
    for (const Entry& entry : entries()) {
        if (!entry.is_client()) continue;
        result = psm_core_send_psm_status(entry.id, status, reason);
        if (result != 0) PSM_LOG("Failed to update status to client with fd - %d", entry.id);
    }
    return call.ends(result);
}

int psm_list_update_info(std::int32_t id, std::uint32_t active_s, std::uint32_t start_s,
                         std::uint32_t end_s, bool needs_modem) {
    psm::Call call;
    Entry* entry = find(id);
    // Only the absent voter gets an entry by voting; a client must have been added before.
    if (entry == nullptr && id == kPsmAbsentVoter) entry = add(id);
    if (entry == nullptr) {
        PSM_LOG("Failed to find client with fd - %d", id);
        return call.ends(-1);
    }
    PSM_LOG("client with client_fd found");
    // The whole vote is replaced, so an active time that was declared over runs again from now.
    entry->vote = {needs_modem, active_s, start_s, end_s, psm::now(), false};
    PSM_LOG("Updated active time %d, start_psm time %d end_psm_time %d arrival time %d",
            int(active_s), int(start_s), int(end_s), int(entry->vote.arrival));
    return call.ends(0);
}

void psm_list_reset_timeinfo(std::int32_t id) {
    if (Entry* entry = find(id)) entry->vote = {};
}

void psm_list_reset_all_clients_timeinfo() {
    for (Entry& entry : entries()) entry.vote = {};
}

void psm_list_add_auto_ready_info(std::uint32_t seconds) {
    PSM_LOG("Time in PSM recieved in indication is: %d", int(seconds));
    // Kept with a time of 0, the entry would count as undecided and block
    // psm_list_check_all_clients_ready() while the modem is in control.
    if (seconds == 0) {
        PSM_LOG("Zero PSM Time, Special case. Skip adding in list");
        return void(psm_list_remove_client(psm::kModemVoter));
    }
    Entry* entry = find(psm::kModemVoter);
    if (entry != nullptr) PSM_LOG("Auto ready entry already available");
    renew_own_vote(entry, psm::kModemVoter, seconds, true);
}

void psm_list_add_oos_info(std::uint32_t seconds, bool needs_modem) {
    Entry* entry = find(psm::kOutOfServiceVoter);
    if (entry != nullptr) PSM_LOG("OOS information already available. Updating");
    renew_own_vote(entry, psm::kOutOfServiceVoter, seconds, needs_modem);
}

int psm_list_check_all_clients_ready() {
    psm::Call call;
    // Comes first, so that a lapsed vote counts as undecided below.
    psm_list_adjust_psm_time();
    const auto is_absent = [](const Entry& entry) { return entry.id == kPsmAbsentVoter; };
    if (std::ranges::all_of(entries(), is_absent)) {
        PSM_LOG("No clients registered... No need to enter PSM mode");
        return call.ends(-1);
    }
    psm_core.awaits_somebody = lacks_somebody();
    if (psm_core.awaits_somebody) {
        PSM_LOG("Somebody has yet to join");
        // The daemon's own vote is short, and counts from the end of the wait.
        if (Entry* own = find(psm::kOutOfServiceVoter)) own->vote.arrival = psm::now();
        psm_core_start_health_check();  // which decides anew
        return call.ends(-1);
    }
    // The modem's and the daemon's entries can hold things up as well as a client's.
    const auto undecided = std::ranges::find(entries(), false, &Entry::is_voted);
    if (undecided == entries().end()) return call.ends(0);
    PSM_LOG("client_fd - %d is not yet ready to enter PSM mode", undecided->id);
    return call.ends(-1);
}

std::uint32_t psm_list_count_joined() {
    return std::ranges::count_if(entries(), [](const Entry& entry) {
        return entry.is_client() || entry.id == kPsmAbsentVoter;
    });
}

// A vote for no time is none: it would never expire, and bar every later one.
bool psm_list_check_client_voted(std::int32_t id) {
    psm::Call call;
    if (entries().empty()) PSM_LOG("No clients registered... Client did not vote previously");
    // More than a query: it wipes the lapsed votes of all entries, so that one that has run out
    // does not read as voted.
    psm_list_adjust_psm_time();
    const Entry* entry = find(id);
    if (entry == nullptr || !entry->is_voted()) return call.ends(false);
    PSM_LOG("client_fd - %d already voted valid PSM at %d", id, int(entry->vote.arrival));
    return call.ends(true);
}

int psm_list_get_max_active_time(std::uint32_t* seconds) {
    if (seconds == nullptr || entries().empty()) return -1;
    *seconds = 0;
    for (const Entry& entry : entries()) *seconds = std::max(*seconds, entry.vote.active_s);
    PSM_LOG("max active time - %d", int(*seconds));
    return 0;
}

std::uint32_t psm_list_get_active_time_left() {
    const std::uint32_t now = psm::now();
    std::uint32_t left = 0;
    for (const Entry& entry : entries()) {
        // The longest remainder counts: 30 voted at 100 and 10 voted at 115 leave 10 and 5 at 120,
        // so the answer is 10.
        if (!entry.vote.is_idle) left = std::max(left, entry.vote.left(&Vote::active_s, now));
    }
    return left;
}

void psm_list_end_active_times() {
    for (Entry& entry : entries()) entry.vote.is_idle = true;
}

int psm_list_get_psm_time(std::uint32_t* seconds, bool* needs_modem) {
    psm::Call call;
    const bool has_time = psm_list_adjust_psm_time() == 0;
    psm_wake_interval intervals[kMostEntries], window{};
    psm_wake_interval_set set = psm_list_make_interval_group(intervals);
    // Tested before the clock's result, because the adjustment fails for an empty list too.
    // Further down a failure can only mean the clock.
    if (set.count == 0) return call.ends(-1);
    const psm_result result = psm_client_optimal_interval(0, &set, &window);
    PSM_LOG("PSM client get optimal interval return value %d", result);

    const std::uint32_t moment = moment_in(window, std::span(intervals).first(set.count));
    PSM_LOG("least psm time before bootup adjustment- %u", moment);
    if (!has_time || moment == 0) {
        PSM_LOG("%s", has_time ? "Adjusted psm time is negative" : "Failed to retrieve RTC time");
        return call.ends(-1);
    }
    if (seconds != nullptr) *seconds = moment;
    if (needs_modem != nullptr) *needs_modem = window.needs_modem != 0;
    return call.ends(0);
}

void psm_list_reset_healthcheck_flag() {
    // Or-ed in, so a debt from an earlier round stays even if the entry has voted since. The
    // daemon's entries may be flagged too, but psm_list_handle_healthcheck() passes over them.
    for (Entry& entry : entries()) entry.is_pending |= !entry.is_voted();
}

void psm_list_client_healthcheck(std::int32_t id) {
    if (Entry* entry = find(id)) entry->is_pending = false;
}

int psm_list_handle_healthcheck() {
    psm::Call call;
    if (entries().empty()) PSM_LOG("No clients registered...");
    int result = 0;
    for (const Entry& entry : entries()) {
        if (!entry.is_client() || !entry.is_pending) continue;
        PSM_LOG("client_fd - %d health check failed", entry.id);
        // This writes the vote of an entry that is there and adds none, so the list does not move
        // under the loop.
        psm_list_healthcheck_failure(entry.id);
        result = -1;
    }
    return call.ends(result);
}

int psm_list_healthcheck_failure(std::int32_t id) {
    const std::uint32_t seconds = psm_pcx_get_oos_duration();
    // With an out-of-service time of 0 the entry would still be without a vote, as is_voted()
    // wants both times non-zero.
    return psm_list_update_info(id, 0, seconds, seconds, true);
}
