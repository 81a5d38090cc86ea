// The Application Data object (33205): bytes from the host for a server, and the other way.
#pragma once

#include "m2m/lwm2m/objects/framework/framework.h"

void Brant_ApplicationDataObject_Define(TarnStaticClient* client);
void Brant_ApplicationDataObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_ApplicationDataObject_Handler;
