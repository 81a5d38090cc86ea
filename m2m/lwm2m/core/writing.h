// A request's tree of values: whether it may be written, and writing it. Each answers a `Result`.
#pragma once

#include "m2m/lwm2m/core/operations.h"
#include "m2m/lwm2m/model/node.h"

namespace lwm2m {

// ---- `kOk`, or the refusal

int check_resource_node(const Lwm2mCoreContext* context, Requester requester, int object,
                        int instance, const Lwm2mPathNode& node, bool is_creating);
int check_instance_node(const Lwm2mCoreContext* context, Requester requester, int object,
                        const Lwm2mPathNode& node, bool is_creating);
// Every instance, and that the object has room for all that are new.
int check_object_node(const Lwm2mCoreContext* context, Requester requester,
                      const Lwm2mPathNode& node, bool is_creating);

// ---- `kChanged`, or the failure. Resources that are missing are created.

// What was written before a failure stays. With the node's replace flag, the resource's other
// instances go.
int write_resource_node(Lwm2mCoreContext* context, int object, int instance,
                        const Lwm2mPathNode& node);
// The same; the instance is created where it is missing. `*instance` gets its id, or -1.
int write_instance_node(Lwm2mCoreContext* context, int object, const Lwm2mPathNode& node,
                        int* instance);

// A resource's or an instance's node, and the instance's file. After a failure the old values are
// back.
int update_instance(Lwm2mCoreContext* context, int object, int instance, const Lwm2mPathNode& node);
// The same for an instance's node. Of the writable resources that it leaves out, the optional ones
// go and the others get their defaults; those that it has keep only the instances that it has.
int replace_instance(Lwm2mCoreContext* context, int object, Lwm2mPathNode* node);

}  // namespace lwm2m
