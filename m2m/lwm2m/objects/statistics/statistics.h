// The Connectivity Statistics object (7): messages and bytes since a server has executed Start.
// There is one collection for all agents; `collector.h` has it.
#pragma once

#include "m2m/lwm2m/objects/framework/framework.h"

void Brant_ConnStatsObject_Define(TarnStaticClient* client);
void Brant_ConnStatsObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_ConnStatsObject_Handler;
