#include <algorithm>
#include <array>

#include "dataservices/netservice/port/port.h"

struct net_timer {
    net_timer* next;
    void (*callback)(void* argument, int unused);  // null: the record is free
    void* argument;
    std::uint32_t interval;
    std::uint32_t expiry;
    std::uint32_t last_run;
};

namespace {

std::array<net_timer, 10> pool;
net_timer* running;  // by expiry

void insert(net_timer* timer, std::uint32_t now) {
    timer->expiry = now + timer->interval;
    net_timer** link = &running;
    while (*link != nullptr && net::is_due((*link)->expiry, timer->expiry)) link = &(*link)->next;
    timer->next = *link;
    *link = timer;
}

}  // namespace

net_timer* net_timer_start(void (*callback)(void* argument, int unused), void* argument,
                           std::uint32_t interval_ticks) {
    const auto timer = std::ranges::find(pool, nullptr, &net_timer::callback);
    if (timer == pool.end() || callback == nullptr) return nullptr;
    const std::uint32_t now = net_cticks();
    *timer = {nullptr, callback, argument, interval_ticks, 0, now - 1};
    insert(timer, now);
    net::wake(net::Signal::kTimerTick);
    return timer;
}

void net_timer_stop(net_timer* timer) {
    for (net_timer** link = &running; *link != nullptr; link = &(*link)->next) {
        if (*link != timer) continue;
        *link = timer->next;
        *timer = {};
        return;
    }
}

void net_timer_check() {
    const std::uint32_t now = net_cticks();
    while (running != nullptr && running->last_run != now && net::is_due(running->expiry, now)) {
        net_timer* timer = running;
        running = timer->next;
        timer->last_run = now;
        insert(timer, now);
        timer->callback(timer->argument, 0);
    }
}

bool net::has_timers() { return running != nullptr; }
