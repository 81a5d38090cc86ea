// Tasks: their threads and the handshake.
#include <cstring>

#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/rcinit/state.h"
#include "core/kernel/results.h"
#include "core/kernel/start_thread.h"
#include "platform/log/log.h"

namespace rcinit {

int create_thread(kron_thread_t* out, const rcinit_info& task, const char* name,
                  void (*entry)(void* argument), void* argument) {
    return start_thread(out, name, static_cast<std::uint16_t>(task.priority), task.stack_size,
                        entry, argument);
}

}  // namespace rcinit

namespace {

using namespace rcinit;

constexpr std::uint8_t kStackFill = 0xA5;

void run_task(void* argument) {
    const auto& task = *static_cast<const rcinit_info*>(argument);
    kron_tls_set_specific(state.task_key, reinterpret_cast<std::uintptr_t>(&task));

    const std::uintptr_t entry = task.context->entry;
    if (entry == 0 || entry == kNoEntry) return;
    log_row(task, "starts");
    reinterpret_cast<rcinit_entry>(entry)(0);
    log_row(task, "returned");
}

// The row of the calling thread; null when it is none of ours.
const rcinit_info* own_row() {
    if (state.task_key < 0) return nullptr;
    return reinterpret_cast<const rcinit_info*>(kron_tls_get_specific(state.task_key));
}

bool in_group(const rcinit_info* task, unsigned group) {
    for (const rcinit_info& row : Rows{state.groups[group]}) {
        if (&row == task) return true;
    }
    return false;
}

bool group_0_functions_run() { return state.group == 0 && state.phase == Phase::kFunctions; }

}  // namespace

int rcinit_task_spawn(const rcinit_info* task, rcinit_entry entry) {
    if (task->context->stack_block != nullptr) {
        std::memset(task->context->stack_block, kStackFill, task->stack_size);
    }
    task->context->entry = reinterpret_cast<std::uintptr_t>(entry);
    const int result = create_thread(&task->context->thread, *task, task->name, run_task,
                                     const_cast<rcinit_info*>(task));
    if (result != kKronOk) log_row(*task, "cannot be created");
    return result;
}

void rcinit_start_task(const rcinit_info* task, rcinit_entry entry) {
    if (task == nullptr || entry == nullptr) RCINIT_FATAL(0, 0, 0);
    if (!group_0_functions_run()) RCINIT_FATAL(task->hash, state.group, state.phase);
    if (task->entry != nullptr || !in_group(task, 0)) RCINIT_FATAL(task->hash, 0, 0);
    if (task->kind != kRcinitTask) {
        log_line("rcinit: task %s: kind %u is not supported", task->name, task->kind);
        RCINIT_FATAL(task->hash, task->kind, 0);
    }

    kron_signal_init(&state.started_task);
    if (rcinit_task_spawn(task, entry) == kKronOk) {
        kron_signal_wait(&state.started_task, kTaskReady, kSignalClear);
    }
    kron_signal_destroy(&state.started_task);
}

void rcinit_task_ready() {
    const rcinit_info* task = own_row();
    if (task == nullptr) {
        char name[17] = "";
        kron_thread_get_name(name, sizeof name);
        log_line("rcinit: %s is no task of rcinit", name);
        return;
    }
    if (group_0_functions_run()) {
        log_row(*task, "is ready");
        kron_signal_set(&state.started_task, kTaskReady);
        return;
    }

    const std::uint32_t releases = rcevt_get_count(state.release);
    log_row(*task, "is ready");
    rcevt_signal(state.define);
    if (rcevt_wait_count(state.release, releases + 1) == nullptr) RCINIT_FATAL(task->hash, 0, 0);
}
