// The 19.2 MHz counter, from which everything that has a time gets it.
//
// In the running image the counter follows the host's clock. In tests it is virtual: it stands
// still while code runs and jumps to the next alarm when nobody is ready, or moves in a busy-wait.
#pragma once

#include <cstdint>

namespace hw {

inline constexpr std::uint32_t kCountsPerSecond = 19'200'000;
inline constexpr std::uint64_t kNever = ~std::uint64_t{0};

enum class ClockMode { kHost, kVirtual };

// Before the kernel runs; the mode is kVirtual until then.
void clock_mode(ClockMode mode);
ClockMode clock_mode();

// Counts since power-on.
std::uint64_t clock_now();

// Time in which the kernel could switch threads: a long computation or a stopped host process adds
// at most one tick. What the watchdog counts.
std::uint64_t clock_served();

// How often the processor has waited, idle or for hardware. While the number stays, the firmware
// may not have dealt with what was raised before.
std::uint32_t clock_waits();

// Processor time since the last kernel call, in counts: what a hung thread is recognised by.
std::uint64_t clock_since_kernel_call();

// An event of a device. `fire` runs in interrupt context at the first kernel call, busy-wait or
// idle moment at or after `due`, as a rule to raise an interrupt line. Times are exact in virtual
// mode. The alarm belongs to the device and stays where it is while set.
struct Alarm {
    void (*fire)(void* context) = nullptr;
    void* context = nullptr;
    std::uint64_t due = kNever;
    Alarm* next = nullptr;
    bool at_idle = false;  // it fires before its time when no thread is ready
};
void alarm_set(Alarm& alarm, std::uint64_t due);  // moves an alarm that is set
void alarm_clear(Alarm& alarm);

// The body of every loop that waits for hardware: moves virtual time by `counts`, takes due
// interrupts, then lets a more urgent thread run.
void busy_wait(std::uint64_t counts);

// Host input (terminal, socket, pipe): `ready` runs in interrupt context when the file can be read
// (or written, if asked for). It wakes the idle processor at once and is polled at every tick
// otherwise. One watcher a file.
void watch_input(int file, void (*ready)(void* context), void* context);
void watch_output(int file, void (*ready)(void* context), void* context);
void unwatch_input(int file);
void unwatch_output(int file);
// For network sockets: while threads run, what arrives is served at the next kernel call and also
// interrupts a customer module. It holds until the file is closed; virtual time stays with ticks.
void announce_input(int socket);
// The same for a far end that closes the file. What it sent before can still be read.
void watch_hang_up(int file, void (*gone)(void* context), void* context);
void unwatch_hang_up(int file);

}  // namespace hw
