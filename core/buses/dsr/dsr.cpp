/*
 * Queues callback objects and runs them in the tasks that call dsr_serve. An enqueue links the
 * object into the list for its kind and priority and puts that kind's semaphore; a serving task
 * wakes, unlinks the first object and calls back outside the interrupt lock. The pending and
 * running flags decide whether an object is linked, and the Taken records let a destruction reach
 * the tasks that hold the object. dsr_open has to run before dsr_serve, which waits on its
 * semaphores.
 */
#include "core/buses/dsr/dsr.h"

#include <algorithm>
#include <new>

#include "core/debugtools/err.h"
#include "core/memory/heap.h"
#include "platform/kernel/kernel.h"

struct dsr_object {
    dsr_object* next;
    dsr_callback callback;
    void* context;
    std::uint32_t payload;
    std::uint8_t priority;
    // With running also set, one more run is due after the present callback.
    bool pending;
    std::uint8_t kind;
    bool running;  // while it does, it is in no queue: its task puts it there again
};
// Holds with 4-byte pointers: four words and four single bytes, 16 + 4 = 20.
static_assert(sizeof(dsr_object) == 20);

namespace {

constexpr unsigned kPriorities = 3;
constexpr std::uint32_t kKinds = 2;

// What a task has taken from a queue and runs. The object may be destroyed before its callback
// begins, and while it lasts.
struct Taken {
    dsr_object* object;
    Taken* next;
};

// All of it is touched with interrupts masked only.
struct {
    bool open;
    dsr_object* queues[kKinds][kPriorities];
    kernel::Semaphore work[kKinds];  // counts the waiting objects, or more after a destruction
    Taken* taken;
} g;

void append(dsr_object* object) {
    dsr_object** link = &g.queues[object->kind][object->priority];
    while (*link != nullptr) link = &(*link)->next;
    object->next = nullptr;
    *link = object;
}

void put(dsr_object* object) {
    append(object);
    kernel::semaphore_put(&g.work[object->kind]);
}

dsr_object* take_first(std::uint32_t kind) {
    for (dsr_object*& first : g.queues[kind]) {
        if (first == nullptr) continue;
        dsr_object* object = first;
        first = object->next;
        object->pending = false;
        object->running = true;
        return object;
    }
    // An object destroyed while it waited leaves its count in the semaphore, so a wake-up can find
    // nothing.
    return nullptr;
}

// The object must be linked here, since the walk stops only at it.
void remove(dsr_object* object) {
    dsr_object** link = &g.queues[object->kind][object->priority];
    while (*link != object) link = &(*link)->next;
    *link = object->next;
}

}  // namespace

int dsr_create(dsr_t* out, dsr_callback callback, void* context, std::uint32_t priority,
               std::uint32_t kind) {
    if (out == nullptr || callback == nullptr || priority >= kPriorities) return 0;
    void* block = heap::malloc(sizeof(dsr_object));
    if (block == nullptr) return 0;
    auto* object = new (block) dsr_object{};
    object->callback = callback;
    object->context = context;
    object->priority = static_cast<std::uint8_t>(priority);
    // Clamped before the narrowing: 256 becomes 2, which dsr_enqueue stops at, where a bare cast
    // would give the valid kind 0.
    object->kind = static_cast<std::uint8_t>(std::min(kind, kKinds));
    *out = object;
    return 1;
}

int dsr_enqueue(dsr_t object, std::uint32_t payload) {
    if (!g.open || object == nullptr) return 0;
    if (object->kind >= kKinds) ERR_FATAL("dsr", __LINE__, object->kind, payload, 0);

    kernel::InterruptLock masked;
    object->payload = payload;
    if (object->pending) return 1;
    object->pending = true;
    if (!object->running) put(object);
    return 1;
}

void dsr_destroy(dsr_t object) {
    if (object == nullptr) return;
    {
        kernel::InterruptLock masked;
        // A running object with a request pending is in no queue, so remove would not find it.
        if (object->pending && !object->running) remove(object);
        for (Taken* taken = g.taken; taken != nullptr; taken = taken->next) {
            if (taken->object == object) taken->object = nullptr;
        }
    }
    heap::free(object);
}

void dsr_open() {
    if (g.open) return;
    for (kernel::Semaphore& work : g.work) kernel::semaphore_create(&work, "dsr", 0, sizeof work);
    g.open = true;
}

void dsr_serve(std::uint32_t kind) {
    Taken taken{nullptr, nullptr};
    {
        // The record lives on this task's stack and can stay linked, because the loop below does
        // not end.
        kernel::InterruptLock masked;
        taken.next = g.taken;
        g.taken = &taken;
    }
    for (;;) {
        kernel::semaphore_get(&g.work[kind], kernel::kForever);
        {
            kernel::InterruptLock masked;
            taken.object = take_first(kind);
        }
        if (taken.object == nullptr) continue;
        // A copy, because the callback may destroy the object and free its memory.
        const dsr_object work = *taken.object;
        work.callback(work.context, work.payload);
        kernel::InterruptLock masked;
        if (taken.object == nullptr) continue;  // destroyed meanwhile
        taken.object->running = false;
        if (taken.object->pending) put(taken.object);
        taken.object = nullptr;
    }
}
