// The values of an agent's resources. A call that fails answers -1, and the last result tells why.
#pragma once

#include <cstddef>

struct ObjectStore;

ObjectStore* object_store_new();  // null: no memory
void object_store_free(ObjectStore* store);

// Answers the instance's id; -1 asks for the lowest that is free. `kNotAllowed`: the id is taken,
// or the object has its maximum (a negative one is no limit).
int object_store_create_instance(ObjectStore* store, int object, int instance, int maximum);
// Answers the resource's id, also when it was there.
int object_store_create_resource(ObjectStore* store, int object, int instance, int resource);

// Puts `count` bytes at `offset` of a value of `total` bytes, and answers `count`. The resource
// must exist; its instance is made. A value of another size is zeroed first. `*changed` tells
// whether the value is another than before; it may be null.
int object_store_set_value(ObjectStore* store, int object, int instance, int resource,
                           int resource_instance, std::size_t total, const void* data,
                           std::size_t offset, std::size_t count, bool* changed);
// Answers the length. The bytes stay the store's, and a zero follows them.
int object_store_get_value(const ObjectStore* store, int object, int instance, int resource,
                           int resource_instance, const void** value, std::size_t* length);

// The deepest level that is given, with all below it. An object only loses its instances.
int object_store_delete(ObjectStore* store, int object, int instance, int resource,
                        int resource_instance);
int object_store_count_instances(const ObjectStore* store, int object);
bool object_store_exists(const ObjectStore* store, int object, int instance = -1, int resource = -1,
                         int resource_instance = -1);
