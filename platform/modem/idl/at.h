// Commands that the modem's AT parser forwards to the firmware, and the answers.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

// How a text is cut into messages.
enum at_part : std::uint8_t {
    kAtFirst = 0,
    kAtLast = 1,
    kAtMiddle = 2,
    kAtWhole = 3,
};

enum at_operation : std::uint32_t {
    kAtNameOnly = 1,
    kAtRead = 5,
    kAtTest = 7,
    kAtSet = 11,
};

PCX_GROUP(at_answer,
    u32(handle),  // the port, 6 to 11
    u32(success),
    u8(part),
    bytes(text, 100))
PCX_MESSAGE(at_answer_req,
    required(0x01, group(answer, at_answer)))

PCX_GROUP(at_line,
    u8(part),
    bytes(text, 64))
PCX_MESSAGE(at_line_req,
    required(0x01, group(line, at_line)))

PCX_GROUP(at_flagged_name,
    u8(flag),
    array(name, char, 21))
PCX_MESSAGE(at_register_req,
    required(0x01, list(names, at_flagged_name, 20)),
    optional(0x10, u8(extended)))
PCX_MESSAGE(at_register_resp,
    result(),
    optional(0x10, u8(extended)))  // 1: parameters come extended

PCX_GROUP(at_command,
    u32(handle),
    u32(operation),
    text(name, 20))
PCX_MESSAGE(at_command_ind,
    required(0x01, group(command, at_command)),
    // Each parameter with a NUL behind it, then one more NUL.
    optional(0x10, bytes(parameters, 99)),
    optional(0x11, bytes(extended, 1499)))

PCX_GROUP(at_name,
    array(text, char, 21))
PCX_MESSAGE(at_deregister_req,
    required(0x01, list(names, at_name, 20)))

enum at_message_id : std::uint16_t {
    kAtAnswer = 0x22,
    kAtSendLine = 0x24,
    kAtRegister = 0x25,
    kAtCommand = 0x26,
    kAtDeregister = 0x27,
};

inline constexpr pcx_idl::Message kAtMessages[] = {
    pcx_idl::request<kAtAnswer, at_answer_req, 116>(),
    pcx_idl::response<kAtAnswer>(),
    pcx_idl::request<kAtSendLine, at_line_req, 72>(),
    pcx_idl::response<kAtSendLine>(),
    pcx_idl::request<kAtRegister, at_register_req, 448>(),
    pcx_idl::response<kAtRegister, at_register_resp, 12>(),
    pcx_idl::indication<kAtCommand, at_command_ind>(),
    pcx_idl::request<kAtDeregister, at_deregister_req, 424>(),
    pcx_idl::response<kAtDeregister>(),
};

PCX_SERVICE(kAtService, pcx_at_get_service_object, 0xA0, 1, 6, 6, kAtMessages)
