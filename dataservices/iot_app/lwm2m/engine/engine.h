// The engine of the platform's LwM2M client: what it knows of its servers and objects.
//
//     context.h       the context, the server records, the client's shared data, signal and locks
//     object.h        what an object is, and the requests that reach it through the access check
//     instances.h     the instances of Security, Server and Access Control, which the engine reads
//     resources.h     lists of resource instances
//     files.h         the client's folder, files of records and of tagged values
//     applications.h  what applications are told, and the records in which they get and set values
//     ext_objects.h   which objects of applications each server has seen
//     hooks.h         the engine's calls to what stands above it
//
// Beside these: step.h, the life of a context and its step; servers.h, the servers' sessions and
// status; registration.h; and steps.h, the connections that those three call.
//
// What servers ask: management.h, with discover.h and observe.h; bootstrap.h. psm.h is the vote for
// power saving.
//
// Results are `coap::Code`s; 0 is "no error". Whoever calls anything here or in an object holds the
// `EngineLock`.
#pragma once

#include "dataservices/iot_app/lwm2m/engine/applications.h"
#include "dataservices/iot_app/lwm2m/engine/context.h"
#include "dataservices/iot_app/lwm2m/engine/files.h"
#include "dataservices/iot_app/lwm2m/engine/hooks.h"
#include "dataservices/iot_app/lwm2m/engine/instances.h"
#include "dataservices/iot_app/lwm2m/engine/object.h"
#include "dataservices/iot_app/lwm2m/engine/resources.h"
