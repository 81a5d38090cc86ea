// The 64 timers that can be armed at once. The caller of everything here holds the timer mutex.
#pragma once

#include <cstdint>

#include "core/services/timer/places.h"

inline constexpr std::uint32_t kTimerEntries = 64;

struct timer_entry {
    std::uint32_t magic;
    timer_type* client;
    kron_thread_t thread;  // that armed it
    // As the client's record had them when the timer was armed.
    timer_group_type* group;
    timer_notification notify;
    std::uint8_t slave_idx;
    std::uint8_t use_slave;
    std::uint32_t notified_process;  // the image, also for what it runs on a module's behalf
    timer_place* place;              // null: the firmware's own

    // Counts of the 19.2 MHz counter.
    std::uint64_t start;   // when it was armed, or expired last
    std::uint64_t expiry;  // while paused: the time left
    std::uint64_t reload;
    // As the client gave them.
    std::uint64_t given_duration;
    std::uint64_t given_reload;
    std::uint32_t unit;

    timer_group_type* list;  // null while paused
    timer_entry* next;
    timer_entry* prev;
};

inline constexpr std::int32_t kTimerNoHandle = -1;

// The client's notification and group are copied, its handle follows. Running out of entries is
// fatal, and so is giving one back twice.
timer_entry& entry_take(timer_type& client, timer_place* place);
void entry_give(timer_entry& entry);

// The entry that carries the client's timer, or null.
timer_entry* entry_of(const timer_type& client);

std::uint32_t entries_free();
timer_entry* entry_at(std::uint32_t index);  // null when it is free
