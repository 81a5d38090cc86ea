// Keeps the crypto engine's clocks and its bus up while the secure world works. Votes are counted:
// the first one and the last drop do the work. 0, or -1; a vote that failed is not counted.
#pragma once

#include <cstdint>

// Levels of bandwidth, from 0, the highest, to 2.
[[nodiscard]] int crypto_clk_vote(std::uint32_t level);
int crypto_clk_enable(std::uint32_t level, bool on);  // off drops a vote

namespace securemsm {

// The drivers' vote, for a scope. Without it the secure world only works more slowly.
class ClockVote {
  public:
    ClockVote() : held_(crypto_clk_enable(kLevel, true) == 0) {}
    ~ClockVote() {
        if (held_) crypto_clk_enable(kLevel, false);
    }
    ClockVote(const ClockVote&) = delete;
    ClockVote& operator=(const ClockVote&) = delete;

  private:
    static constexpr std::uint32_t kLevel = 0;
    const bool held_;
};

}  // namespace securemsm
