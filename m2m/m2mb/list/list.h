// The module layer's container: a locked, doubly linked list of item pointers.
//
// Indexes count from 0. A null list answers -5, or null or 0 where the result is an item or a
// count; a list that cannot be locked here (in an interrupt) answers -2 likewise. The callbacks run
// with the list locked: they must not call back into it.
#pragma once

#include <cstdint>

#include "m2m/m2mb/os/os.h"

enum M2MB_LIST_FLAGS : std::uint16_t {
    M2MB_LIST_OWNER = 0x01,     // items are freed with their nodes
    M2MB_LIST_SORTED = 0x02,    // an item goes before the first that it sorts before
    M2MB_LIST_MULTI = 0x04,     // several items can be selected
    M2MB_LIST_UNIQUE = 0x08,    // refuses an item that is equal to one present
    M2MB_LIST_NO_MUTEX = 0x10,  // for one task only
};

enum M2MB_LIST_ERROR : std::uint32_t {
    M2MB_LIST_OK = 0,
    M2MB_LIST_NO_INDEX = 1,  // also an operation of the other selection mode
    M2MB_LIST_NOT_FOUND = 2,
    M2MB_LIST_DUPLICATE = 3,
};

// Without `compare` items are equal when they are the same, and sort by address. Without `free`
// owned items go back to the module layer's heap.
struct M2MB_LIST_OPS_T {
    int (*compare)(const void* a, const void* b);  // 0: equal; negative: a sorts before b
    void (*free)(void* item);
};

struct M2MB_LIST_NODE_T {
    M2MB_LIST_NODE_T* next;
    M2MB_LIST_NODE_T* previous;
    void* item;
    bool selected;
};

struct M2MB_LIST_T {
    M2MB_LIST_NODE_T* first;
    M2MB_LIST_NODE_T* last;
    std::uint16_t flags;
    M2MB_LIST_OPS_T* ops;  // the creator's, may be null
    M2MB_OS_MTX_T* mutex;
    M2MB_LIST_ERROR last_error;
};

M2MB_LIST_T* m2mb_CreateList(std::uint32_t flags, M2MB_LIST_OPS_T* ops);  // null: no memory
int m2mb_DestroyList(M2MB_LIST_T** list);  // with its items, when it owns them
// 0; -1: not empty; -2: null list; -3: null pointer.
int m2mb_DestroyEmptyList(M2MB_LIST_T** list);
int m2mb_EmptyList(M2MB_LIST_T* list);
int m2mb_GetCountList(M2MB_LIST_T* list);

// The item's index; -1: no memory; -2: a duplicate.
int m2mb_AddItemIntoList(M2MB_LIST_T* list, void* item);
// Before the item at the index, wherever the flags would put it. Beyond the end: appended, and -1.
int m2mb_InsertItemIntoList(M2MB_LIST_T* list, void* item, int index);
int m2mb_DeleteItemFromList(M2MB_LIST_T* list, int index);  // the new count, or -1
void* m2mb_PullItemFromList(M2MB_LIST_T* list, int index);  // the item is the caller's now
void* m2mb_GetItemFromList(M2MB_LIST_T* list, int index);
M2MB_LIST_NODE_T* m2mb_GetNodeFromList(M2MB_LIST_T* list, int index);
int m2mb_FindItemInList(M2MB_LIST_T* list, const void* key);  // the first that is equal, or -1
// 1: found; 0: not; -1: a null argument.
int m2mb_FindAndGetItemInList(M2MB_LIST_T* list, const void* key, void** out);

// The callbacks in the creator's record; -1 when there is none.
int m2mb_GetListOps(M2MB_LIST_T* list, int (**compare)(const void* a, const void* b),
                    void (**free)(void* item));
int m2mb_SetListOps(M2MB_LIST_T* list, int (*compare)(const void* a, const void* b),
                    void (*free)(void* item));

// Selection of one item. Index -1 clears it; -3: no such index.
int m2mb_SelectItemInList(M2MB_LIST_T* list, int index);
int m2mb_FirstSelectedInList(M2MB_LIST_T* list);  // -1: none
// Selection of several, with M2MB_LIST_MULTI. Count -1: all items. Returns how many changed.
int m2mb_SetSelectionInList(M2MB_LIST_T* list, const int* indexes, int count, bool selected);
int m2mb_GetSelectedItemsInList(M2MB_LIST_T* list, int* indexes, int capacity);  // how many
int m2mb_GetSelectedCountList(M2MB_LIST_T* list);

// ---- Sets of handles: owned and unique. The list is made with the first handle.

int m2mb_initHandleList(M2MB_LIST_T** list, M2MB_LIST_OPS_T* ops);  // 1: it was made now
int m2mb_AddHandleIntoList(M2MB_LIST_T** list, M2MB_LIST_OPS_T* ops, void* handle);  // 1 or 0
// By identity, whatever `compare` says. -1: not there.
int m2mb_getIndexHandleList(M2MB_LIST_T* list, const void* handle);
int m2mb_DeleteHandleFromList(M2MB_LIST_T* list, int index);
int m2mb_FindHandleInList(M2MB_LIST_T* list, const void* key);
void* m2mb_GetHandleFromList(M2MB_LIST_T* list, int index);
int m2mb_GetCountHandleList(M2MB_LIST_T* list);
