// Which ports of the peripheral lead to the modem.
#pragma once

#include "platform/modem/idl/endpoint.h"

// clang-format off

PCX_GROUP(dpm_control_port,
    text(name, 32),
    group(endpoint, pcx_endpoint))

#define DPM_PORTS                                        \
    optional(0x10, list(control, dpm_control_port, 8)),  \
    optional(0x11, list(data, pcx_endpoint, 8))
PCX_MESSAGE(dpm_open_req, DPM_PORTS, reserved(3568))
PCX_MESSAGE(dpm_close_req, DPM_PORTS, reserved(896))
#undef DPM_PORTS

enum dpm_message_id : std::uint16_t {
    kDpmOpenPorts = 0x20,
    kDpmClosePorts = 0x21,
};

inline constexpr pcx_idl::Message kDpmMessages[] = {
    pcx_idl::request<kDpmOpenPorts, dpm_open_req, 4000>(),
    pcx_idl::response<kDpmOpenPorts>(),
    pcx_idl::request<kDpmClosePorts, dpm_close_req, 1328>(),
    pcx_idl::response<kDpmClosePorts>(),
};

PCX_SERVICE(kDpmService, pcx_dpm_get_service_object, 0xA2, 1, 5, 6, kDpmMessages)
