// Threads from creation to the return of their memory.
//
// A thread is on the live list from its creation until it ends, then on the list of ended ones
// until the idle thread frees it: no thread can free the stack it stands on.
#include "core/kernel/threads.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <new>

#include "core/kernel/results.h"
#include "core/kernel/time_counts.h"
#include "core/memory/heap.h"

namespace {

struct Block {
    kernel::Thread thread;
    void (*entry)(void* argument);
    void* argument;
    char name[20];
    kron_thread_t joiner;
};
static_assert(sizeof(Block) == 312);

struct Record {
    Block* block;
    Record* next;
    std::uint32_t spare;
};

// Both lists are touched with interrupts masked only.
Record* g_live = nullptr;
Record* g_ended = nullptr;

void append(Record** list, Record* record) {
    while (*list != nullptr) list = &(*list)->next;
    record->next = nullptr;
    *list = record;
}

// The link that leads to the thread's record, or the null link at the end.
Record** find(Record** list, kron_thread_t thread) {
    while (*list != nullptr && &(*list)->block->thread != thread) list = &(*list)->next;
    return list;
}

Record* take(Record** link) {
    Record* record = *link;
    if (record != nullptr) *link = record->next;
    return record;
}

// Does not return when the caller ends itself. False when the thread is not live.
bool end_thread(kron_thread_t thread) {
    kernel::InterruptLock masked;
    Record* record = take(find(&g_live, thread));
    if (record == nullptr) return false;
    append(&g_ended, record);
    // A thread that is ended while it waits in a join must not be woken by its target any more.
    for (Record* other = g_live; other != nullptr; other = other->next) {
        if (other->block->joiner == thread) other->block->joiner = nullptr;
    }
    kernel::thread_terminate(thread);
    return true;
}

void start(std::uint32_t input) {
    auto* block = reinterpret_cast<Block*>(input);
    block->entry(block->argument);
    kron_thread_exit();
}

kernel::Status create_suspended(Block* block, const kron_thread_attr_t& attr) {
    kernel::ThreadSetup setup;
    setup.name = block->name;
    setup.entry = start;
    setup.input = reinterpret_cast<std::uint32_t>(block);
    setup.stack = attr.stack_address;
    setup.stack_size = attr.stack_size;
    setup.priority = attr.priority;
    setup.threshold = attr.priority;
    setup.auto_start = false;
    return kernel::thread_create(&block->thread, setup, sizeof block->thread);
}

bool exists(kron_thread_t thread) {
    for (kernel::Thread* t = kernel::thread_next(nullptr); t != nullptr;
         t = kernel::thread_next(t)) {
        if (t == thread) return true;
    }
    return false;
}

int result(kernel::Status status) {
    return status == kernel::kSuccess ? kKronOk : kKronKernelFailure;
}

}  // namespace

int kron_thread_attr_init(kron_thread_attr_t* attr) {
    if (attr == nullptr) return kKronBadArgument;
    *attr = {};
    attr->priority = 128;
    return kKronOk;
}

int kron_thread_attr_set_name(kron_thread_attr_t* attr, const char* name) {
    if (attr == nullptr || name == nullptr) return kKronBadArgument;
    std::strncpy(attr->name, name, sizeof attr->name - 1);
    attr->name[sizeof attr->name - 1] = '\0';
    return kKronOk;
}

int kron_thread_attr_set_priority(kron_thread_attr_t* attr, std::uint16_t priority) {
    if (attr == nullptr) return kKronBadArgument;
    attr->priority = priority;
    return kKronOk;
}

int kron_thread_attr_set_stack_size(kron_thread_attr_t* attr, std::uint32_t bytes) {
    if (attr == nullptr) return kKronBadArgument;
    attr->stack_size = bytes;
    return kKronOk;
}

int kron_thread_create(kron_thread_t* out, kron_thread_attr_t* attr, void (*entry)(void* argument),
                       void* argument) {
    if (out == nullptr || attr == nullptr || entry == nullptr ||
        attr->priority > kernel::kLowestPriority) {
        return kKronBadArgument;
    }
    heap::Ptr<Block> block(static_cast<Block*>(heap::malloc(sizeof(Block))));
    if (block == nullptr) return kKronNoMemory;
    heap::Ptr<void> stack(heap::malloc(attr->stack_size));
    attr->stack_address = stack.get();
    if (stack == nullptr) return kKronNoMemory;
    heap::Ptr<Record> record(static_cast<Record*>(heap::malloc(sizeof(Record))));
    if (record == nullptr) return kKronNoMemory;

    new (block.get()) Block{};
    block->entry = entry;
    block->argument = argument;
    std::copy(std::begin(attr->name), std::end(attr->name), block->name);
    if (create_suspended(block.get(), *attr) != kernel::kSuccess) return kKronKernelFailure;

    stack.release();
    const kron_thread_t thread = &block->thread;
    {
        kernel::InterruptLock masked;
        append(&g_live, new (record.release()) Record{block.release(), nullptr, 0});
    }
    *out = thread;
    if (kernel::thread_resume(thread) != kernel::kSuccess) {
        end_thread(thread);
        return kKronKernelFailure;
    }
    return kKronOk;
}

