// Data of a call without IP.
#pragma once

#include "platform/modem/idl/endpoint.h"

// clang-format off

PCX_MESSAGE(nipd_indication_register_req,
    optional(0x10, u8(downlink_data)))

#define NIPD_BINDING                                 \
    optional(0x10, group(endpoint, pcx_endpoint)),   \
    optional(0x11, u8(mux_id))
PCX_MESSAGE(nipd_bind_req, NIPD_BINDING, reserved(6))
PCX_MESSAGE(nipd_get_binding_resp, result(), NIPD_BINDING, reserved(6))
#undef NIPD_BINDING

PCX_MESSAGE(nipd_capability_resp,
    result(),
    optional(0x10, u32(interconnect_size)))  // the longest data

PCX_MESSAGE(nipd_downlink_ind,
    required(0x01, bytes(data, 16384)),
    reserved(4))
PCX_MESSAGE(nipd_uplink_req,
    required(0x01, bytes(data, 16384)),
    optional(0x10, u8(mo_exception)),
    reserved(6))

inline constexpr pcx_idl::Message kNipdMessages[] = {
    pcx_idl::request<0x03, nipd_indication_register_req, 2>(),
    pcx_idl::response<0x03>(),
    pcx_idl::request<0x20, nipd_bind_req, 20>(),
    pcx_idl::response<0x20>(),
    pcx_idl::request<0x21>(),
    pcx_idl::response<0x21, nipd_get_binding_resp, 28>(),
    pcx_idl::request<0x22>(),
    pcx_idl::response<0x22, nipd_capability_resp, 16>(),
    pcx_idl::indication<0x23, nipd_downlink_ind, 16392>(),
    pcx_idl::request<0x24, nipd_uplink_req, 16396>(),
    pcx_idl::response<0x24>(),
};

PCX_SERVICE(pcx_nipd_get_service_object, 0xA4, 1, 0, 6, kNipdMessages)
