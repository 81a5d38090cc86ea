// The AT Command object (33206): a server writes a command, executes Run, and reads what the
// module's own parser has answered.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/objects/framework/framework.h"
#include "m2m/m2mb/ati/ati.h"

void Brant_ATCommandObject_Define(TarnStaticClient* client);
void Brant_ATCommandObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_ATCommandObject_Handler;

// For the agent's task, which holds the interface while it is in service. 0 or -1. Closing it ends
// a command that runs.
int Brant_ATCommand_Open();
int Brant_ATCommand_Close();
// In each turn: begins anew after a command that has gone online, or has been silent for ten
// minutes, since it waits for input that nobody can give. -1: the interface is to be opened again.
int Brant_ATCommand_Supervise();

// For `brant_lwm2m_utils_ati_init`. Never waits.
void Brant_ATCommand_Callback(M2MB_ATI_T* handle, std::uint32_t event, std::uint16_t size,
                              void* data, void* user_data);
