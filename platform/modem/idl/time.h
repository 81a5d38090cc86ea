// The time bases that both processors keep; offsets in milliseconds.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

PCX_GROUP(time_base_offset,
    u32(base),  // 0 to 12
    i64(offset))
PCX_MESSAGE(time_set_base_req,
    required(0x01, group(base, time_base_offset)))

PCX_MESSAGE(time_register_req,
    required(0x01, u32(one)))
PCX_MESSAGE(time_register_resp,
    result(),
    reserved(48))

PCX_MESSAGE(time_leap_seconds_resp,
    result(),
    required(0x01, u8(leap_seconds)))

PCX_MESSAGE(time_base_ind,
    required(0x01, u32(base)),
    required(0x02, i64(offset)),
    reserved(32))

inline constexpr pcx_idl::Message kTimeMessages[] = {
    pcx_idl::request<0x20, time_set_base_req, 16>(),
    pcx_idl::response<0x20>(),
    pcx_idl::request<0x21, time_register_req, 4>(),
    pcx_idl::response<0x21, time_register_resp, 56>(),
    pcx_idl::request<0x25>(),
    pcx_idl::response<0x25, time_leap_seconds_resp, 12>(),
    pcx_idl::indication<0x27, time_base_ind, 48>(),
    pcx_idl::indication<0x28, time_base_ind, 48>(),
    pcx_idl::indication<0x2D, time_base_ind, 48>(),
    pcx_idl::indication<0x2E, time_base_ind, 48>(),
};

PCX_SERVICE(time_pcx_get_service_object, 0x16, 1, 7, 6, kTimeMessages)
