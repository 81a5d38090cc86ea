/*
 * Makes datagrams and queues them, first in, first out, in a linked list that owns them. take()
 * locks the router's mutex itself, while put() and forget() count on their caller holding it.
 */
#include "core/mproc/ipc_router/internal.h"

namespace ipc {

DatagramPtr datagram_make(std::uint32_t size) {
    if (size > kMostBytes) return nullptr;
    DatagramPtr datagram(static_cast<Datagram*>(heap::malloc(sizeof(Datagram) + size)));
    if (datagram != nullptr) {
        datagram->next = nullptr;
        datagram->size = size;
    }
    return datagram;
}

DatagramPtr Inbox::take() {
    const Lock lock(router_mutex());
    DatagramPtr taken(first_);
    if (taken == nullptr) return taken;
    first_ = taken->next;
    if (first_ == nullptr) last_ = nullptr;
    --count_;
    return taken;
}

// Takes ownership only when it returns true; a refused datagram stays with the caller.
bool Inbox::put(DatagramPtr& datagram) {
    // Nobody repeats a notice: one that is lost may leave its reader with a server that has gone.
    const std::uint32_t most =
        datagram->from.port == kControlPort ? 2 * kMostWaiting : kMostWaiting;
    if (count_ >= most) return false;
    Datagram* added = datagram.release();
    (last_ == nullptr ? first_ : last_->next) = added;
    last_ = added;
    ++count_;
    return true;
}

void Inbox::forget(std::uint32_t port) {
    // The last datagram that survives; it becomes last_, or null when the queue ends up empty.
    Datagram* kept = nullptr;
    for (Datagram** at = &first_; *at != nullptr;) {
        if ((*at)->port != port) {
            kept = *at;
            at = &kept->next;
            continue;
        }
        // Owns the datagram to the end of this pass, so it is freed after the link has been moved
        // past it.
        const DatagramPtr dropped(*at);
        *at = dropped->next;
        --count_;
    }
    last_ = kept;
}

}  // namespace ipc
