#include "core/wiredconnectivity/hsusb/os/task.h"

#include <array>
#include <utility>

#include "core/debugtools/dog/dog.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/services/timer/timer.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/os.h"

namespace {

enum : std::uint32_t { kReport = 1, kCommands = 2, kReceived = 4, kRemoteWakeup = 8 };

constexpr std::uint32_t kWatchdogMs = 60'000;

struct Command {
    void (*function)(void* argument);
    void* argument;
    bool under_giant_lock;
};

struct Queue {
    q_type chains;
    hsu::Delivery delivery;
};

struct {
    std::array<Command, 192> commands;
    std::uint32_t reader, writer;
    std::uint32_t refused;
    std::array<Queue, 4> inboxes;
    kron_signal_t signal;
    std::uint32_t dog;
    std::uint32_t report_ms;
    timer_type report_timer;
} g;

std::uint32_t after(std::uint32_t index) { return (index + 1) % g.commands.size(); }

void report() {
    dog_report(g.dog);
    if (g.report_ms != 0) timer_set(&g.report_timer, g.report_ms, 0, units::kMilliseconds);
}

void start() {
    for (Queue& inbox : g.inboxes) q_init(&inbox.chains);
    kron_signal_init(&g.signal);
    g.dog = dog_register(hsu_os_current_task(), kWatchdogMs);
    g.report_ms = dog_report_get_period(g.dog);
    // Deferrable: no sleep lasts as long as the watchdog waits.
    timer_def_osal(&g.report_timer, nullptr, kTimerNotifySignal, &g.signal, kReport);
    report();
}

void wake_host() {
    const hsu::GiantLock lock;
    HSU_LOG(kBus, "%s, al_task_remote_wakeup_sig");
    jslave_wakeup_host(hsu::kPrimaryCore);
}

void run_commands() {
    while (g.reader != g.writer) {
        const Command command = std::exchange(g.commands[g.reader], {});
        g.reader = after(g.reader);
        if (command.under_giant_lock) hsu_os_giant_lock();
        command.function(command.argument);
        if (command.under_giant_lock) hsu_os_giant_unlock();
    }
}

// What comes meanwhile has its turn after the commands and the other inboxes. A host that sends
// faster than the task delivers would keep those waiting for ever.
void drain(Queue& inbox) {
    const auto [deliver, is_taken] = inbox.delivery;
    for (int waiting = q_cnt(&inbox.chains); waiting != 0; --waiting) {
        auto* chain = static_cast<dsm_item_type*>(q_check(&inbox.chains));
        if (is_taken != nullptr && !is_taken(chain)) return;
        q_get(&inbox.chains);
        deliver != nullptr ? deliver(chain) : dsm_free_packet(&chain);
        dog_report(g.dog);
    }
}

}  // namespace

void hsu_al_task() {
    start();
    rcinit_task_ready();
    for (;;) {
        const std::uint32_t bits = kron_signal_wait(
            &g.signal, kReport | kCommands | kReceived | kRemoteWakeup, kSignalClear);
        if ((bits & kReport) != 0) report();
        if ((bits & kRemoteWakeup) != 0) wake_host();
        if ((bits & kCommands) != 0) run_commands();
        if ((bits & kReceived) == 0) continue;
        for (Queue& inbox : g.inboxes) drain(inbox);
    }
}

bool hsu_al_task_enqueue_cmd(void (*function)(void* argument), void* argument,
                             bool under_giant_lock) {
    HSU_ASSERT(function != nullptr);
    const kernel::InterruptLock lock;
    if (after(g.writer) == g.reader) {
        ++g.refused;
        return false;
    }
    HSU_ASSERT(g.commands[g.writer].function == nullptr);
    g.commands[g.writer] = {function, argument, under_giant_lock};
    g.writer = after(g.writer);
    kron_signal_set(&g.signal, kCommands);
    return true;
}

std::uint32_t hsu_al_task_refused_commands() { return g.refused; }

void hsu_al_task_request_remote_wakeup() { kron_signal_set(&g.signal, kRemoteWakeup); }

void hsu::set_delivery(Inbox inbox, const Delivery& delivery) {
    g.inboxes[static_cast<std::size_t>(inbox)].delivery = delivery;
}

void hsu::post(Inbox inbox, dsm_item_type* chain) {
    if (chain != nullptr) {
        q_put(&g.inboxes[static_cast<std::size_t>(inbox)].chains, q_link(chain, &chain->link));
    }
    kron_signal_set(&g.signal, kReceived);
}
