// Named events that count: a thread waits until a name has been signalled n times.
#pragma once

#include <cstdint>

#include "core/kernel/signals.h"

struct rcevt_event;
struct rcevt_registration;

inline constexpr std::uint32_t kRcevtSignal = '#';  // the only kind of registration

struct rcevt_target {
    kron_signal_t* signal;
    std::uint32_t mask;
};

// An event exists from its first use on. Null when memory runs out.
rcevt_event* rcevt_create(const char* name);
std::uint32_t rcevt_get_count(rcevt_event* event);
rcevt_event* rcevt_signal(rcevt_event* event);
rcevt_event* rcevt_signal_by_name(const char* name);

// Sets the target's bits when the count reaches the threshold; null when it already has.
rcevt_registration* rcevt_register(rcevt_event* event, std::uint32_t threshold, std::uint32_t kind,
                                   const rcevt_target& target);
rcevt_registration* rcevt_register_by_name(const char* name, std::uint32_t threshold,
                                           std::uint32_t kind, const rcevt_target& target);
// Null when the signal was not registered.
rcevt_event* rcevt_unregister(rcevt_event* event, std::uint32_t kind, const rcevt_target& target);
rcevt_event* rcevt_unregister_by_name(const char* name, std::uint32_t kind,
                                      const rcevt_target& target);

// Returns at once, with null, when the count has been reached.
rcevt_registration* rcevt_wait(rcevt_event* event, std::uint32_t threshold, std::uint32_t kind,
                               const rcevt_target& target);
rcevt_registration* rcevt_wait_by_name(const char* name, std::uint32_t threshold,
                                       std::uint32_t kind, const rcevt_target& target);
// The same with a signal of its own; null when there is no memory for it.
rcevt_event* rcevt_wait_count(rcevt_event* event, std::uint32_t threshold);
