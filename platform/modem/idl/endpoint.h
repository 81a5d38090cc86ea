// Where the data of a call goes: how it is named in the messages of every data service.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

PCX_GROUP(pcx_endpoint,
    u32(type),       // 5: the data multiplexer
    u32(interface))  // its number; 0
