// The core of an agent: it answers its servers' requests from the objects that it has been given.
//
// A request enters at `Lwm2mCore_HandleCoapRequest` (`request.h`). Its peer is looked up among the
// accounts (`security.h`, `servers.h`), its path among the endpoints (`endpoints.h`), and its right
// in `access_control.h`. A read builds a tree of values (`trees.h`) or a list of links (`links.h`).
// A change comes down to the calls of `operations.h`, which ask the object's handlers and mark the
// observers (`observe.h`); then the instance is written to its file (`persistence.h`). Values that
// the host keeps for an object stand in front of its handlers (`custom.h`).
//
// All of it hangs from one `Lwm2mCoreContext` (`context.h`) and runs in the agent's task, without a
// lock, unless a call says otherwise. What lies above (CoAP, registration, the session) is reached
// through `hooks.h`. For tests, `m2m/lwm2m/testing` has a whole agent.
#pragma once

#include "m2m/lwm2m/core/access_control.h"
#include "m2m/lwm2m/core/application.h"
#include "m2m/lwm2m/core/cipher.h"
#include "m2m/lwm2m/core/context.h"
#include "m2m/lwm2m/core/custom.h"
#include "m2m/lwm2m/core/endpoints.h"
#include "m2m/lwm2m/core/hooks.h"
#include "m2m/lwm2m/core/links.h"
#include "m2m/lwm2m/core/observe.h"
#include "m2m/lwm2m/core/operations.h"
#include "m2m/lwm2m/core/persistence.h"
#include "m2m/lwm2m/core/request.h"
#include "m2m/lwm2m/core/security.h"
#include "m2m/lwm2m/core/servers.h"
#include "m2m/lwm2m/core/trees.h"
