// A doubly linked list of pointers in which a comparison decides where a new one goes. Its records
// come from the default heap.
#pragma once

#include <cstdint>

#include "core/kernel/mutexes.h"
#include "core/kernel/signals.h"
#include "core/kernel/threads.h"

struct ds_list_element {
    void* data;
    std::uint64_t flags;  // its user's
    ds_list_element* previous;
    ds_list_element* next;
};

using ds_list_compare = bool (*)(const void* fresh, const void* data);  // true: it goes before that
using ds_list_free = void (*)(void* data);

enum ds_list_flag : std::uint64_t {
    kDsListAllocated = 1 << 0,  // by `ds_list_create`, when it is given none
    kDsListLocked = 1 << 2,     // every call takes the list's lock, which its owner may take again
    kDsListCondition = 1 << 3,  // one can wait on it
};

struct ds_ordered_list {
    ds_list_element* head;
    ds_list_element* tail;
    std::uint32_t count;
    ds_list_compare compare;
    ds_list_free free;
    std::uint64_t flags;
    kron_mutex_t mutex;
    kron_signal_t condition;
};

inline constexpr int kDsListFailed = 5;

// Null without a list or memory. Where a call below takes a function, null means the list's own.
ds_ordered_list* ds_list_create(ds_ordered_list* list, ds_list_compare compare, ds_list_free free,
                                std::uint64_t flags);
void ds_list_destroy(ds_ordered_list* list, ds_list_free free);

// 0, or `kDsListFailed` without a list, a comparison or memory.
int ds_list_insert(ds_ordered_list* list, void* data, ds_list_compare compare, std::uint64_t flags);
int ds_list_push_front(ds_ordered_list* list, void* data);

// The first from the head; null when there is none, here and below.
ds_list_element* ds_list_find(ds_ordered_list* list,
                              bool (*matches)(const ds_list_element* element, const void* key),
                              const void* key);
ds_list_element* ds_list_find_if(ds_ordered_list* list,
                                 bool (*matches)(const ds_list_element* element));
ds_list_element* ds_list_first(ds_ordered_list* list);
ds_list_element* ds_list_last(ds_ordered_list* list);
ds_list_element* ds_list_next(ds_ordered_list* list, const ds_list_element* element);
ds_list_element* ds_list_prev(ds_ordered_list* list, const ds_list_element* element);

// The first two release the data, the others do not.
void ds_list_remove(ds_ordered_list* list, const void* data, ds_list_free free);
void ds_list_remove_element(ds_ordered_list* list, const ds_list_element* element,
                            ds_list_free free);
void ds_list_for_each_remove(ds_ordered_list* list,
                             bool (*matches)(const ds_list_element* element));
void* ds_list_pop_front(ds_ordered_list* list);

// Without their flags these do nothing.
void ds_list_lock(ds_ordered_list* list);
void ds_list_unlock(ds_ordered_list* list);
bool ds_list_wait(ds_ordered_list* list, std::uint32_t timeout_ms);  // with the lock held once
void ds_list_signal(ds_ordered_list* list);

// Lets go of the mutex meanwhile. A time-out of 0 is none. False: it has passed.
bool ds_cond_timed_wait(kron_signal_t* condition, kron_mutex_t* mutex, std::uint32_t timeout_ms);

void ds_thread_attr_setup(kron_thread_attr_t* attr, const char* name, std::uint16_t priority,
                          std::uint32_t stack_size);
