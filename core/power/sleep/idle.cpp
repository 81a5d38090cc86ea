/*
 * Carries out one turn of the idle thread: it collects the limits, asks the solver for a mode,
 * enters it, waits, and goes the way back. Wherever a mode is impossible, the turn falls back to a
 * plain wait for an interrupt. The interrupt lock is held from the check for messages until the
 * turn ends, so the plan, the sleep and the exit all lie within it. Before the first turn, a
 * solver must be set and `start_idle` must have created the client that the lockless sections use.
 */
#include "core/power/sleep/idle.h"

#include "core/power/coreutils/time_stamp.h"
#include "core/power/npa/resource.h"
#include "core/power/rpm/rpm.h"
#include "core/power/sleep/demands.h"
#include "core/power/sleep/logs.h"
#include "core/power/sleep/solver.h"
#include "platform/hw/interrupts.h"
#include "platform/kernel/kernel.h"

using namespace sleeping;

namespace {

// 1,172 counts, about 61 microseconds; below that the solver is not even asked.
constexpr std::uint64_t kShortestSleep = 2 * kCountsPerSleepTick;

npa_client* lockless;   // of "/core/mutex/lockless_mode"
npa_client* frequency;  // of "/clk/cpu", which only reads; null until that exists

// Nobody else runs now. Ends before every wait, after which somebody might.
class Lockless {
  public:
    Lockless() { npa_issue_scalar_request(lockless, 1); }
    ~Lockless() { npa_issue_scalar_request(lockless, 0); }
    Lockless(const Lockless&) = delete;
    Lockless& operator=(const Lockless&) = delete;
};

// Stops at `kNever` instead of wrapping, since an unlimited sleep would otherwise get a deadline
// that is already over.
std::uint64_t add(std::uint64_t time, std::uint64_t duration) {
    return duration > kNever - time ? kNever : time + duration;
}

// What a sleep was planned as.
struct Plan {
    Choice choice;
    std::uint64_t start;
    std::uint64_t deadline;  // everybody is served again by then
    std::uint64_t wakeup;    // hence the way back begins here
};

void note_wakeup(const Plan& plan, std::uint64_t woken) {
    const std::uint32_t pending = hw::interrupts_pending();
    const std::uint32_t least = plan.choice.latency.enter + plan.choice.latency.exit;
    // `start` was taken before the planning, so the time that took counts in here as well.
    if (woken - plan.start < least) {
        ulog_print(logs.info, "Early wakeup (min_duration: 0x%llx) (ints pending: %s)",
                   std::uint64_t{least}, pending != 0 ? "true" : "false");
    }
    // The difference is unsigned but printed as signed: waking 200 counts ahead of the plan shows
    // as -200. "Rude" means that something other than the planned wake-up ended the sleep.
    ulog_print(logs.statistics,
               "Master wakeup stats (reason: %s) (interrupts pending: %u) (Actual: 0x%llx) "
               "(Expected: 0x%llx) (Err: %lld)",
               woken >= plan.wakeup ? "Scheduled" : "Rude", pending, woken, plan.wakeup,
               woken - plan.wakeup);
}

void note_exit(const Plan& plan) {
    const std::uint64_t now = core_time_stamp();
    if (now <= plan.deadline) return;
    const std::uint64_t late = now - plan.deadline;
    // 192 counts are 10 microseconds, hence the factor: 1,920 counts late are 100 microseconds.
    ulog_print(logs.warnings,
               "WARNING (message: \"Late sleep exit\") (Actual: 0x%llx) (Expected: 0x%llx) (diff "
               "ticks: %lld) (diff us: %lld)",
               now, plan.deadline, late, late * 10 / 192);
}

void sleep_in_mode(const Plan& plan) {
    SynthesizedMode& mode = *plan.choice.mode;
    {
        Lockless alone;
        // The parts get the count at which the way back begins, not the deadline, which lies later
        // by the time the exit needs.
        enter(mode, plan.wakeup);
    }
    if (mode.collapses()) {
        kernel::power_collapse(1, 0);
    } else {
        kernel::wait_for_interrupt();
    }
    // Read ahead of the way back, whose time would otherwise count as sleep in the statistics.
    const std::uint64_t woken = core_time_stamp();
    Lockless alone;
    note_wakeup(plan, woken);
    exit(mode);
    complete_wakeup();
    // Comes last so that the lateness covers the exit of all parts and the update of the wake-up
    // resource.
    note_exit(plan);
}

void note_plain_wait(const Situation& situation) {
    ulog_print(logs.info,
               "Short SWFI (hard duration: 0x%llx) (soft duration: 0x%llx) (latency budget: "
               "0x%08x)",
               situation.hard, situation.soft, situation.budget);
}

// False when a plain wait for an interrupt is all that is possible.
bool sleep_deeply(const Situation& situation, std::uint64_t start) {
    const std::uint32_t enabled = enabled_resources();
    if (enabled == 0 || situation.duration() < kShortestSleep) {
        ulog_print(logs.info,
                   "Short SWFI (hard duration: 0x%llx) (soft duration: 0x%llx) (latency budget: "
                   "0x%08x) (Enabled LPRs: %d)",
                   situation.hard, situation.soft, situation.budget, enabled);
        return false;
    }
    ulog_print(logs.info,
               "Solver entry (cpu frequency: %u) (hard duration: 0x%llx) (soft duration: 0x%llx) "
               "(latency budget: 0x%x)",
               situation.khz, situation.hard, situation.soft, situation.budget);
    const Choice choice = solver->choose(situation);
    ulog_print(logs.info, "Solver exit");
    if (choice.mode == nullptr) {
        note_plain_wait(situation);
        return false;
    }

    const auto& [enter_time, exit_time] = choice.latency;
    const std::uint64_t deadline = add(start, situation.duration());
    // The solver took time too, so what is left is measured again. With a start at 1,000 and a
    // duration of 5,000, the deadline is 6,000; at 1,800 there are 4,200 left, enough for 1,500 to
    // enter and 1,000 to exit.
    const std::uint64_t now = core_time_stamp();
    const std::uint64_t left = deadline > now ? deadline - now : 0;
    if (left < std::uint64_t{enter_time} + exit_time) {
        ulog_print(logs.info,
                   "Short SWFI (reason: not enough time to enter & exit) (enter time: 0x%08x) "
                   "(exit time: 0x%08x) (time til deadline: 0x%llx)",
                   enter_time, exit_time, left);
        return false;
    }
    const std::uint64_t backoff = std::uint64_t{exit_time} + choice.backoff;
    // Continuing that example, a mode backoff of 300 makes 1,300 with the exit, so the wake-up is
    // set to 4,700. The check above does not include the mode's own backoff; the minimum keeps the
    // wake-up from falling before `now`.
    const std::uint64_t wakeup = deadline == kNever ? kNever : deadline - std::min(backoff, left);
    ulog_print(logs.info,
               "Entering modes (hard deadline: 0x%llx) (backoff deadline: 0x%llx) (backoff: "
               "0x%llx) (sleep duration: 0x%llx)",
               deadline, wakeup, backoff, wakeup - now);
    sleep_in_mode({choice, start, deadline, wakeup});
    return true;
}

// Called when the clock resource exists, with its name as the data. Until then, idle turns plan
// with 0 kHz, the slowest case.
void follow_frequency(void*, std::uint32_t, void* name, std::uint32_t) {
    frequency = npa_create_sync_client(static_cast<const char*>(name), "SleepFreqClient",
                                       NPA_CLIENT_REQUIRED, 0, nullptr);
}

}  // namespace

