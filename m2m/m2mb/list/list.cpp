#include "m2m/m2mb/list/list.h"

#include <functional>

#include "m2m/m2mb/list/nodes.h"
#include "m2m/m2mb/os/owned.h"

namespace {

constexpr int kNullList = -5;
constexpr int kNotLocked = -2;

// Holds the list's mutex for a scope.
class Held {
  public:
    explicit Held(M2MB_LIST_T* list) : mutex_(list != nullptr ? list->mutex : nullptr) {
        if (list == nullptr) {
            wrong_ = kNullList;
        } else if (mutex_ != nullptr && m2mb_os_mtx_lock(mutex_, M2MB_OS_WAIT_FOREVER) != 0) {
            mutex_ = nullptr;
            wrong_ = kNotLocked;
        }
    }
    ~Held() {
        if (mutex_ != nullptr) m2mb_os_mtx_unlock(mutex_);
    }
    Held(const Held&) = delete;
    Held& operator=(const Held&) = delete;

    int wrong() const { return wrong_; }  // 0: it is held

  private:
    M2MB_OS_MTX_T* mutex_;
    int wrong_ = 0;
};

bool compares(const M2MB_LIST_T& list) {
    return list.ops != nullptr && list.ops->compare != nullptr;
}

bool equal(const M2MB_LIST_T& list, const void* a, const void* b) {
    return compares(list) ? list.ops->compare(a, b) == 0 : a == b;
}

bool sorts_before(const M2MB_LIST_T& list, const void* a, const void* b) {
    return compares(list) ? list.ops->compare(a, b) < 0 : std::less<const void*>()(a, b);
}

// The index of the first node for which `matches(item)`, or -1.
template <typename Matches>
int index_of(const M2MB_LIST_T& list, Matches matches) {
    int index = 0;
    for (const M2MB_LIST_NODE_T* node = list.first; node != nullptr; node = node->next, ++index) {
        if (matches(*node)) return index;
    }
    return -1;
}

int index_of_equal(const M2MB_LIST_T& list, const void* key) {
    return index_of(list,
                    [&](const M2MB_LIST_NODE_T& node) { return equal(list, node.item, key); });
}

int fail(M2MB_LIST_T& list, M2MB_LIST_ERROR error, int result) {
    list.last_error = error;
    return result;
}

void clear(M2MB_LIST_T& list) {
    while (list.first != nullptr) list::remove(list, list.first);
}

void free_head(M2MB_LIST_T** list) {
    if ((*list)->mutex != nullptr) m2mb_os_mtx_deinit((*list)->mutex);
    m2mb_os_free(*list);
    *list = nullptr;
}

bool is_multi(const M2MB_LIST_T& list) { return (list.flags & M2MB_LIST_MULTI) != 0; }

}  // namespace

M2MB_LIST_T* m2mb_CreateList(std::uint32_t flags, M2MB_LIST_OPS_T* ops) {
    auto* made = static_cast<M2MB_LIST_T*>(m2mb_os_calloc(sizeof(M2MB_LIST_T)));
    if (made == nullptr) return nullptr;
    made->flags = static_cast<std::uint16_t>(flags);
    made->ops = ops;
    if ((flags & M2MB_LIST_NO_MUTEX) != 0) return made;
    made->mutex = m2mb::make_mutex("m2mbList");
    if (made->mutex != nullptr) return made;
    m2mb_os_free(made);
    return nullptr;
}

int m2mb_DestroyList(M2MB_LIST_T** list) {
    if (const int result = m2mb_EmptyList(list != nullptr ? *list : nullptr)) return result;
    free_head(list);
    return 0;
}

int m2mb_DestroyEmptyList(M2MB_LIST_T** list) {
    if (list == nullptr) return -3;
    if (*list == nullptr) return -2;
    if (m2mb_GetCountList(*list) != 0) return -1;
    free_head(list);
    return 0;
}

int m2mb_EmptyList(M2MB_LIST_T* list) {
    const Held held(list);
    if (held.wrong()) return held.wrong();
    clear(*list);
    return 0;
}

int m2mb_GetCountList(M2MB_LIST_T* list) {
    const Held held(list);
    return held.wrong() ? 0 : list::count(*list);
}

