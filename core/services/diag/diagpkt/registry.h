// Which handler serves a request.
#pragma once

#include "core/services/diag/diagpkt/diagpkt.h"

namespace diagpkt {

struct Address {
    std::uint16_t kind = kDiagNone;  // the table's `cmd_code`
    std::uint16_t subsystem = kDiagNone;
    std::uint16_t code;
};

struct Match {
    const diagpkt_master_tbl* table = nullptr;  // null when there is none
    diagpkt_handler handler = nullptr;
};
Match find(const Address& address);
bool peer_serves(const Address& address);

}  // namespace diagpkt
