// Inside `model`: walking a tree of nodes by a path. The object tree and the store are such trees.
#pragma once

#include <initializer_list>

#include "m2m/lwm2m/model/node.h"

namespace lwm2m {

using Ids = std::initializer_list<int>;  // from the object down

// Null when a node on the way is missing. No ids are the root itself.
inline Lwm2mPathNode* node_of(const Lwm2mPathNode* root, Ids ids) {
    for (const int id : ids) root = Lwm2mPathNode_FindChild(root, id);
    return const_cast<Lwm2mPathNode*>(root);
}

// The same for a path that ends at its first -1; null when that is the object's id.
inline Lwm2mPathNode* deepest_node(const Lwm2mPathNode* root, Ids ids) {
    Lwm2mPathNode* node = nullptr;
    for (const int id : ids) {
        if (id == -1) break;
        root = node = Lwm2mPathNode_FindChild(root, id);
    }
    return node;
}

// Finds or adds a child, one kind below its parent. Null: no memory, or no id of 16 bits.
inline Lwm2mPathNode* child_of(Lwm2mPathNode* parent, int id) {
    if (parent == nullptr || id > 0xFFFF) return nullptr;
    return Lwm2mPathNode_FindOrAddChild(parent, id, parent->kind - 1, nullptr, false);
}

}  // namespace lwm2m
