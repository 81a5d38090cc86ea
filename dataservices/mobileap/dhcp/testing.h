// For tests: what a DHCP client sends.
#pragma once

#include "dataservices/netservice/start/testing_packets.h"

namespace testing_net {

// The client is the last byte of its hardware address; the options follow the type.
inline Bytes dhcp_message(std::uint8_t type, std::uint8_t client = 1, const Bytes& options = {},
                          ip_addr own_address = 0) {
    return join(Bytes{1, 1, 6, 0}, be32(0xABCD1234), be16(3), be16(0x8000), bytes_of(own_address),
                Bytes(12), Bytes{2, 0, 0, 0, 0, client}, Bytes(10 + 192), Bytes{99, 130, 83, 99},
                Bytes{53, 1, type}, options, Bytes{255});
}

}  // namespace testing_net
