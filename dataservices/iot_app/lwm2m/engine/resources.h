// The instances of a multiple resource, in the order of their ids. `lwm2m_idlist_free` frees a
// list.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/lwm2m/support/support.h"

struct lwm2m_resinst_u16 {
    lwm2m_resinst_u16* next;
    std::uint16_t id;
    std::uint16_t value;
};

struct lwm2m_resinst_u32 {
    lwm2m_resinst_u32* next;
    std::uint16_t id;
    std::uint32_t value;
};

struct lwm2m_resinst_str {
    lwm2m_resinst_str* next;
    std::uint16_t id;
    char value[64];
};

// These replace or add. 1, or 0 without memory. A text is cut to 63 characters.
int lwm2m_resinst_list_set_u16(lwm2m_resinst_u16** list, std::uint16_t id, std::uint16_t value);
int lwm2m_resinst_list_set_u32(lwm2m_resinst_u32** list, std::uint16_t id, std::uint32_t value);
int lwm2m_resinst_list_set_str(lwm2m_resinst_str** list, std::uint16_t id, const char* text);
// Under the lowest free id, unless the list holds the text.
int lwm2m_resinst_list_add_str(lwm2m_resinst_str** list, const char* text);

template <lwm2m_idlist_node Node>
Node* lwm2m_resinst_list_find(Node* list, std::uint16_t id) {
    return lwm2m_idlist_find(list, id);
}

// 1, or 0 when it is not there.
template <lwm2m_idlist_node Node>
int lwm2m_resinst_list_remove(Node** list, std::uint16_t id) {
    Node* removed = nullptr;
    *list = lwm2m_idlist_remove(*list, id, &removed);
    lwm2m_free(removed);
    return removed != nullptr ? 1 : 0;
}
int lwm2m_resinst_list_remove_str(lwm2m_resinst_str** list, const char* text);
