// What a remote processor can do against its heat. Instance 0 is the modem, 1 the second one.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

PCX_GROUP(tmd_device,
    array(name, char, 32),
    u8(pad),
    u8(levels))
PCX_MESSAGE(tmd_devices_resp,
    result(),
    required(0x01, list(devices, tmd_device, 16)))

PCX_GROUP(tmd_level,
    array(name, char, 32),
    u8(pad),
    u8(level))  // 0 to 3
PCX_MESSAGE(tmd_set_level_req,
    required(0x01, group(device, tmd_level)))

enum tmd_message_id : std::uint16_t {
    kTmdGetDevices = 32,
    kTmdSetLevel = 33,
};

inline constexpr pcx_idl::Message kTmdMessages[] = {
    pcx_idl::request<kTmdGetDevices>(),
    pcx_idl::response<kTmdGetDevices, tmd_devices_resp>(),
    pcx_idl::request<kTmdSetLevel, tmd_set_level_req, 34>(),
    pcx_idl::response<kTmdSetLevel>(),
};

PCX_SERVICE(kTmdService, pcx_tmd_get_service_object, 0xA7, 1, 0, 6, kTmdMessages)
