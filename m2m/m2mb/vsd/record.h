// What a user port is set to, and what carries a lower port.
#pragma once

#include <cstdint>

#include "m2m/m2mb/vsd/vsd.h"
#include "m2m/serial/hw_asc.h"

namespace vsd {

enum class Kind : std::uint8_t { kNone, kSerial, kInterface, kChannel };
Kind kind_of(std::uint32_t lower_port);
// Null: nobody carries the port (yet), or it is a serial one.
const VSD_CARRIER_T* carrier_of(std::uint32_t lower_port);

enum class Echo : std::uint8_t {
    kOff,
    kOn,
    kNotSet,  // off, but told as on
};

struct UserPort {
    std::uint32_t lower_port = HW_ASC_NULL;
    VSD_INDICATION indication = nullptr;
    VSD_INIT init = nullptr;
    std::uint32_t dtr_mode = 0;
    Echo echo = Echo::kNotSet;
};
extern UserPort user_ports[NUM_VSD_UPORT];

constexpr bool is_user_port(std::uint32_t number) {
    return number != VSD_UPORT_NULL && number < NUM_VSD_UPORT;
}
const char* user_port_name(std::uint32_t number);
const char* lower_port_name(std::uint32_t number);

// Traces the error and answers it. `position` names the operation in the log.
int fail(int position, std::uint32_t user_port, int result);

// The callback that a lower port gets for a user port.
hw_asc_callback callback_of(std::uint32_t user_port);

}  // namespace vsd
