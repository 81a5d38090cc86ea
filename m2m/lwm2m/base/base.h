// What every part of the module's LwM2M agent stands on.
//
// Several agents run at once, each in a task of its own, and a function finds its agent's data by
// the task that calls it. `tasks.h` is that table, `config.h` the settings that hang from it, and
// `shared.h` what is the same for all agents. Others reach an agent through `primitives.h`. The
// rest are tools. `brant_lwm2m_task_mutexes_init` comes before all of it.
//
// Unless a call says otherwise it answers 0, -1 for a failure or -2 for a bad argument. Memory is
// the module layer's heap. A text's length never counts a terminator.
#pragma once

#include "m2m/lwm2m/base/address.h"
#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/base/buffer.h"
#include "m2m/lwm2m/base/config.h"
#include "m2m/lwm2m/base/files.h"
#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/base/locks.h"
#include "m2m/lwm2m/base/primitives.h"
#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/shared.h"
#include "m2m/lwm2m/base/tasks.h"
#include "m2m/lwm2m/base/text.h"
#include "m2m/lwm2m/base/time.h"
#include "m2m/lwm2m/base/trace.h"
