#include "dataservices/iot_app/lwm2m/engine/resources.h"

#include <string_view>

namespace {

template <class Node>
Node* find_or_add(Node** list, std::uint16_t id) {
    if (list == nullptr) return nullptr;
    if (Node* const node = lwm2m_idlist_find(*list, id)) return node;
    auto* const node = static_cast<Node*>(lwm2m_calloc(1, sizeof(Node)));
    if (node == nullptr) return nullptr;
    node->id = id;
    *list = lwm2m_idlist_add(*list, node);
    return node;
}

template <class Node>
int set_number(Node** list, std::uint16_t id, decltype(Node::value) value) {
    Node* const node = find_or_add(list, id);
    if (node == nullptr) return 0;
    node->value = value;
    return 1;
}

std::string_view as_kept(const char* text) {
    return std::string_view(text).substr(0, sizeof(lwm2m_resinst_str::value) - 1);
}

lwm2m_resinst_str* find_text(lwm2m_resinst_str* list, const char* text) {
    while (list != nullptr && list->value != as_kept(text)) list = list->next;
    return list;
}

}  // namespace

int lwm2m_resinst_list_set_u16(lwm2m_resinst_u16** list, std::uint16_t id, std::uint16_t value) {
    return set_number(list, id, value);
}

int lwm2m_resinst_list_set_u32(lwm2m_resinst_u32** list, std::uint16_t id, std::uint32_t value) {
    return set_number(list, id, value);
}

int lwm2m_resinst_list_set_str(lwm2m_resinst_str** list, std::uint16_t id, const char* text) {
    lwm2m_resinst_str* const node = text != nullptr ? find_or_add(list, id) : nullptr;
    if (node == nullptr) return 0;
    node->value[as_kept(text).copy(node->value, sizeof node->value)] = '\0';
    return 1;
}

int lwm2m_resinst_list_add_str(lwm2m_resinst_str** list, const char* text) {
    if (list == nullptr || text == nullptr) return 0;
    if (find_text(*list, text) != nullptr) return 1;
    return lwm2m_resinst_list_set_str(list, lwm2m_idlist_new_id(*list), text);
}

int lwm2m_resinst_list_remove_str(lwm2m_resinst_str** list, const char* text) {
    if (list == nullptr || text == nullptr) return 0;
    const lwm2m_resinst_str* const node = find_text(*list, text);
    return node != nullptr ? lwm2m_resinst_list_remove(list, node->id) : 0;
}
