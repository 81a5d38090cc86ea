// The start of the LwM2M agents, and the life of an agent's task.
//
//     start.cpp      which agents run: the module maker's, and that of the operator in the NV item
//     task.cpp       one agent's task, from its settings to its loop of 500 ms
//     context.cpp    keeps its data context up while it is in service, and ends it afterwards
//     client.cpp     builds its client: the name, the first server, and the table of objects
//     keys.cpp       the first server's identity and key, by operator
//     custom.cpp     the objects that files describe, and the stored values
#pragma once

#include "m2m/lwm2m/base/agent.h"

void lwm2m_m2m_main();  // once, in a task of its own; it returns when the agents have theirs

// `ini_path` and `name` must live on. `*out` stays as it is when the task cannot be made.
void lwm2m_m2m_create_agent_task(const char* ini_path, const char* name, lwm2m::Task* out);
// Asks the task to end, waits for that without limit, and deletes it. 0 or -1.
int lwm2m_m2m_stop_agent_task(lwm2m::Task task);
