// The task `rcinit`: start-up, then the wait for the shutdown request.
#include "core/kernel/rcinit/rcinit.h"

#include "core/kernel/rcinit/names.h"
#include "core/kernel/rcinit/rcecb.h"
#include "core/kernel/rcinit/state.h"
#include "core/kernel/results.h"
#include "platform/log/log.h"

namespace rcinit {

State state;

// Never returns null: a missing row is fatal, with the hash of its name as the first value, so
// callers use the result unchecked.
const rcinit_info& row(const char* name) {
    const rcinit_info* found = rcinit_lookup(name);
    if (found == nullptr) RCINIT_FATAL(rcinit_hash(name), 0, 0);
    return *found;
}

void log_row(const rcinit_info& info, const char* what) {
    log_line("rcinit: group %u: %s (%08x) %s", state.group, info.name, info.hash, what);
}

}  // namespace rcinit

namespace {

using namespace rcinit;

constexpr std::uint32_t kShutdown = 1;

rcevt_event* event(const char* name) {
    rcevt_event* made = rcevt_create(name);
    if (made == nullptr) RCINIT_FATAL(rcinit_hash(name), 0, 0);
    return made;
}

void prepare() {
    state.phase = Phase::kEntered;
    const rcinit_policy* policy = rcinit_find(state.table.policies, "default");
    if (policy == nullptr) RCINIT_FATAL(0, 0, 0);
    read_term_settings();

    for (unsigned group = 0; group < kRcinitGroups; ++group) {
        // Made before any group starts, so that a want of memory is fatal here and not halfway
        // through start-up.
        state.milestones[group] = event(kGroupNames[group]);
    }
    state.define = event("rci:define");
    state.release = event("rci:defack");

    // The policy is kept as its index in the table: 0 for "default" when "small" follows it.
    state.policy = policy - state.table.policies.data();
    state.groups = policy->groups;
    state.group = 0;
    if (kron_tls_create_key(&state.task_key, nullptr) != kKronOk) RCINIT_FATAL(0, 0, 0);

    // Comes before the creation of the thread, which may run before `create_thread` returns.
    kron_signal_init(&state.worker);
    const rcinit_info& worker = row("rcinit_worker");
    if (create_thread(&worker.context->thread, worker, worker.name, run_worker, nullptr) !=
        kKronOk) {
        RCINIT_FATAL(worker.hash, 0, 0);
    }
}

void run(void*) {
    kron_signal_t signal;
    kron_signal_init(&signal);
    const rcevt_target on_shutdown{&signal, kShutdown};

    prepare();
    start_groups();

    // Null when the request has come already, or for want of memory.
    rcevt_event* shutdown = event("ssr:shutdown");
    const bool waits = rcevt_register(shutdown, 1, kRcevtSignal, on_shutdown) != nullptr;
    // No registration and a count of 0 leave just the want of memory. Without this check that
    // would pass for a request and shut the system down.
    if (!waits && rcevt_get_count(shutdown) == 0) RCINIT_FATAL(0, 0, 0);
    // The callbacks run before the event is signalled, so whoever waits for "initgroups" finds
    // their work done. At shutdown the order is reversed: the event first, then the callbacks.
    rcecb_run("initgroups");
    log_line("rcinit: initgroups");
    rcevt_signal_by_name("initgroups");

    state.phase = Phase::kShutdownWait;
    if (waits) kron_signal_wait(&signal, kShutdown, kSignalClear);
    // The signal lives on this stack, so its registration must go before it does. If none was
    // made, this finds nothing and changes nothing.
    rcevt_unregister(shutdown, kRcevtSignal, on_shutdown);
    kron_signal_destroy(&signal);

    state.phase = Phase::kTerminating;
    log_line("rcinit: termgroups");
    rcevt_signal_by_name("termgroups");
    rcecb_run("termgroups");
    end_groups();
    log_line("rcinit: ssr:ack");
    rcevt_signal_by_name("ssr:ack");
    state.phase = Phase::kTerminated;
}

}  // namespace

void rcinit_start(const rcinit_table& table, rcinit_setting_reader settings) {
    // Must be set before `row` looks up the first name. The spans are copied but not the arrays
    // behind them, which have to outlive the framework.
    state.table = table;
    state.settings = settings;
    const rcinit_info& self = row("rcinit");
    if (create_thread(&self.context->thread, self, "RCINIT", run, nullptr) != kKronOk) {
        RCINIT_FATAL(self.hash, 0, 0);
    }
}
