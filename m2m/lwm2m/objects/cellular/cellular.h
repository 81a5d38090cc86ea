// The Cellular Network Connectivity object (10): the SMS service centre, a pause of the radio,
// power saving, and links to the APN profiles that are enabled.
#pragma once

#include "m2m/lwm2m/objects/framework/framework.h"

void Brant_CellNetConnObject_Define(TarnStaticClient* client);
void Brant_CellNetConnObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler genericCellNetConnInfoHandler;
