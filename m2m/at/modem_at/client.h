// The one client of the service.
#pragma once

#include <cstdint>

#include "core/mproc/pcx/pcx.h"

namespace modem_at {

// Messages of the service.
enum Message : std::uint32_t {
    kRegister = 0,
    kCommand = 5,   // as an indication: a text
    kPortMode = 6,  // as an indication: what a port's AT parser does
    kLevel = 10,
    kNotice = 11,
};

// A `pcx_result`.
std::int32_t send(std::uint32_t message, const void* request, std::uint32_t request_size,
                  void* response, std::uint32_t response_size, std::uint32_t timeout_ms);

// Hands what the modem tells to the registered functions; a `pcx_client_ind_cb`.
void on_indication(pcx_client_handle client, std::uint32_t message, void* buffer,
                   std::uint32_t length, void* data);
// M2M_PCX_AT_GONE, to the functions of all devices.
void tell_parsers_gone();

}  // namespace modem_at
