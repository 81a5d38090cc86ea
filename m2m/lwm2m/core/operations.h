// The steps that every change and every read comes down to. They ask the object's handlers, check
// no server's rights and write no file. Each leaves its result as the last one. A resource instance
// of -1 is instance 0, but for the delete.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/lwm2m/base/agent.h"

namespace lwm2m {

enum Requester : std::uint8_t {
    kInternal = 0,
    kManagementServer = 1,
    kBootstrapServer = 2,
};

}  // namespace lwm2m

// 0 or -1. The instance must exist; a resource that does not is created. A change reaches the
// observers and, where the object is monitored, the host.
int Lwm2mCore_WriteResourceValue(Lwm2mCoreContext* context, int object, int instance, int resource,
                                 int resource_instance, const void* value, std::size_t length);
// Resource 30000, instance 0, of a Server instance.
int Lwm2mCore_WriteRegistrationField(Lwm2mCoreContext* context, int instance, std::uint8_t value);

// Answers the length, or -1. The value is good until the next call into the core; it is null where
// there is none.
int Lwm2mCore_Read(Lwm2mCoreContext* context, int object, int instance, int resource,
                   int resource_instance, const void** value, std::size_t* length);

// 1 or -1.
int Lwm2mCore_Execute(Lwm2mCoreContext* context, int object, int instance, int resource,
                      const void* payload, std::size_t length);

// With its mandatory resources. Answers the id, also of one that was there, or -1.
int Lwm2mCore_CreateObjectInstance(Lwm2mCoreContext* context, int object, int instance);
// 0 or -1, also for one that is there.
int Lwm2mCore_CreateResource(Lwm2mCoreContext* context, int object, int instance, int resource);

// Answers a `Result`, `kDeleted` for success. Object -1 is all of them. What lies below the path
// goes too, with its endpoints, observations and attributes. `is_internal` lifts the limits that
// servers have, as the requester `kInternal` does.
int Lwm2mCore_Delete(Lwm2mCoreContext* context, lwm2m::Requester requester, int object,
                     int instance, int resource, int resource_instance, bool is_internal);