void sleeping::idle() {
    // Read before interrupts are masked and compared once they are: if a request changed it in
    // between, the turn ends without any wait and a later one decides anew.
    const IdlePlugin plugin = idle_plugin();
    const std::uint32_t khz = frequency != nullptr ? frequency->resource->active_state : 0;
    // May allocate memory for a new frequency, so it runs before the interrupt lock is taken. The
    // solver then finds the table ready.
    solver->learn(khz);

    kernel::InterruptLock masked;
    ulog_print(logs.info, "Sleep entry");
    if (rpm_message_in_flight() != 0) {
        ulog_print(logs.info, "Short SWFI (reason: RPM message in flight)");
        return kernel::wait_for_interrupt();
    }
    // Taken before the durations are read, so that a deadline built from both errs on the early
    // side.
    const std::uint64_t start = core_time_stamp();
    const Situation situation{khz, hard_duration(), soft_duration(), latency_budget()};
    if (idle_plugin() != plugin) {
        ulog_print(logs.info, "Sleep cycle skipped (reason: Idle Plugin state changed)");
        return;
    }
    if (plugin == kIdleSwfiOnly) {
        note_plain_wait(situation);
        return kernel::wait_for_interrupt();
    }
    // The deep path has done its own wait when it returns true; a second one here would hold up
    // the work that the interrupt brought.
    if (!sleep_deeply(situation, start)) kernel::wait_for_interrupt();
}

void sleeping::start_idle() {
    lockless = npa_create_sync_client("/core/mutex/lockless_mode", "sleep", NPA_CLIENT_REQUIRED, 0,
                                      nullptr);
    npa_resource_available_cb("/clk/cpu", follow_frequency, nullptr);
}
