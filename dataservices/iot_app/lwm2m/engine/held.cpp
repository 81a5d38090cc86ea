/*
 * Keeps held notifications in one linked list on the context, shared by the watchers and in the
 * order they were held. `hold` appends at the end, and `stored_count` tells how many nodes belong
 * to a watcher. Removal works on the pointer that leads to a node, so the head needs no special
 * case.
 */
#include "dataservices/iot_app/lwm2m/engine/held.h"

#include <utility>

IOTAPP_LOG_SOURCE("observe");

namespace lwm2m_client {
namespace {

constexpr std::uint8_t kUsuallyHeld = 5;

// Where the watcher's oldest notification stands, or the queue's end when it has none.
lwm2m_pending_notify** oldest_of(lwm2m_context* context, const lwm2m_watcher* watcher) {
    // A node's watcher is never null, so a search for null runs through to the queue's end, which
    // is where `hold` appends.
    lwm2m_pending_notify** link = &context->pending_notifications;
    while (*link != nullptr && (*link)->watcher != watcher) link = &(*link)->next;
    return link;
}

}  // namespace

bool hold(lwm2m_context* context, lwm2m_watcher& watcher, Reading& reading) {
    const std::uint8_t most =
        cfg_info.notifications_store != 0 ? cfg_info.notifications_store : kUsuallyHeld;
    if (watcher.stored_count >= most) remove_held(oldest_of(context, &watcher));

    auto* const held =
        static_cast<lwm2m_pending_notify*>(lwm2m_malloc(sizeof(lwm2m_pending_notify)));
    // Nothing has been taken yet: the reading keeps its payload and the watcher its next number.
    if (held == nullptr) return LWM2M_LOG(ERROR, "Malloc failed"), false;
    *held = {.next = nullptr,
             .watcher = &watcher,
             .number = watcher.counter++,
             .format = reading.format,
             .length = static_cast<std::uint16_t>(reading.length),
             .payload = reading.payload.release()};
    *oldest_of(context, nullptr) = held;
    ++watcher.stored_count;
    return true;
}

void remove_held(lwm2m_pending_notify** link) {
    lwm2m_pending_notify* const held = std::exchange(*link, (*link)->next);
    --held->watcher->stored_count;
    lwm2m_free(held->payload);
    lwm2m_free(held);
}

// Relies on `stored_count` matching the queue. If it were too high, `remove_held` would be handed
// the null at the queue's end.
void drop_held(lwm2m_context* context, lwm2m_watcher* watcher) {
    while (watcher->stored_count != 0) remove_held(oldest_of(context, watcher));
}

}  // namespace lwm2m_client
