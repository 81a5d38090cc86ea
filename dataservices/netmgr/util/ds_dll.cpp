#include "dataservices/netmgr/util/ds_dll.h"

#include <climits>

#include "core/services/msg/msg.h"
#include "dataservices/netmgr/util/ds_util.h"

namespace {

bool is_false_tail(ds_dll_el* const* tail, const ds_dll_el* node) {
    return tail != nullptr && *tail == node && node->next != nullptr;
}

ds_dll_el* unlink(ds_dll_el** tail, ds_dll_el* node) {
    if (tail != nullptr && node->next == nullptr) *tail = node->previous;
    node->previous->next = node->next;
    if (node->next != nullptr) node->next->previous = node->previous;
    node->next = node->previous = nullptr;
    return node;
}

}  // namespace

ds_dll_el* ds_dll_init(ds_dll_el* head) {
    if (head == nullptr) head = static_cast<ds_dll_el*>(ds_malloc(sizeof(ds_dll_el)));
    if (head != nullptr) *head = {};
    return head;
}

ds_dll_el* ds_dll_enq(ds_dll_el* from, ds_dll_el* node, void* data) {
    return ds_dll_insert(from, node, data, UINT_MAX);
}

ds_dll_el* ds_dll_insert(ds_dll_el* from, ds_dll_el* node, void* data, unsigned steps) {
    if (from == nullptr) return nullptr;
    node = ds_dll_init(node);
    if (node == nullptr) return nullptr;
    for (; steps != 0 && from->next != nullptr; --steps) from = from->next;
    *node = {.next = from->next, .previous = from, .data = data};
    if (from->next != nullptr) from->next->previous = node;
    from->next = node;
    return node;
}

ds_dll_el* ds_dll_deq(ds_dll_el* head, ds_dll_el** tail, void** data) {
    if (head == nullptr || head->next == nullptr) return nullptr;
    if (data != nullptr) *data = head->next->data;
    return unlink(tail, head->next);
}

ds_dll_el* ds_dll_delete(ds_dll_el* head, ds_dll_el** tail, const void* key,
                         ds_dll_predicate differs) {
    ds_dll_el* node = ds_dll_search(head, key, differs);
    if (node == nullptr) return nullptr;
    if (is_false_tail(tail, node)) {
        MSG(kMsgError, "ds_dll_delete: already tail! node->next:[0x%x]", err_word(node->next));
        return nullptr;
    }
    return unlink(tail, node);
}

ds_dll_el* ds_dll_delete_node(ds_dll_el* head, ds_dll_el** tail, ds_dll_el* node) {
    if (head == nullptr || node == nullptr || node->previous == nullptr) return nullptr;
    if (is_false_tail(tail, node)) {
        MSG(kMsgError, "ds_dll_delete_node: already tail! node->next:[0x%x]", err_word(node->next));
        return nullptr;
    }
    return unlink(tail, node);
}

ds_dll_el* ds_dll_search(ds_dll_el* head, const void* key, ds_dll_predicate differs) {
    if (head == nullptr) {
        MSG(kMsgError, "ds_dll_search: Bad Param head NULL");
        return nullptr;
    }
    if (differs == nullptr) return nullptr;
    ds_dll_el* node = head->next;
    while (node != nullptr && differs(key, node->data) != 0) node = node->next;
    return node;
}

ds_dll_el* ds_dll_next(ds_dll_el* node, void** data) {
    if (node == nullptr) {
        MSG(kMsgError, "ds_dll_next: Bad Param node NULL");
        return nullptr;
    }
    if (node->next != nullptr && data != nullptr) *data = node->next->data;
    return node->next;
}

void* ds_dll_data(ds_dll_el* node) {
    if (node != nullptr) return node->data;
    MSG(kMsgError, "ds_dll_data: Bad Param node NULL");
    return nullptr;
}

void ds_dll_free(ds_dll_el* node) { ds_free(node); }

void ds_dll_destroy(ds_dll_el* head) {
    void* data = nullptr;
    while (ds_dll_el* node = ds_dll_deq(head, nullptr, &data)) {
        ds_free(data);
        ds_dll_free(node);
    }
    ds_dll_free(head);
}
