// Ends the groups, the last one first.
#include <algorithm>

#include "core/kernel/rcinit/rcecb.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/rcinit/state.h"
#include "core/kernel/results.h"
#include "core/kernel/time_counts.h"
#include "platform/log/log.h"

namespace {

using namespace rcinit;

constexpr std::uint32_t kEnded = 1;

std::uint32_t late_is_fatal = 0;
std::uint32_t log_latency = 0;
std::uint32_t timeout_ms = 8500;  // of all groups together
std::uint32_t group_timeout_ms[kRcinitGroups] = {2000, 250, 250, 250, 250, 250, 250, 5000};

constexpr struct {
    const char* property;
    std::uint32_t* value;
} kSettings[] = {
    {"rcinit_term_err_fatal_enable", &late_is_fatal},
    {"rcinit_term_latency_enable", &log_latency},
    {"rcinit_term_timeout", &timeout_ms},
    {"rcinit_term_timeout_group_0", &group_timeout_ms[0]},
    {"rcinit_term_timeout_group_1", &group_timeout_ms[1]},
    {"rcinit_term_timeout_group_2", &group_timeout_ms[2]},
    {"rcinit_term_timeout_group_3", &group_timeout_ms[3]},
    {"rcinit_term_timeout_group_4", &group_timeout_ms[4]},
    {"rcinit_term_timeout_group_5", &group_timeout_ms[5]},
    {"rcinit_term_timeout_group_6", &group_timeout_ms[6]},
    {"rcinit_term_timeout_group_7", &group_timeout_ms[7]},
};

// A thread for each group: one that hangs holds up none of the others.
void run_callbacks(void* group) {
    const auto index = reinterpret_cast<std::uintptr_t>(group);
    rcecb_run(kGroupNames[index]);
    rcevt_signal(state.milestones[index]);
}

void end_group(std::uintptr_t group, std::uint64_t deadline) {
    const std::uint64_t began = kron_sysclock_get_ticks();
    const std::uint64_t left = deadline > began ? deadline - began : 0;

    kron_signal_t signal;
    kron_signal_init(&signal);
    const rcevt_target target{&signal, kEnded};
    rcevt_register(state.milestones[group], kGroupEnded, kRcevtSignal, target);

    kron_thread_t thread;
    int result = create_thread(&thread, row("rcinit_worker"), "rcinit_term", run_callbacks,
                               reinterpret_cast<void*>(group));
    if (result == kKronOk) {
        result = kron_signal_wait_timed(&signal, kEnded, kSignalClear, nullptr,
                                        std::min(left, group_timeout_ms[group] * kKronCountsPerMs));
    }
    rcevt_unregister(state.milestones[group], kRcevtSignal, target);
    kron_signal_destroy(&signal);

    const auto took = static_cast<unsigned>((kron_sysclock_get_ticks() - began) / kKronCountsPerMs);
    if (result != kKronOk) {
        log_line("rcinit: group %u did not end: %d after %u ms", unsigned(group), result, took);
        if (late_is_fatal != 0) RCINIT_FATAL(group, result, took);
    } else if (log_latency != 0) {
        log_line("rcinit: group %u ended in %u ms", unsigned(group), took);
    }
}

}  // namespace

namespace rcinit {

void read_term_settings() {
    if (state.settings == nullptr) return;
    for (const auto& setting : kSettings) {
        std::uint32_t value;
        if (state.settings(setting.property, &value)) *setting.value = value;
    }
}

void end_groups() {
    const std::uint64_t deadline = kron_sysclock_get_ticks() + timeout_ms * kKronCountsPerMs;
    for (unsigned group = kRcinitGroups; group-- > 0;) end_group(group, deadline);
}

}  // namespace rcinit

bool rcinit_term_register(unsigned group, rcinit_term_callback callback, void* context) {
    return group < kRcinitGroups && rcecb_register(kGroupNames[group], callback, context);
}

void rcinit_term_set_timeout(unsigned group, std::uint32_t timeout) {
    if (group < kRcinitGroups) group_timeout_ms[group] = timeout;
}

std::uint32_t rcinit_term_get_timeout(unsigned group) {
    return group < kRcinitGroups ? group_timeout_ms[group] : 0;
}
