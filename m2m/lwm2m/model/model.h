// What an agent knows of its objects.
//
// `definitions.h` says which objects and resources there may be, `tree.h` which of them exist, and
// `store.h` holds the values of those that nobody else keeps. `node.h` is the tree of values that a
// request or an answer carries. All belong to one agent's task and have no lock; only the list of
// `monitor.h` is shared.
//
// A path is up to four ids: object, instance, resource, resource instance. -1 ends it, and is also
// "before the first" and "after the last" of an iteration.
#pragma once

#include "m2m/lwm2m/model/definitions.h"
#include "m2m/lwm2m/model/monitor.h"
#include "m2m/lwm2m/model/node.h"
#include "m2m/lwm2m/model/store.h"
#include "m2m/lwm2m/model/tree.h"
