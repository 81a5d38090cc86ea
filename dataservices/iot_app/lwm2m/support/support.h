// What the platform's LwM2M client, its objects and the CoAP library stand on. Their log is
// `LWM2M_LOG`. Nothing here takes a lock: a list is guarded by its owner.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "dataservices/iot_app/log/log.h"

// One debug message, without the prefix of `LWM2M_LOG`.
[[gnu::format(printf, 1, 2)]] void lwm2m_printf(const char* format, ...);

// ---- The state line: the last thing that the client's thread has said about itself

extern bool lwm2m_client_enabled;  // set by the client when it has found its enable file

// Keeps 255 characters, and only while the client is enabled. It sends nothing, and answers 1.
[[gnu::format(printf, 1, 2)]] int lwm2m_record_state(const char* format, ...);
const char* lwm2m_state_line();

// ---- Memory, texts and time

void* lwm2m_malloc(std::size_t size);
void* lwm2m_calloc(std::size_t count, std::size_t size);
void lwm2m_free(void* block);  // null is ignored

char* lwm2m_strdup(const char* text);                               // null also for an empty one
int lwm2m_strncmp(const char* a, const char* b, std::size_t most);  // -1 when either is null
int lwm2m_isprint(int character);
int lwm2m_isspace(int character);

// Seconds of a clock for waits and ages: nobody sets it, and it goes on over restarts. People and
// servers are told `time_get_secs`.
std::uint32_t lwm2m_gettime();

// A time of that clock which comes from a file: `kUnknownTime`, which lies ahead of all others,
// when without a battery nobody knows how long ago it was.
inline constexpr std::uint32_t kUnknownTime = UINT32_MAX;
std::uint32_t lwm2m_stored_time(std::uint32_t time);

// ---- Lists in ascending order of an id. Null is the empty list.

template <typename Node>
concept lwm2m_idlist_node =
    std::same_as<decltype(Node::next), Node*> && std::same_as<decltype(Node::id), std::uint16_t>;

// The new head. The node goes behind those with the same id.
template <lwm2m_idlist_node Node>
[[nodiscard]] Node* lwm2m_idlist_add(std::type_identity_t<Node*> head, Node* node) {
    Node** link = &head;
    while (*link != nullptr && (*link)->id <= node->id) link = &(*link)->next;
    node->next = *link;
    *link = node;
    return head;
}

template <lwm2m_idlist_node Node>
Node* lwm2m_idlist_find(Node* head, std::uint16_t id) {
    while (head != nullptr && head->id < id) head = head->next;
    return head != nullptr && head->id == id ? head : nullptr;
}

// The new head. `removed`, if given, gets the node, which is not freed, or null.
template <lwm2m_idlist_node Node>
[[nodiscard]] Node* lwm2m_idlist_remove(Node* head, std::uint16_t id,
                                        std::type_identity_t<Node**> removed) {
    Node** link = &head;
    while (*link != nullptr && (*link)->id < id) link = &(*link)->next;
    Node* const node = *link != nullptr && (*link)->id == id ? *link : nullptr;
    if (node != nullptr) *link = node->next;
    if (removed != nullptr) *removed = node;
    return head;
}

// The smallest that no node holds.
template <lwm2m_idlist_node Node>
std::uint16_t lwm2m_idlist_new_id(const Node* head) {
    std::uint16_t id = 0;
    for (; head != nullptr && head->id <= id; head = head->next) id = head->id + 1;
    return id;
}

// Not what the nodes point to.
template <lwm2m_idlist_node Node>
void lwm2m_idlist_free(Node* head) {
    while (head != nullptr) {
        Node* const next = head->next;
        lwm2m_free(head);
        head = next;
    }
}

template <lwm2m_idlist_node Node>
std::uint16_t lwm2m_idlist_count(const Node* head) {
    std::uint16_t count = 0;
    for (; head != nullptr; head = head->next) ++count;
    return count;
}
