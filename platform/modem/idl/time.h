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

enum time_message_id : std::uint16_t {
    kTimeSetBase = 0x20,
    kTimeRegisterIndications = 0x21,
    kTimeGetLeapSeconds = 0x25,
    kTimeBaseChanged1 = 0x27,
    kTimeBaseChanged2 = 0x28,
    kTimeBaseChanged3 = 0x2D,
    kTimeBaseChanged4 = 0x2E,
};

inline constexpr pcx_idl::Message kTimeMessages[] = {
    pcx_idl::request<kTimeSetBase, time_set_base_req, 16>(),
    pcx_idl::response<kTimeSetBase>(),
    pcx_idl::request<kTimeRegisterIndications, time_register_req, 4>(),
    pcx_idl::response<kTimeRegisterIndications, time_register_resp, 56>(),
    pcx_idl::request<kTimeGetLeapSeconds>(),
    pcx_idl::response<kTimeGetLeapSeconds, time_leap_seconds_resp, 12>(),
    pcx_idl::indication<kTimeBaseChanged1, time_base_ind, 48>(),
    pcx_idl::indication<kTimeBaseChanged2, time_base_ind, 48>(),
    pcx_idl::indication<kTimeBaseChanged3, time_base_ind, 48>(),
    pcx_idl::indication<kTimeBaseChanged4, time_base_ind, 48>(),
};

PCX_SERVICE(kTimeService, time_pcx_get_service_object, 0x16, 1, 7, 6, kTimeMessages)
