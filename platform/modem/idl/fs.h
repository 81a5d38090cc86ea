// The file-system service, which this firmware offers: text commands of the modem's AT parser.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

PCX_MESSAGE(fs_command_req,
    required(0x01, text(command, 63)))

inline constexpr pcx_idl::Message kFsMessages[] = {
    pcx_idl::request<0x20, fs_command_req>(),
    pcx_idl::response<0x20>(),
};

PCX_SERVICE(pcx_fs_get_service_object, 0xAC, 1, 0, 6, kFsMessages)
