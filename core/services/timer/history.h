// What the timers did last, for a debugger that reads the memory of a stopped system.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/services/timer/timer.h"

template <typename Record, std::size_t size>
struct Ring {
    Record records[size];
    std::uint32_t count;  // of all records ever; the next goes to count mod size

    void add(const Record& record) { records[count++ % size] = record; }
};

struct TimerHistory {
    struct Match {
        std::uint32_t markers[2];
        std::uint64_t match;
        std::uint64_t time;
        const timer_type* timer;
        std::uint32_t caller;
    };
    struct Update {
        std::uint64_t time;
        std::uint32_t caller;
    };
    struct Insertion {
        std::uint64_t start;
        std::uint64_t expiry;
        const timer_type* timer;
    };
    struct Expiry {
        std::uint32_t number;  // in its pass
        const timer_type* timer;
        std::uint64_t time;
        std::uint64_t start;
        std::uint64_t expiry;
        std::uint32_t kind;  // 1 signal, 2 func1, 4 func2
        std::uint32_t slave;
    };
    struct Duration {
        const timer_type* timer;
        std::uint64_t time;
        std::uint64_t ticks;
    };
    struct Hook {
        std::uint32_t kind;
        std::uint64_t time;
        std::uint64_t first_expiry;
    };

    Ring<Match, 32> matches;
    Ring<Update, 64> updates;
    Ring<Insertion, 64> insertions;
    Ring<Expiry, 128> expiries;
    Ring<Duration, 32> notifications;
    Ring<Duration, 8> module_notifications;
    Ring<Hook, 8> sleep_hooks;
    Ring<Duration, 30> callbacks;  // in the slave task
};

inline TimerHistory timer_history;
