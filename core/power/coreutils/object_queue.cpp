/*
 * Pairs each posted item with an idle worker, whose deferred service is then enqueued while the
 * item joins a list. A worker that runs takes the oldest item, not necessarily the one it was
 * enqueued for, passes it to the handler under one mutex and frees it. Workers are made in batches
 * when none is idle, and afterwards return to the idle list or are destroyed.
 */
#include "core/power/coreutils/object_queue.h"

#include <new>

#include "core/buses/dsr/dsr.h"
#include "core/debugtools/err.h"
#include "core/kernel/static_mutex.h"
#include "core/memory/heap.h"
#include "platform/kernel/kernel.h"

namespace {

// A deferred-service object can wait once only; hence one for each item that waits.
struct Worker {
    Worker* next;
    CoreObjectQueue* queue;
    dsr_t service;
};

struct Message {
    Message* next;
    void* item;
};

constexpr std::uint32_t kServicePriority = 1;

}  // namespace

// The lists are touched with interrupts masked only: requests come from everywhere, the idle thread
// included, which must not wait.
struct CoreObjectQueue {
    core_object_handler handler;
    Worker* idle;
    std::uint32_t idle_count;
    std::uint32_t workers;
    Message* first;
    // The link that the next message fills: `first` while the list is empty, so the queue must
    // stay where it was constructed.
    Message** end;
};

namespace {

// Of all queues: a handler never runs beside another one.
StaticMutex serial;

// Needs no check for an empty list, since a worker is enqueued and its message added in one masked
// section.
Message* take_first(CoreObjectQueue& queue) {
    kernel::InterruptLock masked;
    Message* message = queue.first;
    queue.first = message->next;
    // Otherwise `end` would point into a message that is about to be freed.
    if (queue.first == nullptr) queue.end = &queue.first;
    return message;
}

void add_idle(CoreObjectQueue& queue, Worker* worker) {
    worker->next = queue.idle;
    queue.idle = worker;
    ++queue.idle_count;
}

void retire(Worker* worker) {
    CoreObjectQueue& queue = *worker->queue;
    {
        kernel::InterruptLock masked;
        // Goes only when ten workers remain and ten others are idle. After eleven items with 20
        // workers, 9 are idle: the first to finish stays, the next ten go.
        if (queue.workers <= kCoreObjectWorkers || queue.idle_count < kCoreObjectWorkers) {
            return add_idle(queue, worker);
        }
        --queue.workers;
    }
    // The count is already lowered and the worker is on no list, so this can happen with
    // interrupts enabled.
    dsr_destroy(worker->service);
    heap::free(worker);
}

void serve(void* context, std::uint32_t) {
    auto* worker = static_cast<Worker*>(context);
    CoreObjectQueue& queue = *worker->queue;
    {
        // Covers the taking as well as the handling; with the message taken before the lock, a
        // later item could overtake it.
        Lock lock(serial);
        Message* message = take_first(queue);
        const int result = queue.handler(message->item);
        if (result != 0) ERR_FATAL("object_queue", __LINE__, result, message->item, 0);
        heap::free(message->item);
        heap::free(message);
    }
    retire(worker);
}

bool add_workers(CoreObjectQueue& queue) {
    // One new worker is enough for success: if the fourth allocation fails, three have been added
    // and the result is true.
    for (std::uint32_t i = 0; i < kCoreObjectWorkers; ++i) {
        auto* worker = static_cast<Worker*>(heap::malloc(sizeof(Worker)));
        if (worker == nullptr) return i > 0;
        *worker = {nullptr, &queue, nullptr};
        if (!dsr_create(&worker->service, serve, worker, kServicePriority, kDsrWorkLoop)) {
            heap::free(worker);
            return i > 0;
        }
        kernel::InterruptLock masked;
        add_idle(queue, worker);
        ++queue.workers;
    }
    return true;
}

Worker* take_idle(CoreObjectQueue& queue) {
    kernel::InterruptLock masked;
    Worker* worker = queue.idle;
    if (worker == nullptr) return nullptr;
    queue.idle = worker->next;
    --queue.idle_count;
    return worker;
}

// False when the deferred service is not up yet.
bool hand_over(CoreObjectQueue& queue, Worker* worker, Message* message) {
    // Masked as a whole, so the worker cannot run between being enqueued and the message being in
    // the list. A refusal comes before the list is touched, and only the worker has to be put
    // back.
    kernel::InterruptLock masked;
    if (!dsr_enqueue(worker->service, 0)) {
        add_idle(queue, worker);
        return false;
    }
    *queue.end = message;
    queue.end = &message->next;
    return true;
}

}  // namespace

CoreObjectQueue* core_object_queue_create(core_object_handler handler) {
    void* block = heap::malloc(sizeof(CoreObjectQueue));
    if (block == nullptr) ERR_FATAL("object_queue", __LINE__, 0, 0, 0);
    auto* queue = new (block) CoreObjectQueue{handler, nullptr, 0, 0, nullptr, nullptr};
    queue->end = &queue->first;
    if (!add_workers(*queue)) ERR_FATAL("object_queue", __LINE__, 0, 0, 0);
    return queue;
}

int core_object_queue_post(CoreObjectQueue* queue, void* item) {
    auto* message = static_cast<Message*>(heap::malloc(sizeof(Message)));
    if (message == nullptr) return -1;
    *message = {nullptr, item};

    // Repeated because other posters may take all the new workers before this one gets any; it
    // ends when not one can be added.
    Worker* worker = take_idle(*queue);
    while (worker == nullptr && add_workers(*queue)) worker = take_idle(*queue);
    if (worker != nullptr && hand_over(*queue, worker, message)) return 0;
    heap::free(message);
    return -1;
}

std::uint32_t core_object_queue_workers(const CoreObjectQueue* queue) { return queue->workers; }
