// Several tasks that wait on one signal. Each has a bit of its own, so that none takes another's
// wake-up, and none misses one that comes between giving its lock up and beginning to wait.
#pragma once

#include <cstdint>

#include "dataservices/netservice/port/port.h"

namespace sock {

// Used under the lock that `sleep` is given. All zeros: nobody sleeps.
class Sleepers {
  public:
    // Gives the lock up meanwhile, and may return early. False, at once or on waking, when the
    // caller is a module's task that is to end: its call must end then.
    bool sleep(net_sig* signal, int lock, std::int32_t timeout);
    void wake(net_sig* signal) const;
    bool any() const { return bits_ != 0; }

  private:
    std::uint32_t bits_;
};

// The end of a wait, in stack ticks from now.
class Deadline {
  public:
    Deadline() = default;  // never
    explicit Deadline(std::uint64_t ticks) : end_(net::long_ticks() + ticks) {}

    bool passed() const { return end_ != kNever && net::long_ticks() >= end_; }
    std::int32_t left() const;  // as a time-out: at least 1, or `net::kForever`

  private:
    static constexpr std::uint64_t kNever = UINT64_MAX;
    std::uint64_t end_ = kNever;
};

inline constexpr std::uint32_t kPollMs = 10;
inline constexpr std::int32_t kPollTicks = net::ticks_of_ms(kPollMs);

}  // namespace sock
