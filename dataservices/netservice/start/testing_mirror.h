// For tests whose servers run on the module itself, in virtual time.
#pragma once

#include <algorithm>

#include "dataservices/netservice/start/testing.h"

namespace testing_net {

// Back to where the packet comes from. Changing the addresses over leaves the checksums right.
inline Bytes reflected(Bytes packet) {
    const bool is_ipv6 = packet.at(0) >> 4 == 6;
    const int source = is_ipv6 ? 8 : 12, destination = is_ipv6 ? 24 : 16;
    std::swap_ranges(&packet[source], &packet[destination], &packet[destination]);
    return packet;
}

// While it lives, the module is each host of the link.
struct Mirror : Tap {
    explicit Mirror(unsigned link = 0) : Tap(link) {
        on_packet = [this](const Bytes& packet) { send(reflected(packet)); };
    }
};

}  // namespace testing_net
