// Objects that the host describes while the module runs. Their values lie in memory; those that a
// server can only read or only write are custom values too, by which the host sets and gets them.
// In the client's task.
#pragma once

#include <cstddef>

#include "m2m/lwm2m/model/definitions.h"

namespace lwm2m {

// A minimum above 1 is 1. A maximum is raised to the minimum, and is 100 instances of an object or
// 10 of a resource at most.
struct DynamicObjectDescription {
    int object = 0;
    const char* name = nullptr;
    int minimum_instances = 0;
    int maximum_instances = 1;
};

struct DynamicResourceDescription {
    int object = 0;
    int resource = 0;
    ResourceType type = kInvalidType;
    Operations operations = kNoOperations;
    const char* name = nullptr;  // 49 characters of it are kept
    int minimum_instances = 1;
    int maximum_instances = 1;
};

inline constexpr int kOtherType = -2;

}  // namespace lwm2m

// 0, also for what is defined already, or -1. A resource that is defined with another type gives
// `kOtherType`.
int Brant_DynamicObject_DefineObject(TarnStaticClient* client,
                                     const lwm2m::DynamicObjectDescription* description);
int Brant_DynamicObject_DefineResource(TarnStaticClient* client,
                                       const lwm2m::DynamicResourceDescription* description);

// Every server may read and write it, unless its access record has come first. 0, or -1, also for
// one that exists.
int Brant_DynamicObject_CreateInstance(TarnStaticClient* client, int object, int instance);

// Another server, or a bootstrap, comes without the access records of the instances that stay. They
// get those of new ones, until the next start.
void Brant_DynamicObject_ReplaceRights(TarnStaticClient* client);

int Brant_DynamicObject_Handler(TarnStaticClient* client, lwm2m::HandlerOperation operation,
                                int object, int instance, int resource, int resource_instance,
                                const void** value, std::size_t* length, bool* changed);
