// Inside `sms`: the handles with which the agent is enabled.
#pragma once

#include <cstdint>

namespace lwm2m::sms {

void prepare_waking(std::uint8_t apn_class);

}  // namespace lwm2m::sms
