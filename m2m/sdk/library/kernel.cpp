// The kernel's calls in a module: each is a request to the module manager.
#include "platform/kernel/kernel.h"

#include <type_traits>

#include "m2m/sdk/library/module.h"
#include "platform/modules/services.h"

namespace {

using modules::Service;

template <typename T>
std::uint32_t word(T value) {
    if constexpr (std::is_pointer_v<T>) {
        return reinterpret_cast<std::uint32_t>(value);
    } else {
        return static_cast<std::uint32_t>(value);
    }
}

template <typename... Arguments>
std::uint32_t ask(Service service, Arguments... arguments) {
    const std::uint32_t id = static_cast<std::uint32_t>(service);
    const std::uint32_t words[sizeof...(arguments) + 3] = {word(arguments)...};
    const std::uint32_t third = sizeof...(arguments) > 3 ? word(&words[2]) : words[2];
    return module::kernel_call(id, words[0], words[1], third);
}

template <typename... Arguments>
kernel::Status call(Service service, Arguments... arguments) {
    return static_cast<kernel::Status>(ask(service, arguments...));
}

}  // namespace

namespace kernel {

Status thread_create(Thread* thread, const ThreadSetup& setup, std::size_t block_size) {
    return call(Service::kThreadCreate, thread, &setup, block_size);
}
Status thread_resume(Thread* thread) { return call(Service::kThreadResume, thread); }
Status thread_suspend(Thread* thread) { return call(Service::kThreadSuspend, thread); }
Status thread_terminate(Thread* thread) { return call(Service::kThreadTerminate, thread); }
Status thread_delete(Thread* thread) { return call(Service::kThreadDelete, thread); }
Status thread_reset(Thread* thread) { return call(Service::kThreadReset, thread); }
void thread_relinquish() { call(Service::kThreadRelinquish); }
Status thread_sleep(Ticks ticks) { return call(Service::kThreadSleep, ticks); }
Status thread_wait_abort(Thread* thread) { return call(Service::kThreadWaitAbort, thread); }
Status thread_priority_change(Thread* thread, std::uint32_t priority, std::uint32_t* old) {
    return call(Service::kThreadPriorityChange, thread, priority, old);
}
Status thread_threshold_change(Thread* thread, std::uint32_t threshold, std::uint32_t* old) {
    return call(Service::kThreadThresholdChange, thread, threshold, old);
}
Status thread_slice_change(Thread* thread, Ticks slice, Ticks* old) {
    return call(Service::kThreadSliceChange, thread, slice, old);
}
Status thread_info(const Thread* thread, ThreadInfo* info) {
    return call(Service::kThreadInfo, thread, info);
}
Thread* current() { return reinterpret_cast<Thread*>(ask(Service::kThreadCurrent)); }

Status flags_create(EventFlags* flags, const char* name, std::size_t block_size) {
    return call(Service::kFlagsCreate, flags, name, block_size);
}
Status flags_delete(EventFlags* flags) { return call(Service::kFlagsDelete, flags); }
Status flags_set(EventFlags* flags, std::uint32_t bits, SetOption option) {
    return call(Service::kFlagsSet, flags, bits, option);
}
Status flags_get(EventFlags* flags, std::uint32_t wanted, GetOption option, std::uint32_t* actual,
                 Ticks wait) {
    return call(Service::kFlagsGet, flags, wanted, option, actual, wait);
}
Status flags_info(const EventFlags* flags, ObjectInfo* info) {
    return call(Service::kFlagsInfo, flags, info);
}

Status mutex_create(Mutex* mutex, const char* name, bool inherit, std::size_t block_size) {
    return call(Service::kMutexCreate, mutex, name, inherit, block_size);
}
Status mutex_delete(Mutex* mutex) { return call(Service::kMutexDelete, mutex); }
Status mutex_get(Mutex* mutex, Ticks wait) { return call(Service::kMutexGet, mutex, wait); }
Status mutex_put(Mutex* mutex) { return call(Service::kMutexPut, mutex); }
Status mutex_prioritise(Mutex* mutex) { return call(Service::kMutexPrioritise, mutex); }
Status mutex_info(const Mutex* mutex, ObjectInfo* info) {
    return call(Service::kMutexInfo, mutex, info);
}

Status semaphore_create(Semaphore* semaphore, const char* name, std::uint32_t count,
                        std::size_t block_size) {
    return call(Service::kSemaphoreCreate, semaphore, name, count, block_size);
}
Status semaphore_delete(Semaphore* semaphore) { return call(Service::kSemaphoreDelete, semaphore); }
Status semaphore_get(Semaphore* semaphore, Ticks wait) {
    return call(Service::kSemaphoreGet, semaphore, wait);
}
Status semaphore_put(Semaphore* semaphore) { return call(Service::kSemaphorePut, semaphore); }
Status semaphore_put_below(Semaphore* semaphore, std::uint32_t ceiling) {
    return call(Service::kSemaphorePutBelow, semaphore, ceiling);
}
Status semaphore_prioritise(Semaphore* semaphore) {
    return call(Service::kSemaphorePrioritise, semaphore);
}
Status semaphore_info(const Semaphore* semaphore, ObjectInfo* info) {
    return call(Service::kSemaphoreInfo, semaphore, info);
}

Status queue_create(Queue* queue, const char* name, std::uint32_t message_words, void* area,
                    std::uint32_t area_bytes, std::size_t block_size) {
    return call(Service::kQueueCreate, queue, name, message_words, area, area_bytes, block_size);
}
Status queue_delete(Queue* queue) { return call(Service::kQueueDelete, queue); }
Status queue_send(Queue* queue, const void* message, Ticks wait) {
    return call(Service::kQueueSend, queue, message, wait);
}
Status queue_send_front(Queue* queue, const void* message, Ticks wait) {
    return call(Service::kQueueSendFront, queue, message, wait);
}
Status queue_receive(Queue* queue, void* message, Ticks wait) {
    return call(Service::kQueueReceive, queue, message, wait);
}
Status queue_flush(Queue* queue) { return call(Service::kQueueFlush, queue); }
Status queue_prioritise(Queue* queue) { return call(Service::kQueuePrioritise, queue); }
Status queue_info(const Queue* queue, ObjectInfo* info) {
    return call(Service::kQueueInfo, queue, info);
}

Status byte_pool_create(BytePool* pool, const char* name, void* area, std::uint32_t bytes,
                        std::size_t block_size) {
    return call(Service::kBytePoolCreate, pool, name, area, bytes, block_size);
}
Status byte_pool_delete(BytePool* pool) { return call(Service::kBytePoolDelete, pool); }
Status byte_allocate(BytePool* pool, void** block, std::uint32_t bytes, Ticks wait) {
    return call(Service::kByteAllocate, pool, block, bytes, wait);
}
Status byte_release(void* block) { return call(Service::kByteRelease, block); }
std::uint32_t byte_block_size(const void* block) { return ask(Service::kByteBlockSize, block); }
Status byte_pool_prioritise(BytePool* pool) { return call(Service::kBytePoolPrioritise, pool); }
Status byte_pool_info(const BytePool* pool, ObjectInfo* info) {
    return call(Service::kBytePoolInfo, pool, info);
}

Status block_pool_create(BlockPool* pool, const char* name, std::uint32_t bytes, void* area,
                         std::uint32_t area_bytes, std::size_t block_size) {
    return call(Service::kBlockPoolCreate, pool, name, bytes, area, area_bytes, block_size);
}
Status block_pool_delete(BlockPool* pool) { return call(Service::kBlockPoolDelete, pool); }
Status block_allocate(BlockPool* pool, void** block, Ticks wait) {
    return call(Service::kBlockAllocate, pool, block, wait);
}
Status block_release(void* block) { return call(Service::kBlockRelease, block); }
Status block_pool_prioritise(BlockPool* pool) { return call(Service::kBlockPoolPrioritise, pool); }
Status block_pool_info(const BlockPool* pool, ObjectInfo* info) {
    return call(Service::kBlockPoolInfo, pool, info);
}

Ticks tick_get() { return ask(Service::kTickGet); }
void tick_set(Ticks tick) { call(Service::kTickSet, tick); }
Posture interrupts(Posture posture) { return Posture{ask(Service::kInterrupts, posture)}; }

}  // namespace kernel
