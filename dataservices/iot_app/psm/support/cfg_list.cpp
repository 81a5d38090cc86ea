/*
 * Keeps elements in a doubly linked list, in the order that a caller's function defines, and wraps
 * the mutex and condition that go with it. Each element hangs on a node from the heap, which the
 * list frees, while the element itself is left to the release function. Inserting, finding and
 * destroying take the lock if the list was created with `kCfgListLocks`. `cfg_list_remove_node`
 * does not, and `cfg_list_destroy` calls it with the lock held.
 */
#include "dataservices/iot_app/psm/support/cfg_list.h"

#include <new>

#include "core/memory/heap.h"
#include "dataservices/iot_app/psm/support/os.h"

namespace {

// For a list that does not lock, `sync_` is null, and locking and unlocking null does nothing.
class Held {
  public:
    explicit Held(cfg_list& list)
        : sync_(cfg_flags_test(list.flags, kCfgListLocks) ? &list.sync : nullptr) {
        cfg_sync_lock(sync_);
    }
    Held(const Held&) = delete;
    Held& operator=(const Held&) = delete;
    ~Held() { cfg_sync_unlock(sync_); }

  private:
    cfg_sync* sync_;
};

// The links that point to a node, or would.
cfg_list_node*& from_before(cfg_list& list, const cfg_list_node& node) {
    // A reference to the link itself, so that inserting and removing need no special case for the
    // first node, nor `from_behind` for the last.
    return node.previous != nullptr ? node.previous->next : list.head;
}
cfg_list_node*& from_behind(cfg_list& list, const cfg_list_node& node) {
    return node.next != nullptr ? node.next->previous : list.tail;
}

}  // namespace

void cfg_sync_init(cfg_sync* sync, std::uint64_t flags) {
    if (sync == nullptr) return;
    sync->flags = flags;
    psm_os_mutex_init(&sync->mutex);
    // The flags are kept in `sync`, so that `cfg_sync_destroy` takes down a condition only where
    // one was made.
    if (cfg_flags_test(flags, kCfgSyncHasSignal)) psm_os_cond_init(&sync->signal);
}

void cfg_sync_destroy(cfg_sync* sync) {
    if (sync == nullptr) return;
    psm_os_mutex_destroy(&sync->mutex);
    if (cfg_flags_test(sync->flags, kCfgSyncHasSignal)) psm_os_cond_destroy(&sync->signal);
    sync->flags = 0;
}

int cfg_sync_lock(cfg_sync* sync) { return sync != nullptr ? psm_os_mutex_lock(&sync->mutex) : 0; }

int cfg_sync_unlock(cfg_sync* sync) {
    return sync != nullptr ? psm_os_mutex_unlock(&sync->mutex) : 0;
}

int cfg_sync_wait(cfg_sync* sync, std::uint32_t ms) {
    if (sync == nullptr) return 0;
    if (ms != 0) return psm_os_cond_timedwait(&sync->signal, &sync->mutex, ms);
    psm_os_cond_wait(&sync->signal, &sync->mutex);
    return 0;
}

cfg_list* cfg_list_create(cfg_list* list, cfg_list_order order, cfg_list_release release,
                          std::uint64_t flags) {
    if (list != nullptr) {
        // Storage from the caller must not be freed by `cfg_list_destroy`, whatever flags were
        // passed. With neither storage nor the flag the answer is null.
        cfg_flags_clear(&flags, kCfgListOnHeap);
    } else if (cfg_flags_test(flags, kCfgListOnHeap)) {
        list = static_cast<cfg_list*>(heap::malloc(sizeof *list));
    }
    if (list == nullptr) return nullptr;
    // Clears the links, the count and the name, as memory from the heap holds anything.
    new (list) cfg_list{};
    cfg_sync_init(&list->sync, cfg_flags_test(flags, kCfgListHasSignal) ? kCfgSyncHasSignal : 0);
    list->order = order;
    list->release = release;
    list->flags = flags;
    return list;
}

int cfg_list_insert(cfg_list* list, void* element, cfg_list_order order, std::uint64_t node_flags) {
    if (list == nullptr) return kCfgListFailed;
    const Held held(*list);
    if (order == nullptr) order = list->order;
    if (order == nullptr || element == nullptr) return kCfgListFailed;
    void* block = heap::malloc(sizeof(cfg_list_node));
    if (block == nullptr) return kCfgListFailed;
    // Starts in front of the head, not yet linked from either side.
    auto* node = new (block) cfg_list_node{{}, node_flags, element, nullptr, list->head};
    cfg_sync_init(&node->sync, 0);
    // Steps back until the order puts the new node before the next one. With smaller numbers
    // first, 20 passes 10 and stops at 30. If the order is false for equals, they keep the order
    // of their arrival.
    while (node->next != nullptr && !order(node, node->next)) {
        node->previous = node->next;
        node->next = node->next->next;
    }
    from_before(*list, *node) = from_behind(*list, *node) = node;
    ++list->count;
    return 0;
}

cfg_list_node* cfg_list_find(cfg_list* list, cfg_list_match match, const void* key) {
    if (list == nullptr) return nullptr;
    // Held for the search alone. A caller that goes on using the node must itself keep others from
    // removing it.
    const Held held(*list);
    cfg_list_node* node = list->head;
    while (node != nullptr && !match(node, key)) node = node->next;
    return node;
}

// The node must be in this list. It is unlinked first, but still whole when the release function
// sees it, and freed last, so that function must not free the node. With `releases` false the
// element stays with the caller.
void cfg_list_remove_node(cfg_list* list, cfg_list_node* node, bool releases,
                          cfg_list_release release) {
    from_before(*list, *node) = node->next;
    from_behind(*list, *node) = node->previous;
    --list->count;
    if (release == nullptr) release = list->release;
    if (releases && release != nullptr) release(node);
    cfg_sync_destroy(&node->sync);
    heap::free(node);
}

void cfg_list_destroy(cfg_list* list, cfg_list_release release) {
    if (list == nullptr) return;
    // The lock lives in the loop's own scope, so it is given up before the mutex is destroyed and
    // the list freed.
    for (const Held held(*list); list->head != nullptr;) {
        cfg_list_remove_node(list, list->head, true, release);
    }
    cfg_sync_destroy(&list->sync);
    if (cfg_flags_test(list->flags, kCfgListOnHeap)) heap::free(list);
}
