// The books of a client's objects: how many instances each may have, which it has, and their own
// data. A null client is the calling task's. The calls take the agents' common mutex; a record is
// good until it is removed, which only its client's task does.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/base/tasks.h"
#include "m2m/lwm2m/model/definitions.h"

namespace lwm2m {

enum ObjectKind : std::uint8_t {
    kKindNotSet = 0,
    kStaticObject = 1,  // written in code
    kDynamicObject = 2,
};

inline constexpr int kDefaultInstanceLimit = 100;

struct ResourceDescription {
    std::uint16_t id = 0;
    ResourceType type = kInvalidType;
    Operations operations = kNoOperations;
    int maximum_instances = 1;
};

struct ManagedResource : ListHead, ResourceDescription {};

struct ManagedInstance : ListHead {
    int id = 0;
    bool is_removing = false;
    void* data = nullptr;  // the object's: a block of the heap, which is freed with the instance
    ListHead values;       // of a dynamic object
};

struct ManagedObject : ListHead {
    int id = 0;
    int instance_limit = kDefaultInstanceLimit;
    ObjectKind kind = kKindNotSet;
    ListHead resources;  // of `ManagedResource`
    ListHead instances;  // of `ManagedInstance`
    int instance_count = 0;
};

struct ManagedClient : ListHead {
    const TarnStaticClient* client = nullptr;
    ListHead objects;  // of `ManagedObject`
};

}  // namespace lwm2m

// Each finds its record, or makes it with `create`. Null: there is none, no memory, or a limit.

lwm2m::ManagedClient* MGMTData_CreateClientData(TarnStaticClient* client, bool create);
// Objects 1 to 65534. A limit of 0 and `kKindNotSet` leave the record's as they are; so do a limit
// below the number of instances, and a second kind.
lwm2m::ManagedObject* MGMTData_DefineObject(TarnStaticClient* client, int object, bool create,
                                            int instance_limit = 0,
                                            lwm2m::ObjectKind kind = lwm2m::kKindNotSet);
lwm2m::ManagedResource* MGMTData_DefineResource(TarnStaticClient* client, int object,
                                                const lwm2m::ResourceDescription& description,
                                                bool create);
// `count`, unless null, gets the number of the object's instances in every case.
lwm2m::ManagedInstance* MGMTData_CreateInstance(TarnStaticClient* client, int object, int instance,
                                                int* count, bool create);

// `remove`, unless null, is called first. It may lead back here: then the record stays until it has
// returned. 0, also when there is nothing to remove, or -1 without the mutex.
int MGMTData_RemoveInstance(TarnStaticClient* client, lwm2m::TerminateFn remove, int object,
                            int instance);
int MGMTData_RemoveObject(TarnStaticClient* client, lwm2m::TerminateFn remove, int object);
void MGMTData_RemoveClientData(TarnStaticClient* client);  // all that is left, without a call

int MGMTData_IsDynamic(TarnStaticClient* client, int object);  // 0 for yes, -1 for no
