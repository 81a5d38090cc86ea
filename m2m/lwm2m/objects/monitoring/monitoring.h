// The Connectivity Monitoring object (4): the bearer, signal and cell as the modem has them just
// now, the agent's address, and the APNs by their classes.
#pragma once

#include "m2m/lwm2m/objects/framework/framework.h"

void Brant_ConnMonObject_Define(TarnStaticClient* client);
void Brant_ConnMonObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_ConnMonObject_Handler;
lwm2m::ObjectHandler Brant_ConnMonObject_Write;  // of the two resources with APNs
