// Sending while the module saves power (+CFUN=5): the UART may be off, and the host may not listen.
#pragma once

#include <cstdint>

#include "m2m/m2mb/atp/instance.h"

namespace atp {

// Before something is sent: holds it back while the host does not listen, else powers the UART.
void _m2mb_atp_mu_tx_is_on(const M2MB_ATP_INSTANCE_T& instance);
// What was held back. A host that types listens again, and not every one has DTR.
void let_go(const M2MB_ATP_INSTANCE_T& instance);
// Once all has been sent.
void release_uart(const M2MB_ATP_INSTANCE_T& instance);

void m2mb_atp_process_dtr(std::uint32_t value);  // a host that raises DTR listens again

}  // namespace atp
