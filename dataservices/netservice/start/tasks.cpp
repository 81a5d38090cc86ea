// The stack's tasks. Each sleeps on its signal while it has nothing to do or to time.
#include "dataservices/netservice/ipv4/ipv4.h"
#include "dataservices/netservice/ipv6/ipv6.h"
#include "dataservices/netservice/ping/ping.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/start/inner.h"
#include "dataservices/netservice/start/start.h"

using net::hooks;
using net::Signal;

namespace {

bool start_up_is_done;

void wait_for(Signal signal) { net_sig_wait(net::signal_of(signal), net::kForever); }

// Once woken, runs the step at that period until it says that nothing is left to time.
[[noreturn]] void tick(Signal signal, std::uint32_t period_ms, bool (*step)()) {
    for (;;) {
        wait_for(signal);
        do {
            net_sleep_ms(period_ms);
        } while (step());
    }
}

bool tcp_step() { return hooks.tcp_tick != nullptr && hooks.tcp_tick(); }
bool dns_step() { return hooks.dns_tick != nullptr && hooks.dns_tick(); }

bool fragment_step() {
    const net::Locked lock;
    const bool has_ipv4 = net::age_fragments();
    return net::age_fragments6() || has_ipv4;
}

bool arp_nat_step() {
    arp_age();
    const net::Locked lock;
    if (hooks.nat_age != nullptr) hooks.nat_age();
    return net::age_neighbours() || arp_busy() != 0 ||
           (hooks.nat_busy != nullptr && hooks.nat_busy() != 0);
}

[[noreturn]] void netmain() {
    while (!start_up_is_done) kron_thread_sleep_ticks(kernel::kCountsPerTick);
    for (;;) {
        wait_for(Signal::kNetmain);
        pktdemux();
    }
}

[[noreturn]] void dns_proxy() {
    for (;;) {
        wait_for(Signal::kDnsProxy);
        if (hooks.dns_proxy_task != nullptr) hooks.dns_proxy_task();
    }
}

struct Task {
    const char* name;
    std::uint16_t first_priority;
    std::uint16_t priority;  // which it gives itself
    void (*body)();
};
constexpr Task kTasks[] = {
    {"netmain", 190, 37, netmain},
    {"ping", 195, 38, ping_serve},
    {"tcp tick", 195, 36, [] { tick(Signal::kTcpTick, 10, tcp_step); }},
    {"Ip Frag tick", 195, 42, [] { tick(Signal::kFragmentTick, 100, fragment_step); }},
    {"arp_nat tick", 195, 51, [] { tick(Signal::kArpNatTick, 1000, arp_nat_step); }},
    {"dns_proxy", 195, 43, dns_proxy},
    {"dnstick", 195, 41, [] { tick(Signal::kDnsTick, 1000, dns_step); }},
};
std::array<net_task, std::size(kTasks)> created;

void enter(void* row) {
    const Task& task = *static_cast<const Task*>(row);
    kron_thread_set_priority(kron_thread_get_id(), task.priority);
    task.body();
}

}  // namespace

int net::create_tasks() {
    for (unsigned i = 0; i < created.size(); ++i) {
        if (created[i] != nullptr) continue;
        const Task& task = kTasks[i];
        const int result = net_task_create(enter, kTaskStackBytes, task.name, task.first_priority,
                                           0, const_cast<Task*>(&task), &created[i]);
        if (result != kOk) return result;
    }
    return kOk;
}

void net::resume_tasks() {
    for (const net_task task : created) {
        if (task != nullptr) net_task_resume(task);
    }
}

void net::forget_tasks() { created = {}; }
bool net::is_up() { return start_up_is_done; }

void net::release_netmain() { start_up_is_done = true; }
