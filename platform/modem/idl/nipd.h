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

enum nipd_message_id : std::uint16_t {
    kNipdRegisterIndications = 0x03,
    kNipdBind = 0x20,
    kNipdGetBinding = 0x21,
    kNipdGetCapability = 0x22,
    kNipdDownlink = 0x23,
    kNipdUplink = 0x24,
};

inline constexpr pcx_idl::Message kNipdMessages[] = {
    pcx_idl::request<kNipdRegisterIndications, nipd_indication_register_req, 2>(),
    pcx_idl::response<kNipdRegisterIndications>(),
    pcx_idl::request<kNipdBind, nipd_bind_req, 20>(),
    pcx_idl::response<kNipdBind>(),
    pcx_idl::request<kNipdGetBinding>(),
    pcx_idl::response<kNipdGetBinding, nipd_get_binding_resp, 28>(),
    pcx_idl::request<kNipdGetCapability>(),
    pcx_idl::response<kNipdGetCapability, nipd_capability_resp, 16>(),
    pcx_idl::indication<kNipdDownlink, nipd_downlink_ind, 16392>(),
    pcx_idl::request<kNipdUplink, nipd_uplink_req, 16396>(),
    pcx_idl::response<kNipdUplink>(),
};

PCX_SERVICE(kNipdService, pcx_nipd_get_service_object, 0xA4, 1, 0, 6, kNipdMessages)