int m2mb_AddItemIntoList(M2MB_LIST_T* list, void* item) {
    const Held held(list);
    if (held.wrong()) return held.wrong();
    list->last_error = M2MB_LIST_OK;
    if ((list->flags & M2MB_LIST_UNIQUE) != 0 && index_of_equal(*list, item) >= 0) {
        return fail(*list, M2MB_LIST_DUPLICATE, -2);
    }
    int index = -1;
    if ((list->flags & M2MB_LIST_SORTED) != 0) {
        index = index_of(*list, [&](const M2MB_LIST_NODE_T& node) {
            return sorts_before(*list, item, node.item);
        });
    }
    if (index < 0) index = list::count(*list);
    return list::insert(*list, item, list::at(*list, index)) ? index : -1;
}

int m2mb_InsertItemIntoList(M2MB_LIST_T* list, void* item, int index) {
    const Held held(list);
    if (held.wrong()) return held.wrong();
    list->last_error = M2MB_LIST_OK;
    if (!list::insert(*list, item, list::at(*list, index))) return -1;
    const bool exists = index >= 0 && index < list::count(*list);
    return exists ? index : fail(*list, M2MB_LIST_NO_INDEX, -1);
}

int m2mb_DeleteItemFromList(M2MB_LIST_T* list, int index) {
    const Held held(list);
    if (held.wrong()) return held.wrong();
    M2MB_LIST_NODE_T* node = list::at(*list, index);
    if (node == nullptr) return fail(*list, M2MB_LIST_NO_INDEX, -1);
    list->last_error = M2MB_LIST_OK;
    list::remove(*list, node);
    return list::count(*list);
}

void* m2mb_PullItemFromList(M2MB_LIST_T* list, int index) {
    const Held held(list);
    if (held.wrong()) return nullptr;
    M2MB_LIST_NODE_T* node = list::at(*list, index);
    list->last_error = node != nullptr ? M2MB_LIST_OK : M2MB_LIST_NO_INDEX;
    return node != nullptr ? list::pull(*list, node) : nullptr;
}

void* m2mb_GetItemFromList(M2MB_LIST_T* list, int index) {
    const Held held(list);
    if (held.wrong()) return nullptr;
    const M2MB_LIST_NODE_T* node = list::at(*list, index);
    return node != nullptr ? node->item : nullptr;
}

M2MB_LIST_NODE_T* m2mb_GetNodeFromList(M2MB_LIST_T* list, int index) {
    const Held held(list);
    return held.wrong() ? nullptr : list::at(*list, index);
}

int m2mb_FindItemInList(M2MB_LIST_T* list, const void* key) {
    const Held held(list);
    if (held.wrong()) return held.wrong();
    const int index = index_of_equal(*list, key);
    list->last_error = index >= 0 ? M2MB_LIST_OK : M2MB_LIST_NOT_FOUND;
    return index;
}

int m2mb_FindAndGetItemInList(M2MB_LIST_T* list, const void* key, void** out) {
    if (list == nullptr || key == nullptr || out == nullptr) return -1;
    const Held held(list);
    if (held.wrong()) return held.wrong();
    const int index = index_of_equal(*list, key);
    if (index < 0) return fail(*list, M2MB_LIST_NOT_FOUND, 0);
    list->last_error = M2MB_LIST_OK;
    *out = list::at(*list, index)->item;
    return 1;
}

int m2mb_GetListOps(M2MB_LIST_T* list, int (**compare)(const void* a, const void* b),
                    void (**free)(void* item)) {
    const Held held(list);
    if (held.wrong()) return held.wrong();
    if (list->ops == nullptr || compare == nullptr || free == nullptr) return -1;
    *compare = list->ops->compare;
    *free = list->ops->free;
    return 0;
}

int m2mb_SetListOps(M2MB_LIST_T* list, int (*compare)(const void* a, const void* b),
                    void (*free)(void* item)) {
    const Held held(list);
    if (held.wrong()) return held.wrong();
    if (list->ops == nullptr) return -1;
    *list->ops = {compare, free};
    return 0;
}

