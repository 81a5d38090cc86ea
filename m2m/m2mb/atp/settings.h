// What the host sets for its port. 1: done, 0: the port refused.
#pragma once

#include <cstdint>

namespace atp {

int set_echo(std::uint32_t instance, bool on);
int set_flow_control(std::uint32_t instance, bool on);

}  // namespace atp
