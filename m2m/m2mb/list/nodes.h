// The chain of a list, without its mutex. The caller holds it.
#pragma once

#include "m2m/m2mb/list/list.h"

namespace list {

M2MB_LIST_NODE_T* at(const M2MB_LIST_T& list, int index);  // null: no such index
int count(const M2MB_LIST_T& list);

// Before `next`, or at the end when that is null. False: no memory.
bool insert(M2MB_LIST_T& list, void* item, M2MB_LIST_NODE_T* next);
void* pull(M2MB_LIST_T& list, M2MB_LIST_NODE_T* node);   // frees the node, returns its item
void remove(M2MB_LIST_T& list, M2MB_LIST_NODE_T* node);  // with its item, when the list owns it

}  // namespace list
