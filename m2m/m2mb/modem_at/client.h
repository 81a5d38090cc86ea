// The one client of the service.
#pragma once

#include <cstdint>

#include "core/mproc/pcx/lasting.h"
#include "platform/modem/idl/m2m.h"

namespace modem_at {

const pcx::LastingClient& client();

// Hands what the modem tells to the registered functions; a `pcx_client_ind_cb`.
void on_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                   std::uint32_t length, void* data);
void tell_level(const m2m_level_answer& now);
// M2M_PCX_AT_GONE, to the functions of all devices.
void tell_parsers_gone();

}  // namespace modem_at