int m2mb_SelectItemInList(M2MB_LIST_T* list, int index) {
    const Held held(list);
    if (held.wrong()) return held.wrong();
    if (is_multi(*list)) return fail(*list, M2MB_LIST_NO_INDEX, -1);
    M2MB_LIST_NODE_T* chosen = list::at(*list, index);
    if (chosen == nullptr && index != -1) return fail(*list, M2MB_LIST_NO_INDEX, -3);
    list->last_error = M2MB_LIST_OK;
    for (M2MB_LIST_NODE_T* node = list->first; node != nullptr; node = node->next) {
        node->selected = node == chosen;
    }
    return 0;
}

int m2mb_FirstSelectedInList(M2MB_LIST_T* list) {
    const Held held(list);
    if (held.wrong()) return held.wrong();
    if (is_multi(*list)) return fail(*list, M2MB_LIST_NO_INDEX, -1);
    return index_of(*list, [](const M2MB_LIST_NODE_T& node) { return node.selected; });
}

int m2mb_SetSelectionInList(M2MB_LIST_T* list, const int* indexes, int count, bool selected) {
    const Held held(list);
    if (held.wrong()) return held.wrong();
    if (!is_multi(*list)) return fail(*list, M2MB_LIST_NO_INDEX, -1);
    list->last_error = M2MB_LIST_OK;
    int changed = 0;
    const auto set = [&](M2MB_LIST_NODE_T* node) {
        if (node == nullptr || node->selected == selected) return;
        node->selected = selected;
        ++changed;
    };
    if (count == -1) {
        for (M2MB_LIST_NODE_T* node = list->first; node != nullptr; node = node->next) set(node);
    }
    for (int i = 0; indexes != nullptr && i < count; ++i) set(list::at(*list, indexes[i]));
    return changed;
}

int m2mb_GetSelectedItemsInList(M2MB_LIST_T* list, int* indexes, int capacity) {
    const Held held(list);
    if (held.wrong()) return held.wrong();
    if (!is_multi(*list)) return fail(*list, M2MB_LIST_NO_INDEX, -1);
    list->last_error = M2MB_LIST_OK;
    int found = 0;
    int index = 0;
    for (const M2MB_LIST_NODE_T* node = list->first; node != nullptr; node = node->next, ++index) {
        if (node->selected && indexes != nullptr && found < capacity) indexes[found++] = index;
    }
    return found;
}

int m2mb_GetSelectedCountList(M2MB_LIST_T* list) {
    const Held held(list);
    if (held.wrong()) return 0;
    int selected = 0;
    for (const M2MB_LIST_NODE_T* node = list->first; node != nullptr; node = node->next) {
        selected += node->selected;
    }
    return selected;
}

int m2mb_initHandleList(M2MB_LIST_T** list, M2MB_LIST_OPS_T* ops) {
    if (list == nullptr || *list != nullptr) return 0;
    M2MB_LIST_T* made = m2mb_CreateList(M2MB_LIST_OWNER | M2MB_LIST_UNIQUE, ops);
    if (*list != nullptr) {  // another task was faster
        m2mb_DestroyList(&made);
        return 0;
    }
    *list = made;
    return made != nullptr ? 1 : 0;
}

int m2mb_AddHandleIntoList(M2MB_LIST_T** list, M2MB_LIST_OPS_T* ops, void* handle) {
    if (list == nullptr) return 0;
    m2mb_initHandleList(list, ops);
    return m2mb_AddItemIntoList(*list, handle) >= 0 ? 1 : 0;
}

int m2mb_getIndexHandleList(M2MB_LIST_T* list, const void* handle) {
    const Held held(list);
    if (held.wrong()) return -1;
    return index_of(*list, [&](const M2MB_LIST_NODE_T& node) { return node.item == handle; });
}

int m2mb_DeleteHandleFromList(M2MB_LIST_T* list, int index) {
    return m2mb_DeleteItemFromList(list, index);
}

int m2mb_FindHandleInList(M2MB_LIST_T* list, const void* key) {
    return m2mb_FindItemInList(list, key);
}

void* m2mb_GetHandleFromList(M2MB_LIST_T* list, int index) {
    return m2mb_GetItemFromList(list, index);
}

int m2mb_GetCountHandleList(M2MB_LIST_T* list) { return m2mb_GetCountList(list); }
