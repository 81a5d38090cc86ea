// The Services Management object (33211): switches for positioning, the unsolicited lines and who
// manages the data context, and how often observed values are looked at.
#pragma once

#include "m2m/lwm2m/objects/framework/framework.h"

void Brant_ServiceMgmtObject_Define(TarnStaticClient* client);
void Brant_ServiceMgmtObject_Start(TarnStaticClient* client);
lwm2m::ObjectHandler Brant_ServiceMgmtObject_Handler;

// For each turn of any agent's loop. Values such as the time change without a write: this has the
// observers of the critical ones look every two seconds, and all others once in each period.
void brant_lwm2m_poll_observations(TarnStaticClient* client);

// The calling task's event group in `kWakeSlot`, which it needs before its queue. 0 or -1.
int brant_lwm2m_task_event_create();
int brant_lwm2m_task_event_delete();
