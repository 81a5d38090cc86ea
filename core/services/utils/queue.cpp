#include "core/services/utils/queue.h"

#include "core/debugtools/err.h"

namespace {

template <std::uint16_t kLine>
void require(const void* pointer) {
    if (pointer == nullptr) ERR_FATAL("queue", kLine, 0, 0, 0);
}

void make_empty(q_type* q) {
    q->link.next = &q->link;
    q->tail = &q->link;
    q->cnt = 0;
}

// The link before `link`, or null when it is not on the queue. Takes the lock as held.
q_link_type* before(q_type* q, const q_link_type* link) {
    q_link_type* at = &q->link;
    for (std::int32_t left = q->cnt; left > 0; --left) {
        if (at->next == link) return at;
        at = at->next;
        if (at == nullptr) ERR_FATAL("queue", __LINE__, q, link, left);
    }
    return nullptr;
}

q_link_type* unlink_after(q_type* q, q_link_type* previous) {
    q_link_type* link = previous->next;
    previous->next = link->next;
    if (q->tail == link) q->tail = previous;
    --q->cnt;
    link->next = nullptr;
    return link;
}

}  // namespace

q_type* q_init(q_type* q) {
    require<__LINE__>(q);
    make_empty(q);
    kron_pimutex_init(&q->mutex);
    return q;
}

void q_destroy(q_type* q) {
    require<__LINE__>(q);
    {
        const Lock lock(q->mutex);
        q->link.next = nullptr;
        q->tail = nullptr;
        q->cnt = 0;
    }
    kron_pimutex_destroy(&q->mutex);
}

q_link_type* q_link(void*, q_link_type* link) {
    require<__LINE__>(link);
    link->next = nullptr;
    return link;
}

void q_put(q_type* q, q_link_type* link) {
    require<__LINE__>(q);
    require<__LINE__>(link);
    const Lock lock(q->mutex);
    link->next = &q->link;
    q->tail->next = link;
    q->tail = link;
    ++q->cnt;
}

std::int32_t q_cnt(const q_type* q) {
    require<__LINE__>(q);
    return q->cnt;
}

void q_m_put(q_type* q, q_type* from) {
    require<__LINE__>(q);
    require<__LINE__>(from);
    if (q == from) return;
    const Lock lock_from(from->mutex);
    const Lock lock(q->mutex);
    if (from->cnt == 0) return;
    q->tail->next = from->link.next;
    q->tail = from->tail;
    q->tail->next = &q->link;
    q->cnt += from->cnt;
    make_empty(from);
}

void* q_get(q_type* q) {
    require<__LINE__>(q);
    const Lock lock(q->mutex);
    return q->cnt == 0 ? nullptr : unlink_after(q, &q->link);
}

void* q_last_get(q_type* q) {
    require<__LINE__>(q);
    const Lock lock(q->mutex);
    return q->cnt == 0 ? nullptr : unlink_after(q, before(q, q->tail));
}

void* q_check(q_type* q) {
    require<__LINE__>(q);
    const Lock lock(q->mutex);
    return q->cnt == 0 ? nullptr : q->link.next;
}

void* q_last_check(q_type* q) {
    require<__LINE__>(q);
    const Lock lock(q->mutex);
    return q->cnt == 0 ? nullptr : q->tail;
}

void* q_next(q_type* q, q_link_type* link) {
    require<__LINE__>(q);
    require<__LINE__>(link);
    const Lock lock(q->mutex);
    return link->next == &q->link ? nullptr : link->next;
}

void q_insert(q_type* q, q_link_type* item, q_link_type* next) {
    require<__LINE__>(q);
    require<__LINE__>(item);
    require<__LINE__>(next);
    const Lock lock(q->mutex);
    q_link_type* previous = before(q, next);
    if (previous == nullptr) ERR_FATAL("queue", __LINE__, q, item, next);
    item->next = next;
    previous->next = item;
    ++q->cnt;
}

void q_delete(q_type* q, q_link_type* link) { q_delete_ext(q, link); }

bool q_delete_ext(q_type* q, q_link_type* link) {
    require<__LINE__>(q);
    require<__LINE__>(link);
    const Lock lock(q->mutex);
    q_link_type* previous = before(q, link);
    if (previous == nullptr) return false;
    unlink_after(q, previous);
    return true;
}

void* q_linear_search(q_type* q, q_compare compare, void* parameter) {
    if (compare == nullptr) ERR_FATAL("queue", __LINE__, q, 0, 0);
    void* item = q_check(q);
    while (item != nullptr && compare(item, parameter) == 0) {
        item = q_next(q, static_cast<q_link_type*>(item));
    }
    return item;
}

void* q_linear_delete_cb(q_type* q, q_compare compare, void* parameter, q_action action,
                         void* action_parameter) {
    if (q == nullptr || compare == nullptr) return nullptr;
    const Lock lock(q->mutex);
    q_link_type* previous = &q->link;
    for (std::int32_t left = q->cnt; left > 0; --left) {
        if (compare(previous->next, parameter) != 0) {
            q_link_type* item = unlink_after(q, previous);
            if (action != nullptr) action(item, action_parameter);
            return item;
        }
        previous = previous->next;
    }
    return nullptr;
}

void q_linear_delete(q_type* q, q_compare compare, void* parameter, q_action action) {
    q_linear_delete_cb(q, compare, nullptr, action, parameter);
}
