// The Firmware Update object (5). A server writes a package's address; the package is downloaded
// in the update's task and checked in the agent's; Update has it installed at a restart.
#pragma once

#include <cstdint>

#include "m2m/fota/api/fota.h"
#include "m2m/lwm2m/objects/framework/framework.h"

void Brant_FirmwareObject_Define(TarnStaticClient* client);
void Brant_FirmwareObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_FirmwareObject_Handler;

// For `brant_lwm2m_utils_fota_init`: a download has ended.
void Brant_FirmwareObject_Callback(M2MB_FOTA_T* handle, std::uint32_t event, std::uint16_t size,
                                   const void* data, void* user_data);

// For the agent's task, when `getTaskLwm2mDeltaPending` says so: checks the package, or starts its
// download, and clears that flag, unless somebody else uses the update service just now. 0 whatever
// the verdict, or -1 without the object or the flag.
int Brant_Firmware_DeltaCheck();
