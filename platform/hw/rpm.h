// The resource power manager: a processor of its own that owns clocks, regulators and buses.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace hw {

inline constexpr std::uint32_t kRpmSets = 4;

struct RpmRequest {
    std::uint32_t number;  // comes back as the acknowledgement
    std::uint32_t set;
    std::uint32_t type;
    std::uint32_t id;
};

// Replaces what the resource asked for in that set; no pairs withdraw it. A pair is the key, the
// length of the value and the value, filled up to whole words, all little-endian. Pairs that are
// not so change nothing: the log says so, and the request is acknowledged.
void rpm_send(const RpmRequest& request, std::span<const std::uint8_t> pairs);

// Raised, as an edge, for every acknowledgement. They are read one by one, in their order.
inline constexpr unsigned kRpmLine = 200;
std::optional<std::uint32_t> rpm_read_acknowledgement();

// ---- For tests and whoever wants to look

// What is asked for under that key, as a number; nothing when nobody asks.
std::optional<std::uint64_t> rpm_value(std::uint32_t set, std::uint32_t type, std::uint32_t id,
                                       std::uint32_t key);
// Counts of 19.2 MHz from a request to its acknowledgement. At first one tick of the sleep clock,
// and none when the clock follows the host's: a wait that short costs the host several times more.
void rpm_set_delay(std::uint64_t counts);

}  // namespace hw
