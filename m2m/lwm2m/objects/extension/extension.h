// The operator's Connectivity Extension object (10308): the SIM's numbers, retry settings that are
// only kept, and the quality of the cell.
#pragma once

#include "m2m/lwm2m/objects/framework/framework.h"

void Brant_AttConnExtObject_Define(TarnStaticClient* client);
void Brant_AttConnExtObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_AttConnExtObject_Handler;
