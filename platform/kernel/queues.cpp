/*
 * Passes messages of a fixed size between threads through a ring in the caller's memory. send()
 * hands a message straight to a waiting receiver if there is one, and otherwise stores it. A
 * thread that has to wait leaves a Request with its thread record, through which the other side
 * copies the message before it ends the wait. Waiters are thus senders when the ring is full and
 * receivers when it is empty, and both sides rely on this to know whom they find.
 */
#include <cstring>

#include "platform/kernel/threads.h"

namespace kernel {
namespace {

constexpr std::uint32_t kMostWords = 64;

struct QueueRecord final : Record {
    static constexpr Kind kKind = Kind::kQueue;

    // The index may run past the end and wraps: with a capacity of 4 and messages of 8 bytes,
    // index 5 is slot 1, at byte 8.
    std::byte* slot(std::uint32_t index) const { return area + index % capacity * message_size; }

    std::byte* area = nullptr;
    std::uint32_t message_size = 0;
    std::uint32_t capacity = 0;
    std::uint32_t first = 0;
    std::uint32_t count = 0;
};

// Senders and receivers never wait at the same time: one finds the queue full, the other empty.
struct Request {
    // Only the pointer for the waiter's own direction is set. The request is a local of the call
    // that waits, so it must not be used once that wait has ended.
    const void* sent;
    void* received;
    bool in_front;
};

// Needs a free slot: in a full ring this would overwrite the oldest message.
void append(QueueRecord& queue, const void* message) {
    std::memcpy(queue.slot(queue.first + queue.count++), message, queue.message_size);
}

void prepend(QueueRecord& queue, const void* message) {
    // Adding capacity - 1 steps back without going below zero: from 0 in a ring of 4 it gives 3.
    queue.first = (queue.first + queue.capacity - 1) % queue.capacity;
    ++queue.count;
    std::memcpy(queue.slot(queue.first), message, queue.message_size);
}

void take(QueueRecord& queue, void* message) {
    std::memcpy(message, queue.slot(queue.first), queue.message_size);
    queue.first = (queue.first + 1) % queue.capacity;
    --queue.count;
}

Status send(Queue* queue, const void* message, Ticks wait, bool in_front) {
    const KernelCall call;
    auto* record = find<QueueRecord>(queue);
    if (record == nullptr) return not_found(queue);
    if (message == nullptr) return kNullArgument;

    if (record->count == record->capacity) {
        Request request{message, nullptr, in_front};
        return wait_for(*record, wait, kQueueFull, &request, in_front);
    }
    // The ring is not full, so anyone waiting is a receiver and the ring is empty. Its message
    // bypasses the ring, and count stays 0.
    if (ThreadRecord* receiver = record->waiters.first()) {
        const auto& request = *static_cast<Request*>(receiver->request);
        std::memcpy(request.received, message, record->message_size);
        end_wait(*receiver, kSuccess);
    } else if (in_front) {
        prepend(*record, message);
    } else {
        append(*record, message);
    }
    return kSuccess;
}

}  // namespace

Status queue_create(Queue* queue, const char* name, std::uint32_t message_words, void* area,
                    std::uint32_t area_bytes, std::size_t block_size) {
    const KernelCall call;
    if (area == nullptr) return kNullArgument;
    if (message_words == 0 || message_words > kMostWords) return kBadSize;

    auto record = std::make_unique<QueueRecord>();
    record->area = static_cast<std::byte*>(area);
    record->message_size = message_words * sizeof(std::uint32_t);
    // What is left over at the end stays unused: 100 bytes hold 6 messages of 4 words. An area too
    // small for one message is refused, as slot() divides by the capacity.
    record->capacity = area_bytes / record->message_size;
    if (record->capacity == 0) return kBadSize;
    return enter(queue, std::move(record), name, block_size);
}

Status queue_delete(Queue* queue) {
    const KernelCall call;
    return remove_object<QueueRecord>(queue);
}

Status queue_send(Queue* queue, const void* message, Ticks wait) {
    return send(queue, message, wait, false);
}

Status queue_send_front(Queue* queue, const void* message, Ticks wait) {
    return send(queue, message, wait, true);
}

Status queue_receive(Queue* queue, void* message, Ticks wait) {
    const KernelCall call;
    auto* record = find<QueueRecord>(queue);
    if (record == nullptr) return not_found(queue);
    if (message == nullptr) return kNullArgument;

    if (record->count == 0) {
        Request request{nullptr, message, false};
        return wait_for(*record, wait, kQueueEmpty, &request);
    }
    // There is a message, so anyone waiting is a sender and the ring is full.
    ThreadRecord* sender = record->waiters.first();
    const auto* request = sender != nullptr ? static_cast<Request*>(sender->request) : nullptr;
    if (request != nullptr && request->in_front) {
        // An urgent message is ahead of all that is queued.
        std::memcpy(message, request->sent, record->message_size);
    } else {
        // Taking first frees the slot that the sender's message needs. With A and B in a ring of 2
        // and C waiting, A is received and B and C remain.
        take(*record, message);
        if (request != nullptr) append(*record, request->sent);
    }
    // Only after the copy, because the message is still in the sender's own memory.
    if (sender != nullptr) end_wait(*sender, kSuccess);
    return kSuccess;
}

Status queue_flush(Queue* queue) {
    const KernelCall call;
    auto* record = find<QueueRecord>(queue);
    if (record == nullptr) return not_found(queue);
    // Those who wait at an empty queue are receivers, and they go on waiting.
    if (record->count == 0) return kSuccess;
    record->first = record->count = 0;
    // These are senders. Their messages are dropped like the queued ones, yet their calls succeed.
    end_all_waits(*record, kSuccess);
    return kSuccess;
}

Status queue_prioritise(Queue* queue) {
    const KernelCall call;
    return prioritise_waiters<QueueRecord>(queue);
}

Status queue_info(const Queue* queue, ObjectInfo* info) {
    const KernelCall call;
    const auto* record = find<QueueRecord>(queue);
    if (record == nullptr) return not_found(queue);
    const Status status = describe(*record, record->count, info);
    if (status == kSuccess) info->total = record->capacity;
    return status;
}

}  // namespace kernel
