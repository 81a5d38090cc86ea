// FIFO queues of the caller's own items. An item begins with, or embeds, its link.
#pragma once

#include <cstdint>

#include "core/kernel/mutexes.h"

struct q_link_type {
    q_link_type* next;  // null while the item is on no queue
};

struct q_type {
    q_link_type link;   // the first item, or the header itself when empty
    q_link_type* tail;  // the last item, or the header itself when empty
    std::int32_t cnt;
    std::uint32_t reserved;
    kron_mutex_t mutex;
};

using q_compare = int (*)(void* item, void* parameter);
using q_action = void (*)(void* item, void* parameter);

q_type* q_init(q_type* q);
void q_destroy(q_type* q);
q_link_type* q_link(void* item, q_link_type* link);
void q_put(q_type* q, q_link_type* link);
std::int32_t q_cnt(const q_type* q);
void q_m_put(q_type* q, q_type* from);  // moves all items of `from`
void* q_get(q_type* q);                 // null when empty, as for the next three
void* q_last_get(q_type* q);
void* q_check(q_type* q);
void* q_last_check(q_type* q);
void* q_next(q_type* q, q_link_type* link);
void q_insert(q_type* q, q_link_type* item, q_link_type* before);
void q_delete(q_type* q, q_link_type* link);
bool q_delete_ext(q_type* q, q_link_type* link);  // false when it was not on the queue

// The callbacks of the two delete calls run with the queue locked.
void* q_linear_search(q_type* q, q_compare compare, void* parameter);
void* q_linear_delete_cb(q_type* q, q_compare compare, void* parameter, q_action action,
                         void* action_parameter);
void q_linear_delete(q_type* q, q_compare compare, void* parameter, q_action action);
