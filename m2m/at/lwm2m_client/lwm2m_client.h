// The +M2M commands, with which a host is an application of the platform's LwM2M client
// (docs/lwm2m-applications.md). All but the client's two callbacks, and the thread
// that sends an answer, runs in the task of `atfwd`.
//
//     commands.cpp    the table, the application's life, and the commands about servers
//     objects.cpp     instances and values; records.cpp, the values that +M2MSET collects
//     events.cpp      what the client tells; answers.cpp, the host's answers to requests
//     id_map.cpp      the host's own ids; parameters.cpp and lines.cpp, the texts in and out
#pragma once

#include "m2m/at/forwarded/forwarded.h"

std::span<const at_handler_cmd> lwm2m_at_commands();

// For `atfwd_handler_table`: what the callbacks have posted.
int lwm2m_at_event_urc(const atfwd_payload& posted);
int lwm2m_at_req_urc(const atfwd_payload& posted);
int lwm2m_at_objchanges_urc(const atfwd_payload& posted);
