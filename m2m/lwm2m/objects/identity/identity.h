// Who the module and its hosts are. The hosts' texts lie in the modem's NV items, where an
// instance's id is the number of the host.
#pragma once

#include "m2m/lwm2m/objects/framework/framework.h"

// Object 10255 for the operator VZW, with instance 0; else 10241, with 0 and 1.
void Brant_HostDevInfoObject_Define(TarnStaticClient* client);
void Brant_HostDevInfoObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_HostDevInfoObject_Handler;

// Object 16. Instance 0 for ATT and TESTFEST, 1 too for ATT, and both with ACL_TEST_ACTIVE.
void Brant_PortfolioObject_Define(TarnStaticClient* client);
void Brant_PortfolioObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_PortfolioObject_Handler;

// Object 33207
void Brant_IDsObject_Define(TarnStaticClient* client);
void Brant_IDsObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_IDsObject_Handler;
