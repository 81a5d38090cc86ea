// Where the module is.
#pragma once

#include "m2m/lwm2m/objects/framework/framework.h"

// Object 6: the last satellite fix, and zeros before the first.
void Brant_LocationObject_Define(TarnStaticClient* client);
void Brant_LocationObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_LocationObject_Handler;

// Object 33209 only keeps what a server writes.
void Brant_CellBasedLocObject_Define(TarnStaticClient* client);
void Brant_CellBasedLocObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_CellBasedLocObject_Handler;
