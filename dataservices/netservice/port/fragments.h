// The data of one datagram while its fragments arrive, for both families.
#pragma once

#include <cstdint>
#include <optional>

#include "dataservices/netservice/port/port.h"

namespace net {

// How long a datagram waits for its fragments: at 26 kbit/s each of them takes half a second.
inline constexpr std::uint32_t kReassemblyMs = 2000;

// How many packet buffers an unfinished datagram leaves to whole packets. It must leave more when
// its fragments don't come one behind the other, as some of them may be lost.
std::uint32_t buffers_to_leave(std::uint32_t expiry);

class Fragments {
  public:
    // Whose bytes stay where a fragment ends inside one that is held.
    enum class Prefer { kHeld, kNew };

    // Takes a fragment's data, without its headers. False when it contradicts what is known of the
    // datagram's end.
    [[nodiscard]] bool add(net_pkt* data, std::uint32_t offset, bool is_last, Prefer prefer);

    bool is_complete() const { return total_ == held_ && first_ != nullptr; }
    std::uint32_t count() const;
    std::uint32_t buffer_bytes() const;

    net_pkt* take_all();    // as one chain, once it is complete
    net_pkt* take_first();  // the piece at offset 0; null when there is none
    void clear();

  private:
    net_pkt* unlink(net_pkt** link);

    net_pkt* first_ = nullptr;  // by offset, which each keeps in its tag; they never overlap
    std::uint32_t held_ = 0;
    std::uint32_t furthest_ = 0;
    std::optional<std::uint32_t> total_;
};

}  // namespace net
