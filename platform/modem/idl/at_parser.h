// Commands that the modem hands over to this firmware.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

PCX_MESSAGE(at_parser_command_req,
    required(0x01, i32(command)),  // 1 to 16
    required(0x02, i8(param)),
    required(0x03, u16(param2)),
    required(0x04, u16(param3)),
    required(0x05, u16(param4)),
    required(0x06, u16(param5)),
    required(0x07, i16(value16)),
    required(0x08, u32(size)),
    required(0x09, i32(value32)),  // a float by its bits
    required(0x0A, text(text, 255)),
    required(0x0B, bytes(array1, 127)))
PCX_MESSAGE(at_parser_command_resp,
    result(),
    required(0x01, i32(command)),
    required(0x03, array(data, std::uint8_t, 100)))

enum at_parser_message_id : std::uint16_t {
    kAtParserCommand = 0x20,
};

inline constexpr pcx_idl::Message kAtParserMessages[] = {
    pcx_idl::request<kAtParserCommand, at_parser_command_req>(),
    pcx_idl::response<kAtParserCommand, at_parser_command_resp, 112>(),
};

PCX_SERVICE(kAtParserService, pcx_at_parser_get_service_object, 0xAA, 1, 1, 6, kAtParserMessages)
