// The agent's only way to the module's services. A task opens a service into a slot of its record
// (`base/tasks.h`), and calls use the calling task's handles unless they are given a task. A call
// that waits for the modem gives up after half a minute.
//
// Unless its line says otherwise, a call answers 0, -1 for a failure or -2 for a bad argument.
// Opening what is open, or closing what is not, is success.
#pragma once

#include "m2m/lwm2m/services/appdata.h"
#include "m2m/lwm2m/services/contexts.h"
#include "m2m/lwm2m/services/device.h"
#include "m2m/lwm2m/services/location.h"
#include "m2m/lwm2m/services/modes.h"
#include "m2m/lwm2m/services/network.h"
#include "m2m/lwm2m/services/radio.h"
#include "m2m/lwm2m/services/received_sms.h"
#include "m2m/lwm2m/services/update.h"
#include "m2m/lwm2m/services/urc.h"
