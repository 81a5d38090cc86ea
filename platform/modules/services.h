// What a customer module and the firmware agree on. Both sides include this file, and modules are
// built long before the firmware that runs them: no number here is ever changed or used again.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/kernel/kernel.h"

namespace modules {

// The kernel call, the only way from a module into the firmware. Ids below 0x10000 are the services
// below; all others reach the platform's numbered requests, 0x50000 among them the module API. A
// service with more than three arguments gets the address of the third and all further ones in
// `p2`.
using KernelCall = std::uint32_t (*)(std::uint32_t id, std::uint32_t p0, std::uint32_t p1,
                                     std::uint32_t p2);
inline constexpr std::uint32_t kFirstRequest = 0x10000;

// What the object's entry point receives. It runs the initialisers in their order before anything
// else; the record is gone when it returns.
struct StartRecord {
    std::uint32_t size;  // of this record
    KernelCall call;
    void (*const* initialisers)();
    std::uint32_t initialiser_count;
};
static_assert(sizeof(StartRecord) == 16);

// Arguments and results are those of the calls in platform/kernel/kernel.h; the control blocks lie
// in the module's memory. A pointer that is not the module's answers `kernel::kNullArgument`.
enum class Service : std::uint32_t {
    kThreadCreate = 1,
    kThreadResume,
    kThreadSuspend,
    kThreadTerminate,
    kThreadDelete,
    kThreadReset,
    kThreadRelinquish,
    kThreadSleep,
    kThreadWaitAbort,
    kThreadPriorityChange,
    kThreadThresholdChange,
    kThreadSliceChange,
    kThreadInfo,
    kThreadCurrent,  // the control block's address

    kFlagsCreate,
    kFlagsDelete,
    kFlagsSet,
    kFlagsGet,
    kFlagsInfo,

    kMutexCreate,
    kMutexDelete,
    kMutexGet,
    kMutexPut,
    kMutexPrioritise,
    kMutexInfo,

    kSemaphoreCreate,
    kSemaphoreDelete,
    kSemaphoreGet,
    kSemaphorePut,
    kSemaphorePutBelow,
    kSemaphorePrioritise,
    kSemaphoreInfo,

    kQueueCreate,
    kQueueDelete,
    kQueueSend,
    kQueueSendFront,
    kQueueReceive,
    kQueueFlush,
    kQueuePrioritise,
    kQueueInfo,

    kBytePoolCreate,
    kBytePoolDelete,
    kByteAllocate,
    kByteRelease,
    kByteBlockSize,
    kBytePoolPrioritise,
    kBytePoolInfo,

    kBlockPoolCreate,
    kBlockPoolDelete,
    kBlockAllocate,
    kBlockRelease,
    kBlockPoolPrioritise,
    kBlockPoolInfo,

    // Each module has a count of its own: the firmware measures time by the kernel's.
    kTickGet,
    kTickSet,
    // A module that keeps interrupts masked for more than a tick may find them open again.
    kInterrupts,

    // Zeroed pages of the module's own range: (bytes) gives their address or 0, and back.
    kMemoryTake,
    kMemoryGive,
    kMemoryInfo,  // (address for its size, address for what is free)

    kCount,
};

static_assert(sizeof(kernel::ThreadSetup) == 36 && sizeof(kernel::ThreadInfo) == 40);
static_assert(sizeof(kernel::ObjectInfo) == 24);

}  // namespace modules
