// The AT Command object (33206): a server writes a command, executes Run, and reads what the
// module's own parser has answered.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/objects/framework/framework.h"
#include "m2m/m2mb/ati/ati.h"

void Brant_ATCommandObject_Define(TarnStaticClient* client);
void Brant_ATCommandObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_ATCommandObject_Handler;

// For `brant_lwm2m_utils_ati_init`. Never waits.
void Brant_ATCommand_Callback(M2MB_ATI_T* handle, std::uint32_t event, std::uint16_t size,
                              void* data, void* user_data);