void kron_thread_exit() { end_thread(kernel::current()); }

int kron_thread_delete(kron_thread_t thread) {
    if (thread == nullptr) return kKronBadArgument;
    return end_thread(thread) ? kKronOk : kKronBadArgument;
}

int kron_thread_join(kron_thread_t thread, int* status) {
    const kron_thread_t self = kernel::current();
    {
        // From the check to the suspension no exit may come between.
        kernel::InterruptLock masked;
        Record* record = *find(&g_live, thread);
        if (record == nullptr || record->block->joiner != nullptr || self == nullptr ||
            self == thread) {
            return kKronJoinRefused;
        }
        record->block->joiner = self;
        kernel::thread_exit_notify(thread, kron_thread_wake_joiner);
        // Somebody else may resume the caller too early.
        while (*find(&g_live, thread) == record && record->block->joiner == self) {
            kernel::thread_suspend(self);
        }
    }
    if (status != nullptr) *status = 0;
    return kKronOk;
}

void kron_thread_wake_joiner(kron_thread_t thread) {
    kernel::InterruptLock masked;
    Record* record = *find(&g_live, thread);
    if (record == nullptr) record = *find(&g_ended, thread);
    if (record == nullptr) return;
    const kron_thread_t joiner = record->block->joiner;
    record->block->joiner = nullptr;
    if (joiner != nullptr && exists(joiner)) kernel::thread_resume(joiner);
}

void kron_thread_reap() {
    for (;;) {
        Record* record;
        {
            kernel::InterruptLock masked;
            record = take(&g_ended);
        }
        if (record == nullptr) return;
        kernel::ThreadInfo info{};
        kernel::thread_info(&record->block->thread, &info);
        kernel::thread_delete(&record->block->thread);
        heap::free(info.stack);
        heap::free(record->block);
        heap::free(record);
    }
}

kron_thread_t kron_thread_get_id() { return kernel::current(); }

int kron_thread_get_priority(kron_thread_t thread) {
    if (thread == nullptr) return kKronBadArgument;
    kernel::ThreadInfo info{};
    if (kernel::thread_info(thread, &info) != kernel::kSuccess) return kKronFailure;
    return static_cast<int>(info.priority);
}

int kron_thread_set_priority(kron_thread_t thread, std::uint32_t priority) {
    if (thread == nullptr) return kKronBadArgument;
    std::uint32_t old = 0;
    return result(kernel::thread_priority_change(thread, priority, &old));
}

int kron_thread_get_name(char* name, std::uint32_t size) {
    if (name == nullptr) return kKronBadArgument;
    kernel::ThreadInfo info{};
    if (size == 0 || kernel::current() == nullptr ||
        kernel::thread_info(kernel::current(), &info) != kernel::kSuccess || info.name == nullptr) {
        return 0;
    }
    const std::size_t length = std::min<std::size_t>(std::strlen(info.name), size - 1);
    std::memcpy(name, info.name, length);
    name[length] = '\0';
    return static_cast<int>(length);
}

int kron_thread_suspend(kron_thread_t thread) {
    return thread == nullptr ? kKronBadArgument : result(kernel::thread_suspend(thread));
}

int kron_thread_resume(kron_thread_t thread) {
    return thread == nullptr ? kKronBadArgument : result(kernel::thread_resume(thread));
}

void kron_thread_yield() { kernel::thread_relinquish(); }

std::uint32_t kron_thread_sleep_ticks(std::uint64_t counts) {
    return kron_thread_sleep_ticks_ext(counts, 0, false);
}

std::uint32_t kron_thread_sleep_ticks_exact(std::uint64_t counts) {
    return kron_thread_sleep_ticks_ext(counts, 0, true);
}

std::uint32_t kron_thread_sleep_ticks_ext(std::uint64_t counts, std::uint32_t, bool exact) {
    const kernel::Ticks ticks = kron_counts_to_ticks(counts);
    return kernel::thread_sleep(exact && ticks != 0 ? ticks | kernel::kExact : ticks);
}

std::uint64_t kron_thread_next_timeout() {
    std::uint64_t nearest = ~std::uint64_t{0};
    for (kernel::Thread* t = kernel::thread_next(nullptr); t != nullptr;
         t = kernel::thread_next(t)) {
        kernel::ThreadInfo info{};
        if (kernel::thread_info(t, &info) != kernel::kSuccess) continue;
        if (info.remaining == 0 || info.remaining == kernel::kForever || info.exact) continue;
        nearest = std::min<std::uint64_t>(nearest, info.remaining);
    }
    return nearest;
}
