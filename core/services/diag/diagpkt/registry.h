// Which handler serves a request.
#pragma once

#include "core/services/diag/diagpkt/diagpkt.h"

namespace diagpkt {

struct Address {
    std::uint16_t kind = kDiagNone;  // the table's `cmd_code`
    std::uint16_t subsystem = kDiagNone;
    std::uint16_t code;
};

diagpkt_handler find_handler(const Address& address);  // null when there is none

}  // namespace diagpkt
