#include "dataservices/mobileap/config/ordered_list.h"

#include <utility>

#include "core/kernel/results.h"
#include "core/kernel/time_counts.h"
#include "core/memory/heap.h"
#include "dataservices/netmgr/util/ds_cmdq.h"

namespace {

constexpr std::uint32_t kConditionBit = 1;

class Guard {
  public:
    explicit Guard(ds_ordered_list* list) : list_(list) { ds_list_lock(list_); }
    ~Guard() { ds_list_unlock(list_); }
    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;

  private:
    ds_ordered_list* const list_;
};

bool has(const ds_ordered_list* list, std::uint64_t flags) {
    return list != nullptr && (list->flags & flags) == flags;
}

template <typename Matches>
ds_list_element* find(ds_ordered_list* list, Matches matches) {
    const Guard guard(list);
    ds_list_element* element = list != nullptr ? list->head : nullptr;
    while (element != nullptr && !matches(element)) element = element->next;
    return element;
}

ds_list_element* member(ds_ordered_list* list, const ds_list_element* element) {
    return find(list, [=](const ds_list_element* one) { return one == element; });
}

// Returns its data.
void* unlink(ds_ordered_list* list, ds_list_element* element) {
    const heap::Ptr<ds_list_element> owned(element);
    (element->previous != nullptr ? element->previous->next : list->head) = element->next;
    (element->next != nullptr ? element->next->previous : list->tail) = element->previous;
    --list->count;
    return element->data;
}

void remove(ds_ordered_list* list, ds_list_element* element, ds_list_free free) {
    if (element == nullptr) return;
    void* data = unlink(list, element);
    if (free == nullptr) free = list->free;
    if (free != nullptr) free(data);
}

}  // namespace

ds_ordered_list* ds_list_create(ds_ordered_list* list, ds_list_compare compare, ds_list_free free,
                                std::uint64_t flags) {
    if (list != nullptr) flags &= ~kDsListAllocated;
    if ((flags & kDsListAllocated) != 0) {
        list = static_cast<ds_ordered_list*>(heap::malloc(sizeof *list));
    }
    if (list == nullptr) return nullptr;
    *list = {nullptr, nullptr, 0, compare, free, flags, {}, {}};
    if (has(list, kDsListLocked)) kron_pimutex_init(&list->mutex);
    if (has(list, kDsListCondition)) kron_signal_init(&list->condition);
    return list;
}

void ds_list_destroy(ds_ordered_list* list, ds_list_free free) {
    if (list == nullptr) return;
    for (const Guard guard(list); list->head != nullptr;) remove(list, list->head, free);
    if (has(list, kDsListLocked)) kron_pimutex_destroy(&list->mutex);
    if (has(list, kDsListCondition)) kron_signal_destroy(&list->condition);
    if (has(list, kDsListAllocated)) heap::free(list);
}

int ds_list_insert(ds_ordered_list* list, void* data, ds_list_compare compare,
                   std::uint64_t flags) {
    if (list != nullptr && compare == nullptr) compare = list->compare;
    if (list == nullptr || compare == nullptr) return kDsListFailed;
    auto* element = static_cast<ds_list_element*>(heap::malloc(sizeof(ds_list_element)));
    if (element == nullptr) return kDsListFailed;
    const Guard guard(list);
    ds_list_element* next =
        find(list, [=](const ds_list_element* one) { return compare(data, one->data); });
    ds_list_element* previous =
        std::exchange(next != nullptr ? next->previous : list->tail, element);
    *element = {data, flags, previous, next};
    (previous != nullptr ? previous->next : list->head) = element;
    ++list->count;
    return 0;
}

int ds_list_push_front(ds_ordered_list* list, void* data) {
    constexpr auto kAlways = [](const void*, const void*) { return true; };
    return ds_list_insert(list, data, kAlways, 0);
}

ds_list_element* ds_list_find(ds_ordered_list* list,
                              bool (*matches)(const ds_list_element* element, const void* key),
                              const void* key) {
    return find(list, [=](const ds_list_element* one) { return matches(one, key); });
}

ds_list_element* ds_list_find_if(ds_ordered_list* list,
                                 bool (*matches)(const ds_list_element* element)) {
    return find(list, matches);
}

ds_list_element* ds_list_first(ds_ordered_list* list) {
    const Guard guard(list);
    return list != nullptr ? list->head : nullptr;
}

ds_list_element* ds_list_last(ds_ordered_list* list) {
    const Guard guard(list);
    return list != nullptr ? list->tail : nullptr;
}

ds_list_element* ds_list_next(ds_ordered_list* list, const ds_list_element* element) {
    const Guard guard(list);
    return member(list, element) != nullptr ? element->next : nullptr;
}

ds_list_element* ds_list_prev(ds_ordered_list* list, const ds_list_element* element) {
    const Guard guard(list);
    return member(list, element) != nullptr ? element->previous : nullptr;
}

void ds_list_remove(ds_ordered_list* list, const void* data, ds_list_free free) {
    const Guard guard(list);
    remove(list, find(list, [=](const ds_list_element* one) { return one->data == data; }), free);
}

void ds_list_remove_element(ds_ordered_list* list, const ds_list_element* element,
                            ds_list_free free) {
    const Guard guard(list);
    remove(list, member(list, element), free);
}

void ds_list_for_each_remove(ds_ordered_list* list,
                             bool (*matches)(const ds_list_element* element)) {
    const Guard guard(list);
    for (ds_list_element* next = ds_list_first(list); next != nullptr;) {
        ds_list_element* element = std::exchange(next, next->next);
        if (matches(element)) unlink(list, element);
    }
}

void* ds_list_pop_front(ds_ordered_list* list) {
    const Guard guard(list);
    return ds_list_first(list) != nullptr ? unlink(list, list->head) : nullptr;
}

void ds_list_lock(ds_ordered_list* list) {
    if (has(list, kDsListLocked)) kron_pimutex_lock(&list->mutex);
}

void ds_list_unlock(ds_ordered_list* list) {
    if (has(list, kDsListLocked)) kron_pimutex_unlock(&list->mutex);
}

bool ds_list_wait(ds_ordered_list* list, std::uint32_t timeout_ms) {
    return has(list, kDsListLocked | kDsListCondition) &&
           ds_cond_timed_wait(&list->condition, &list->mutex, timeout_ms);
}

void ds_list_signal(ds_ordered_list* list) {
    if (has(list, kDsListLocked | kDsListCondition))
        kron_signal_set(&list->condition, kConditionBit);
}

bool ds_cond_timed_wait(kron_signal_t* condition, kron_mutex_t* mutex, std::uint32_t timeout_ms) {
    const std::uint64_t counts =
        timeout_ms != 0 ? std::uint64_t{timeout_ms} * kKronCountsPerMs : kKronForever;
    return ds_cond_timedwait(condition, mutex, counts) == kKronOk;
}

void ds_thread_attr_setup(kron_thread_attr_t* attr, const char* name, std::uint16_t priority,
                          std::uint32_t stack_size) {
    kron_thread_attr_init(attr);
    kron_thread_attr_set_name(attr, name);
    kron_thread_attr_set_priority(attr, priority);
    kron_thread_attr_set_stack_size(attr, stack_size);
}
