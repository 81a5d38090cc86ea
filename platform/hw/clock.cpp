/*
 * Keeps the count and a list of alarms sorted by time, and serves what is due from three places:
 * take_interrupts, busy_wait and wait_for_event. All three go through serve, which fires alarms,
 * polls files and takes interrupt lines until no alarm is due. In virtual mode busy_wait and jump
 * move the count; in host mode it is the host's clock minus host_zero, with a host signal set for
 * the next alarm or tick. processor.attention tells that something needs serving sooner.
 */
#include "platform/hw/clock.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "platform/hw/host_ticks.h"
#include "platform/hw/processor.h"

namespace hw {

Processor processor;

namespace {

constexpr std::uint64_t kTick = 192'000;
constexpr std::uint64_t kWorthSleeping = kCountsPerSecond / 10'000;

ClockMode mode = ClockMode::kVirtual;
std::uint64_t now;        // virtual mode
std::uint64_t host_zero;  // host mode: what the host's clock showed at count 0

Alarm* first;  // by time, then in the order of setting
std::uint64_t polled_tick;
std::uint32_t waits;

// Host mode.
std::uint64_t next_signal = kNever;  // never later than the next alarm while threads run
std::uint64_t served;
std::uint64_t served_until;
std::atomic<std::uint64_t> kernel_call_at;  // processor time; read in host signals

std::uint64_t next_due() { return first != nullptr ? first->due : kNever; }

// Strictly later than the given time: 191'999 gives 192'000, but 192'000 gives 384'000.
std::uint64_t next_tick(std::uint64_t time) { return (time / kTick + 1) * kTick; }

// Books the time since the last call up to `most` and drops the rest: a gap of 500'000 with a
// limit of 192'000 adds 192'000.
void serve_time(std::uint64_t time, std::uint64_t most) {
    served += std::min(time - served_until, most);
    served_until = time;
}

void start_signals(std::uint64_t time) {
    const std::uint64_t wanted = std::min(next_due(), next_tick(time));
    if (wanted == next_signal) return;
    next_signal = wanted;
    host_ticks_start(host_zero + wanted);
}

void stop_signals() {
    if (next_signal == kNever) return;
    next_signal = kNever;
    host_ticks_stop();
}

void fire(Alarm& alarm) {
    // Taken off the list first, so that the handler may set the same alarm again.
    alarm_clear(alarm);
    const InterruptContext context;
    alarm.fire(alarm.context);
}

// The devices work up to now.
void run_devices(std::uint64_t time) {
    while (next_due() <= time) fire(*first);
    const bool announced = host_input_came();
    if (!files_watched() || (!announced && polled_tick == time / kTick)) return;
    polled_tick = time / kTick;
    poll_files();
}

// A handler may take its time, or set an alarm that is due at once. Takes and gives the time: under
// an emulator each reading of the host's clock is a system call.
std::uint64_t serve(std::uint64_t time) {
    const bool within_another = std::exchange(processor.serving, true);
    do {
        // Cleared before the devices run, so that an alarm set by a handler can raise it again.
        processor.attention = 0;
        run_devices(time);
        if (interrupts_open()) take_lines();
        time = clock_now();
    } while (next_due() <= time);
    processor.serving = within_another;
    // Lines that are still pending keep attention set, so that wait_for_event does not sleep over
    // them.
    if (lines_pending()) processor.attention = 1;
    return time;
}

// Gives false when no input is ready, no alarm is set and no file is watched: nothing could then
// end the wait.
bool jump() {
    if (poll_files()) return true;
    if (first != nullptr) {
        now = std::max(now, first->due);
        return true;
    }
    if (!files_watched()) return false;
    wait_for_files(kNever);
    return true;
}

void sleep_until_due() {
    stop_signals();
    const std::uint64_t before = clock_now();
    const std::uint64_t due = next_due();
    if (due > before) wait_for_files(due == kNever ? kNever : due - before);
    // The planned length of the sleep counts in full; waking late adds at most one tick.
    serve_time(clock_now(), due == kNever ? kNever : std::max(due, before) - before + kTick);
    // Bursts of work too short for a signal must not add up to a hung thread.
    kernel_call_at = host_processor_time();
}

}  // namespace

void clock_mode(ClockMode wanted) {
    // Read in the old mode, before the switch, so that the count goes on without a jump: at count
    // 500 with the host's clock at 9000, host_zero becomes 8500.
    const std::uint64_t time = clock_now();
    mode = wanted;
    now = time;
    host_zero = host_clock() - time;
    served = served_until = time;
}

ClockMode clock_mode() { return mode; }

std::uint64_t clock_now() { return mode == ClockMode::kVirtual ? now : host_clock() - host_zero; }

std::uint64_t clock_served() {
    if (mode == ClockMode::kVirtual) return now;
    return served + std::min(clock_now() - served_until, kTick);
}

std::uint32_t clock_waits() { return waits; }

std::uint64_t clock_since_kernel_call() {
    return mode == ClockMode::kVirtual ? 0 : host_processor_time() - kernel_call_at;
}

void alarm_set(Alarm& alarm, std::uint64_t due) {
    alarm_clear(alarm);
    Alarm** place = &first;
    while (*place != nullptr && (*place)->due <= due) place = &(*place)->next;
    alarm.due = due;
    alarm.next = *place;
    *place = &alarm;
    // While threads run, the next kernel call moves the host's signal forward.
    const std::uint64_t looked_at = mode == ClockMode::kVirtual ? now + 1 : next_signal;
    // In virtual mode this concerns alarms due now or earlier: at 100, one for 100 passes and one
    // for 101 does not. While no signal is set, the next start_signals looks at the list anyway.
    if (looked_at != kNever && due < looked_at) processor.attention = 1;
}

void alarm_clear(Alarm& alarm) {
    for (Alarm** place = &first; *place != nullptr; place = &(*place)->next) {
        if (*place != &alarm) continue;
        *place = alarm.next;
        break;
    }
    alarm.next = nullptr;
    alarm.due = kNever;
}

void busy_wait(std::uint64_t counts) {
    const std::uint64_t end = clock_now() + counts;
    for (;;) {
        ++waits;
        if (mode == ClockMode::kVirtual) {
            // Stops at each alarm on the way, so that it fires at its own count: from 100, with
            // 1000 to wait and an alarm at 300, time moves to 300, is served, then moves to 1100.
            std::uint64_t step = std::min(end, next_due());
            if (files_watched()) step = std::min(step, next_tick(now));
            now = std::max(now, step);
        } else {
            const std::uint64_t time = clock_now();
            const std::uint64_t until = std::min(end, next_due());
            // With 1920 counts or less to go, a tenth of a millisecond, the loop spins instead of
            // sleeping.
            if (until > time + kWorthSleeping) wait_for_files(until - time);
            serve_time(clock_now(), kNever);
            if (host_tick_came()) kernel_call_at = host_processor_time();
        }
        serve(clock_now());
        if (processor.interrupted != nullptr) processor.interrupted();
        if (clock_now() >= end) return;
    }
}

void take_interrupts() {
    if (mode == ClockMode::kVirtual) {
        if (interrupts_open()) serve(now);
        return;
    }
    // Stands before the test for open interrupts, so that a tick restarts the measured processor
    // time even when nothing can be served.
    if (host_tick_came()) kernel_call_at = host_processor_time();
    if (!interrupts_open()) return;
    const std::uint64_t time = clock_now();
    serve_time(time, kTick);
    start_signals(serve(time));
}

// Declines while attention is set, as that work goes first. The alarm fires without the clock
// moving to its time.
bool fire_at_idle() {
    if (processor.attention) return false;
    Alarm* alarm = first;
    while (alarm != nullptr && !alarm->at_idle) alarm = alarm->next;
    if (alarm == nullptr) return false;
    fire(*alarm);
    return true;
}

bool wait_for_event() {
    const bool host = mode == ClockMode::kHost;
    if (!processor.attention && !fire_at_idle()) {
        ++waits;
        if (host) {
            sleep_until_due();
        } else if (!jump()) {
            return false;
        }
    }
    const std::uint64_t time = serve(clock_now());
    if (host) start_signals(time);
    return true;
}

}  // namespace hw
