/*
 * Links entries into doubly linked lists whose ends are kept in the group itself. Both ways in
 * share one helper. An entry has one pair of links, so it must leave its list before it joins
 * another.
 */
#include "core/services/timer/lists.h"

namespace {

void insert_before(timer_group_type& list, timer_entry& entry, timer_entry* next) {
    timer_entry* prev = next != nullptr ? next->prev : list.tail;
    entry.list = &list;
    entry.prev = prev;
    entry.next = next;
    (prev != nullptr ? prev->next : list.head) = &entry;
    (next != nullptr ? next->prev : list.tail) = &entry;
}

}  // namespace

void list_append(timer_group_type& list, timer_entry& entry) {
    insert_before(list, entry, nullptr);
}

// Equal expiries keep their order of insertion: a second 30 put into 10, 30, 50 lands just before
// 50.
void list_insert(timer_group_type& list, timer_entry& entry) {
    timer_entry* next = list.head;
    while (next != nullptr && next->expiry <= entry.expiry) next = next->next;
    insert_before(list, entry, next);
}

void list_remove(timer_entry& entry) {
    (entry.prev != nullptr ? entry.prev->next : entry.list->head) = entry.next;
    (entry.next != nullptr ? entry.next->prev : entry.list->tail) = entry.prev;
    // A null list marks the entry as unlinked; prev and next keep stale values.
    entry.list = nullptr;
}
