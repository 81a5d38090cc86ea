// A doubly linked list of pointers. A list is a head node whose data is not used; its owner may
// keep a pointer to the last node, and locks the list where that is needed. Nodes that are made
// here come from the default heap. A null argument answers null.
#pragma once

struct ds_dll_el {
    ds_dll_el* next;
    ds_dll_el* previous;
    void* data;
};

// 0 when the data is what the key names.
using ds_dll_predicate = long (*)(const void* key, const void* data);

// Clears `head`, or makes one when it is null.
ds_dll_el* ds_dll_init(ds_dll_el* head);

// Link `node`, or a new one when it is null, and return it: behind the last node, or behind the one
// that lies `steps` after `from` (the last, in a shorter list).
ds_dll_el* ds_dll_enq(ds_dll_el* from, ds_dll_el* node, void* data);
ds_dll_el* ds_dll_insert(ds_dll_el* from, ds_dll_el* node, void* data, unsigned steps);

// Unlink a node and hand it to the caller, who frees it. `tail` may be null; it is kept up to date.
ds_dll_el* ds_dll_deq(ds_dll_el* head, ds_dll_el** tail, void** data);
ds_dll_el* ds_dll_delete(ds_dll_el* head, ds_dll_el** tail, const void* key,
                         ds_dll_predicate differs);
ds_dll_el* ds_dll_delete_node(ds_dll_el* head, ds_dll_el** tail, ds_dll_el* node);

ds_dll_el* ds_dll_search(ds_dll_el* head, const void* key, ds_dll_predicate differs);

// The node behind this one; `data`, if given, gets what that node carries.
ds_dll_el* ds_dll_next(ds_dll_el* node, void** data);
void* ds_dll_data(ds_dll_el* node);

void ds_dll_free(ds_dll_el* node);
void ds_dll_destroy(ds_dll_el* head);  // frees every node and its data, and the head
