// Which objects, instances, resources and resource instances of an agent exist.
#pragma once

struct ObjectTree;

int object_tree_new(ObjectTree** out);
int object_tree_free(ObjectTree* tree);

// They add what is missing above, too. Ids go up to 65535. The first three fail when the last node
// is there already.
int object_tree_add_object(ObjectTree* tree, int object);
int object_tree_add_instance(ObjectTree* tree, int object, int instance);
int object_tree_add_resource(ObjectTree* tree, int object, int instance, int resource);
int object_tree_add_resource_instance(ObjectTree* tree, int object, int instance, int resource,
                                      int resource_instance);

// The deepest level that is given, with all below it; -1 when it is not there.
int object_tree_delete(ObjectTree* tree, int object, int instance, int resource,
                       int resource_instance);
inline int object_tree_delete_object(ObjectTree* tree, int object) {
    return object_tree_delete(tree, object, -1, -1, -1);
}
inline int object_tree_delete_instance(ObjectTree* tree, int object, int instance) {
    return object_tree_delete(tree, object, instance, -1, -1);
}
inline int object_tree_delete_resource(ObjectTree* tree, int object, int instance, int resource) {
    return object_tree_delete(tree, object, instance, resource, -1);
}
inline int object_tree_delete_resource_instance(ObjectTree* tree, int object, int instance,
                                                int resource, int resource_instance) {
    return object_tree_delete(tree, object, instance, resource, resource_instance);
}

bool object_tree_exists(const ObjectTree* tree, int object, int instance = -1, int resource = -1,
                        int resource_instance = -1);

// By ascending id. -1 also when `previous` is not there (any more).
int object_tree_next_object(const ObjectTree* tree, int previous);
int object_tree_next_instance(const ObjectTree* tree, int object, int previous);
int object_tree_next_resource(const ObjectTree* tree, int object, int instance, int previous);
int object_tree_next_resource_instance(const ObjectTree* tree, int object, int instance,
                                       int resource, int previous);

// 0 when the parent is not there.
int object_tree_count_instances(const ObjectTree* tree, int object);
int object_tree_count_resources(const ObjectTree* tree, int object, int instance);
int object_tree_count_resource_instances(const ObjectTree* tree, int object, int instance,
                                         int resource);
