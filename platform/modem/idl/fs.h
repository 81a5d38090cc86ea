// The file-system service, which this firmware offers: text commands of the modem's AT parser.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

PCX_MESSAGE(fs_command_req,
    required(0x01, text(command, 63)))

enum fs_message_id : std::uint16_t {
    kFsCommand = 0x20,
};

inline constexpr pcx_idl::Message kFsMessages[] = {
    pcx_idl::request<kFsCommand, fs_command_req>(),
    pcx_idl::response<kFsCommand>(),
};

PCX_SERVICE(kFsService, pcx_fs_get_service_object, 0xAC, 1, 0, 6, kFsMessages)
