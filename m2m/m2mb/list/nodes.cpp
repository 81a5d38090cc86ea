#include "m2m/m2mb/list/nodes.h"

namespace list {

M2MB_LIST_NODE_T* at(const M2MB_LIST_T& list, int index) {
    if (index < 0) return nullptr;
    M2MB_LIST_NODE_T* node = list.first;
    while (node != nullptr && index-- > 0) node = node->next;
    return node;
}

int count(const M2MB_LIST_T& list) {
    int nodes = 0;
    for (const M2MB_LIST_NODE_T* node = list.first; node != nullptr; node = node->next) ++nodes;
    return nodes;
}

bool insert(M2MB_LIST_T& list, void* item, M2MB_LIST_NODE_T* next) {
    auto* node = static_cast<M2MB_LIST_NODE_T*>(m2mb_os_calloc(sizeof(M2MB_LIST_NODE_T)));
    if (node == nullptr) return false;
    M2MB_LIST_NODE_T* previous = next != nullptr ? next->previous : list.last;
    *node = {next, previous, item, false};
    (previous != nullptr ? previous->next : list.first) = node;
    (next != nullptr ? next->previous : list.last) = node;
    return true;
}

void* pull(M2MB_LIST_T& list, M2MB_LIST_NODE_T* node) {
    (node->previous != nullptr ? node->previous->next : list.first) = node->next;
    (node->next != nullptr ? node->next->previous : list.last) = node->previous;
    void* item = node->item;
    m2mb_os_free(node);
    return item;
}

void remove(M2MB_LIST_T& list, M2MB_LIST_NODE_T* node) {
    void* item = pull(list, node);
    if ((list.flags & M2MB_LIST_OWNER) == 0 || item == nullptr) return;
    if (list.ops != nullptr && list.ops->free != nullptr) {
        list.ops->free(item);
    } else {
        m2mb_os_free(item);
    }
}

}  // namespace list
