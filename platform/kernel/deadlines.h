// What ends at a kernel tick: waits, timers and time slices.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kernel {

struct Deadline {
    static constexpr std::size_t kUnset = ~std::size_t{0};

    void (*expired)(void* owner) = nullptr;
    void* owner = nullptr;
    std::uint64_t tick = 0;
    std::uint64_t order = 0;  // those of one tick expire in the order in which they were set
    std::size_t place = kUnset;

    bool is_set() const { return place != kUnset; }
};

std::uint64_t tick_now();  // since power-on

void deadline_set(Deadline& deadline, std::uint64_t tick);
void deadline_clear(Deadline& deadline);  // also one that is not set

// Ticks until then, 0 when it is not set.
std::uint32_t deadline_remaining(const Deadline& deadline);

// Connects the tick's interrupt.
void deadlines_start();
void deadlines_stop();  // forgets them all
// Before the processor waits: the clock goes to the next deadline, not to one that was cleared.
void deadlines_settle();

}  // namespace kernel
