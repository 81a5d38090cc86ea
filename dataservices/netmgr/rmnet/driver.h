// Between the sources of this folder.
#pragma once

#include <span>

#include "dataservices/netservice/iface/iface.h"

namespace rmnet {

inline constexpr std::uint32_t kMtu = 1500;
inline constexpr int kPrepared = 1;

// Gives the interface its two IPv6 records, still without addresses: `kPrepared` or -1.
int enable_ipv6(net_if& iface);

// Each packet counts for its direction's sequence, also while nobody wants the records.
enum class Direction { kSent, kReceived };
void log_packet(Direction direction, int index, std::span<const std::uint8_t> packet);

}  // namespace rmnet
