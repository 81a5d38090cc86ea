// The Device object (3): what the module is, its memory and clock, reboot and factory reset. The
// power sources and the battery have no values here; custom values stand in front of them.
#pragma once

#include "m2m/lwm2m/objects/framework/framework.h"

void Brant_DeviceObject_Define(TarnStaticClient* client);
void Brant_DeviceObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_DeviceObject_Handler;
