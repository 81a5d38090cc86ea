// Brings the groups up, one after the other.
#include <cstdio>

#include "core/kernel/rcinit/names.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/rcinit/state.h"
#include "core/kernel/results.h"
#include "core/memory/heap.h"
#include "platform/log/log.h"

namespace {

using namespace rcinit;

// Of the task kinds 4 to 8 only `kRcinitTask` is started here, the others by other means.
constexpr std::uint32_t kFirstTask = 4;
constexpr std::uint32_t kLastCountedTask = 7;
bool has_block_stack(std::uint32_t kind) { return kind == 5 || kind == 7 || kind == 8; }

constexpr std::uint32_t kStackOverhead = 415;  // beside each stack in its block
constexpr std::uint32_t kStackAlignment = 8;

constexpr std::uint32_t aligned(std::uint32_t bytes) {
    return (bytes + kStackAlignment - 1) & ~(kStackAlignment - 1);
}

bool is_rcinit(const rcinit_info& row) { return rcinit_compare(row.name, "rcinit") == 0; }

bool is_function(const rcinit_info& row) {
    return row.kind == kRcinitFunction && row.priority == kRcinitFunctionPriority &&
           row.stack_size == 0 && row.context == nullptr && row.entry != nullptr && !is_rcinit(row);
}

bool takes_stack_block(const rcinit_info& row) {
    return has_block_stack(row.kind) && row.context != nullptr &&
           row.context->stack_block == nullptr && row.entry != nullptr && row.stack_size != 0 &&
           !is_rcinit(row);
}

bool is_task_to_start(const rcinit_info& row) {
    return row.entry != nullptr && row.kind >= kFirstTask && row.kind <= kLastCountedTask &&
           row.priority != kRcinitFunctionPriority && row.stack_size != 0 &&
           row.context != nullptr && !is_rcinit(row) && row.context->entry != kNoEntry;
}

Rows current_rows() { return {state.groups[state.group]}; }

// A group's first policy function may switch to another policy, once.
void apply_policy() {
    state.phase = Phase::kPolicy;
    for (const rcinit_info& row : current_rows()) {
        if (row.kind != kRcinitPolicy || row.context != nullptr || row.stack_size != 0) continue;
        if (row.entry != nullptr && !state.policy_switched) row.entry(0);
        return;
    }
}

void allocate_stacks() {
    state.phase = Phase::kStackSizing;
    const auto next = [](std::uint32_t sum, const rcinit_info& row) {
        return (sum + row.stack_size + kStackOverhead) & ~(kStackAlignment - 1);
    };
    std::uint32_t bytes = 0;
    for (const rcinit_info& row : current_rows()) {
        if (takes_stack_block(row)) bytes = next(bytes, row);
    }
    if (bytes == 0) return;

    state.phase = Phase::kStackAllocation;
    StackBlock& stacks = state.stacks[state.group];
    stacks.block = heap::malloc(aligned(bytes));
    if (stacks.block == nullptr) RCINIT_FATAL(state.group, bytes, 0);
    stacks.start =
        reinterpret_cast<std::uint8_t*>(aligned(reinterpret_cast<std::uintptr_t>(stacks.block)));
    state.stack_bytes += bytes;

    state.phase = Phase::kStackAssignment;
    std::uint32_t offset = 0;
    for (const rcinit_info& row : current_rows()) {
        if (!takes_stack_block(row)) continue;
        row.context->stack_block = stacks.start + offset;
        offset = next(offset, row);
    }
}

void run_functions() {
    state.phase = Phase::kFunctions;
    bool any = false;
    for (const rcinit_info& row : current_rows()) any |= is_function(row);
    if (!any) return;
    kron_signal_set(&state.worker, kWork);
    kron_signal_wait(&state.worker, kWorked, 0);
    kron_signal_clear(&state.worker, kWorked);
}

void start_tasks() {
    state.phase = Phase::kTasks;
    const std::uint32_t ready = rcevt_get_count(state.define);
    std::uint32_t expected = 0;
    for (const rcinit_info& row : current_rows()) {
        if (!is_task_to_start(row)) continue;
        if (row.kind == kRcinitTask) {
            // A task that cannot be created will never be ready.
            if (rcinit_task_spawn(&row, row.entry) != kKronOk) continue;
        } else if (row.kind != kFirstTask && row.context->stack_block == nullptr) {
            continue;
        }
        ++expected;
    }
    if (expected == 0) return;

    state.phase = Phase::kWaiting;
    if (rcevt_wait_count(state.define, ready + expected) == nullptr) {
        RCINIT_FATAL(state.group, ready, expected);
    }
    state.phase = Phase::kReleasing;
    rcevt_signal(state.release);
}

// Rows that nobody started, in as few lines as they need.
void report_idle_rows() {
    char line[160];
    int length = 0;
    const auto flush = [&] {
        if (length != 0) log_line("rcinit: group %u: nothing to start for%s", state.group, line);
        length = 0;
    };
    for (const rcinit_info& row : current_rows()) {
        if (row.entry != nullptr) continue;
        if (row.context != nullptr && row.context->thread != nullptr) continue;
        if (length > 90) flush();
        length += std::snprintf(line + length, sizeof line - length, " %s", row.name);
    }
    flush();
}

}  // namespace

void rcinit_use_policy(const char* name) {
    const rcinit_policy* policy = rcinit_find(state.table.policies, name);
    if (policy == nullptr || state.policy_switched) return;
    state.policy_switched = true;
    state.policy = policy - state.table.policies.data();
    state.groups = policy->groups;
    log_line("rcinit: policy %s", policy->name);
}

namespace rcinit {

void run_worker(void*) {
    for (;;) {
        kron_signal_wait(&state.worker, kWork, 0);
        for (const rcinit_info& row : current_rows()) {
            if (!is_function(row)) continue;
            state.function = &row;
            log_row(row, "starts");
            row.entry(0);
            log_row(row, "returned");
            state.function = nullptr;
        }
        kron_signal_clear(&state.worker, kWork);
        kron_signal_set(&state.worker, kWorked);
    }
}

void start_groups() {
    for (state.group = 0; state.group < kRcinitGroups; ++state.group) {
        log_line("rcinit: group %u", state.group);
        apply_policy();
        allocate_stacks();
        run_functions();
        start_tasks();
        report_idle_rows();
        rcevt_signal(state.milestones[state.group]);
    }
    state.phase = Phase::kStarted;
}

}  // namespace rcinit
