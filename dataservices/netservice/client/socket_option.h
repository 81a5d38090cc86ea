// A socket option as the HTTP and the MQTT client take it: the arguments of `dxi_setsockopt`.
#pragma once

#include <cstdint>

struct net_socket_option {
    std::int32_t level;
    std::int32_t name;
    const void* value;
    std::uint32_t length;
};
static_assert(sizeof(net_socket_option) == 16);
