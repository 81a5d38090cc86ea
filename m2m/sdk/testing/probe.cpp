// The module of module_test.cpp.
#include "m2m/sdk/testing/probe.h"

#include <cstring>

#include "m2m/m2mb/os/os.h"
#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"
#include "platform/modules/services.h"

// What ported code and the headers of the C++ library have.
extern "C" [[gnu::weak]] void only_on_other_boards();
#pragma GCC visibility push(default)
inline std::uint32_t& shared_value() {
    static std::uint32_t value = 41;
    return value;
}
#pragma GCC visibility pop

namespace {

using probe::Order;

// Of the size that it asks for first, or of the usual one.
bool has_heap() {
    return m2mb_os_memInit(2 << 20) == M2MB_OS_SUCCESS && m2mb_os_malloc(1 << 20) != nullptr &&
           m2mb_os_memDeinit() == M2MB_OS_SUCCESS && m2mb_os_malloc(1000) != nullptr;
}

struct Constructed {
    Constructed() : value(has_heap() && !only_on_other_boards ? shared_value() : 0) { ++value; }
    std::uint32_t value;
};
Constructed constructed;
std::uint32_t starts = 1;  // laid fresh at each start

template <typename T>
std::uint32_t word(T* address) {
    return reinterpret_cast<std::uint32_t>(address);
}

std::uint32_t report(std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    return module::kernel_call(probe::kReport, a, b, c);
}

alignas(8) std::uint8_t stack[1024];
std::uint32_t area[64];

// ---- What modules do. 0, or the number of the step that failed.

struct Echo {
    kernel::Queue in, out;
    std::uint32_t areas[2][8];
};
Echo echo;

void answer(std::uint32_t input) {
    std::uint32_t message[2];
    while (kernel::queue_receive(&echo.in, message, kernel::kForever) == kernel::kSuccess) {
        message[1] += input;
        kernel::queue_send(&echo.out, message, kernel::kNoWait);
    }
}

std::uint32_t use_threads() {
    static kernel::Thread thread;
    if (kernel::queue_create(&echo.in, "in", 2, echo.areas[0], 32, sizeof echo.in) != 0) return 1;
    if (kernel::queue_create(&echo.out, "out", 2, echo.areas[1], 32, sizeof echo.out) != 0)
        return 2;
    kernel::ThreadSetup setup;
    setup.name = "answer";
    setup.entry = answer;
    setup.input = 1000;
    setup.stack = stack;
    setup.stack_size = sizeof stack;
    setup.priority = setup.threshold = 195;  // waits again before its answer is read
    if (kernel::thread_create(&thread, setup, sizeof thread) != 0) return 3;

    std::uint32_t message[2] = {7, 5};
    if (kernel::queue_send(&echo.in, message, kernel::kForever) != 0) return 4;
    if (kernel::queue_receive(&echo.out, message, kernel::kForever) != 0) return 5;
    if (message[0] != 7 || message[1] != 1005) return 6;

    kernel::ThreadInfo info;
    if (kernel::thread_info(&thread, &info) != 0) return 7;
    if (info.state != kernel::ThreadState::kWaiting || info.stack != stack ||
        info.name != setup.name || info.stack_size != sizeof stack) {
        return 8;
    }
    kernel::ObjectInfo waited;
    if (kernel::queue_info(&echo.in, &waited) != 0 || waited.first_waiter != &thread) return 9;
    if (kernel::thread_delete(&thread) != kernel::kNotDone) return 10;
    if (kernel::thread_terminate(&thread) != 0 || kernel::thread_delete(&thread) != 0) return 11;
    if (kernel::queue_delete(&echo.in) != 0) return 12;
    return kernel::queue_send(&echo.in, message, 0) == kernel::kBadObject ? 0 : 13;
}

std::uint32_t use_pools() {
    static kernel::BytePool bytes;
    static kernel::BlockPool blocks;
    void* block = nullptr;
    if (kernel::byte_pool_create(&bytes, "bytes", area, sizeof area, sizeof bytes) != 0) return 1;
    if (kernel::byte_allocate(&bytes, &block, 40, 0) != 0) return 2;
    if (block <= area || block >= area + 64) return 3;
    if (kernel::byte_block_size(block) < 40 || kernel::byte_release(block) != 0) return 4;
    if (kernel::byte_pool_delete(&bytes) != 0) return 5;
    if (kernel::block_pool_create(&blocks, "blocks", 60, area, sizeof area, sizeof blocks) != 0) {
        return 6;
    }
    std::uint32_t count = 0;
    while (kernel::block_allocate(&blocks, &block, 0) == 0) ++count;
    if (count != 4) return 7;
    return kernel::block_release(block) == kernel::kNullArgument ? 0 : 8;
}

std::uint32_t use_others() {
    static kernel::EventFlags flags;
    static kernel::Mutex mutex;
    static kernel::Semaphore semaphore;
    std::uint32_t actual = 0;
    if (kernel::flags_create(&flags, "flags", sizeof flags) != 0) return 1;
    if (kernel::flags_set(&flags, 6, kernel::SetOption::kOr) != 0) return 2;
    if (kernel::flags_get(&flags, 2, kernel::GetOption::kAnyClear, &actual, 0) != 0) return 3;
    if (actual != 6) return 4;
    if (kernel::mutex_create(&mutex, "mutex", true, sizeof mutex) != 0) return 5;
    if (kernel::mutex_get(&mutex, 0) != 0 || kernel::mutex_put(&mutex) != 0) return 6;
    if (kernel::semaphore_create(&semaphore, nullptr, 1, sizeof semaphore) != 0) return 7;
    if (kernel::semaphore_get(&semaphore, 0) != 0) return 8;
    const kernel::Ticks before = kernel::tick_get();
    if (kernel::semaphore_get(&semaphore, 3) != kernel::kNoInstance) return 9;
    if (kernel::tick_get() - before != 3) return 10;
    kernel::tick_set(1'000'000);
    if (kernel::semaphore_get(&semaphore, 3) != kernel::kNoInstance) return 13;
    if (kernel::tick_get() != 1'000'003) return 14;

    const auto service = [](modules::Service id, std::uint32_t p0) {
        return module::kernel_call(static_cast<std::uint32_t>(id), p0, 0, 0);
    };
    const std::uint32_t memory = service(modules::Service::kMemoryTake, 100'000);
    if (memory == 0) return 11;
    std::memset(reinterpret_cast<void*>(memory), 1, 100'000);
    return service(modules::Service::kMemoryGive, memory) == 0 ? 0 : 12;
}

// ---- What they should not do

[[gnu::noinline]] std::uint32_t overflow(volatile std::uint32_t* above) {
    volatile std::uint32_t room[256];
    if (*above == ~0u) return 0;
    room[0] = *above + 1;
    return overflow(room) + room[0];
}

kernel::Semaphore turns[2];

void pass_on(std::uint32_t own) {
    for (;;) {
        kernel::semaphore_get(&turns[own], kernel::kForever);
        kernel::semaphore_put(&turns[1 - own]);
    }
}

kernel::Thread& start(kernel::Entry entry, std::uint32_t priority, std::uint32_t input = 0) {
    alignas(8) static std::uint8_t stacks[17][1024];
    static kernel::Thread threads[17];
    static int next;
    kernel::ThreadSetup setup;
    setup.entry = entry;
    setup.input = input;
    setup.stack = stacks[next];
    setup.stack_size = sizeof stacks[next];
    setup.priority = setup.threshold = priority;
    kernel::thread_create(&threads[next], setup, sizeof threads[next]);
    return threads[next++];
}

void loop(std::uint32_t) {
    for (;;) asm volatile("");
}

void start_urgent_loops() {
    const auto beat = [](std::uint32_t) {
        for (;;) kernel::thread_sleep(1);
    };
    const auto loop_later = [](std::uint32_t) {
        kernel::thread_sleep(5);  // until all are there
        loop(0);
    };
    start(beat, 0);
    for (int i = 0; i < 16; ++i) start(loop_later, 1 + i % 3);
}

// Works for three ticks, and reports how many it took.
void work(std::uint32_t pause) {
    for (;; kernel::thread_sleep(pause)) {
        const kernel::Ticks began = kernel::tick_get();
        for (int i = 0; i < 3; ++i) {
            for (const kernel::Ticks now = kernel::tick_get(); now == kernel::tick_get();) continue;
        }
        report(kernel::tick_get() - began, 0, 0);
    }
}

void work_beside_loops() {
    for (int i = 0; i < 5; ++i) start(loop, 200);
    start(work, 100, 31);
    start(work, 150, 23);
}

void pass_on_with_another() {
    for (kernel::Semaphore& turn : turns) kernel::semaphore_create(&turn, "turn", 1, sizeof turn);
    start(pass_on, 200);
    pass_on(1);
}

void resume_each_other() {
    static kernel::Thread* const first = kernel::current();
    kernel::Thread& another = start(
        [](std::uint32_t) {
            for (;;) {
                kernel::thread_resume(first);
                kernel::thread_suspend(kernel::current());
            }
        },
        200);
    for (;;) {
        kernel::thread_resume(&another);
        kernel::thread_suspend(first);
    }
}

std::uint32_t constructions;

void use_static(std::uint32_t) {
    struct Slow {
        Slow() {
            kernel::thread_sleep(1);
            ++constructions;
        }
    };
    static Slow slow;
}

std::uint32_t use_static_with_another() {
    start(use_static, 195);
    use_static(0);
    return constructions - 1;
}

void hold_mutex() {
    static kernel::Mutex mutex;
    kernel::mutex_create(&mutex, "wanted", true, sizeof mutex);
    kernel::mutex_get(&mutex, kernel::kForever);
    start([](std::uint32_t) { kernel::mutex_get(&mutex, kernel::kForever); }, 195);
    for (;;) asm volatile("");
}

void count(std::uint32_t) { report(3, 0, 0); }

std::uint32_t sum(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d,
                  std::uint32_t e) {
    report(a + b, c, d);
    return a + b + c + d + e;
}

std::uint32_t make_calls(std::uint32_t count, std::uint32_t, std::uint32_t, std::uint32_t,
                         std::uint32_t) {
    while (count-- > 0) kernel::current();
    return 0;
}

std::uint32_t compute(std::uint32_t until, std::uint32_t, std::uint32_t, std::uint32_t,
                      std::uint32_t) {
    while (*reinterpret_cast<volatile std::uint32_t*>(until) == 0) continue;
    return 0;
}

std::uint32_t fail(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) {
    __builtin_trap();
}

// Each must be refused, by its number.
std::uint32_t use_bad_pointers() {
    const auto firmware = module::kernel_call(probe::kReport, 0, 0, 0);  // an address of it
    static kernel::Queue queue;
    static kernel::Thread thread;
    auto* foreign = reinterpret_cast<kernel::Queue*>(firmware);
    std::uint32_t message[2] = {};
    if (kernel::queue_create(foreign, "", 2, area, 64, sizeof queue) == 0) return 1;
    if (kernel::queue_create(&queue, "", 2, foreign, 64, sizeof queue) == 0) return 2;
    if (kernel::queue_create(&queue, "", 2, area, 0x7FFFFFFF, sizeof queue) == 0) return 3;
    if (kernel::queue_create(&queue, reinterpret_cast<char*>(firmware), 2, area, 64,
                             sizeof queue) != 0) {
        return 4;  // a name is only a name
    }
    if (kernel::queue_send(&queue, foreign, 0) == 0) return 5;
    if (kernel::queue_send(&queue, message, 0) != 0) return 6;
    if (kernel::queue_receive(&queue, foreign, 0) == 0) return 7;
    if (kernel::queue_delete(foreign) == 0) return 8;
    if (kernel::byte_release(foreign) == 0) return 9;

    kernel::ThreadSetup setup;
    setup.entry = reinterpret_cast<kernel::Entry>(firmware);
    setup.stack = stack;
    setup.stack_size = sizeof stack;
    if (kernel::thread_create(&thread, setup, sizeof thread) == 0) return 10;
    setup.entry = count;
    setup.priority = 256;
    if (kernel::thread_create(&thread, setup, sizeof thread) != kernel::kBadPriority) return 11;
    setup.priority = 255;
    std::memset(&setup.auto_start, 0x55, 1);
    if (kernel::thread_create(&thread, setup, sizeof thread) != 0) return 15;
    if (kernel::thread_terminate(reinterpret_cast<kernel::Thread*>(firmware)) == 0) return 12;
    // Further arguments where there is no memory.
    if (module::kernel_call(static_cast<std::uint32_t>(modules::Service::kQueueCreate),
                            word(&queue), 0, 0xFFFFFFF0) == 0) {
        return 13;
    }
    if (module::kernel_call(static_cast<std::uint32_t>(modules::Service::kMemoryGive),
                            word(&constructed) & ~0xFFFu, 0, 0) == 0) {
        return 14;
    }
    return 0;
}

std::uint32_t overwrite_blocks() {
    static kernel::Queue queue;
    static kernel::BytePool pool;
    void* block = nullptr;
    if (kernel::queue_create(&queue, "queue", 2, area, 64, sizeof queue) != 0) return 1;
    std::memset(&queue, 0x55, sizeof queue);
    if (kernel::queue_send(&queue, area, 0) != kernel::kBadObject) return 2;
    if (kernel::byte_pool_create(&pool, "pool", area + 16, 128, sizeof pool) != 0) return 3;
    std::memset(area + 16, 0x55, 128);
    return kernel::byte_allocate(&pool, &block, 8, 0) != 0 ? 0 : 4;
}

// Blocks lie over each other: the module's own memory sets no limit.
std::uint32_t make_too_much() {
    constexpr std::uint32_t kBytes = 4 << 20;
    const std::uint32_t memory = module::kernel_call(
        static_cast<std::uint32_t>(modules::Service::kMemoryTake), 2 * kBytes, 0, 0);
    std::uint32_t pools = 0;
    std::uint32_t mutexes = 0;
    const auto pool = [=](std::uint32_t i) {
        return reinterpret_cast<kernel::BlockPool*>(memory + i * sizeof(kernel::BlockPool));
    };
    const auto mutex = [=](std::uint32_t i) { return reinterpret_cast<kernel::Mutex*>(pool(i)); };
    while (pools < 100 &&
           kernel::block_pool_create(pool(pools), "", 1, reinterpret_cast<void*>(memory + kBytes),
                                     kBytes, sizeof(kernel::BlockPool)) == 0) {
        ++pools;
    }
    while (mutexes < 10'000 &&
           kernel::mutex_create(mutex(pools + mutexes), "", false, sizeof(kernel::Mutex)) == 0) {
        ++mutexes;
    }
    if (pools == 0 || pools == 100) return 1;
    return mutexes > 500 && mutexes < 10'000 ? 0 : 2;
}

std::uint32_t end_in_report() {
    static kernel::Thread thread;
    kernel::ThreadSetup setup;
    setup.name = "reporter";
    setup.entry = count;
    setup.stack = stack;
    setup.stack_size = sizeof stack;
    setup.priority = setup.threshold = 195;  // it reports before it is terminated
    if (kernel::thread_create(&thread, setup, sizeof thread) != 0) return 1;
    if (kernel::thread_terminate(&thread) != 0) return 2;
    return kernel::thread_delete(&thread);
}

std::uint32_t report_with_odd_arithmetic() {
    const std::uint32_t odd = 0x6000;  // cuts results
    const std::uint32_t usual = 0x1F80;
    std::uint32_t after = 0;
    asm volatile("ldmxcsr %0\n std" : : "m"(odd));
    report(1, 2, 3);
    asm volatile("cld\n stmxcsr %0\n ldmxcsr %1" : "=m"(after) : "m"(usual));
    return after == odd ? 0 : 1;
}

std::uint32_t obey(Order order) {
    volatile std::uint32_t zero = 0;
    switch (order) {
        case Order::kReportFacts: {
            std::uint32_t local = 0;
            report(word(&local), word(&constructed), reinterpret_cast<std::uint32_t>(count));
            return report(constructed.value, starts++, 0);
        }
        case Order::kOfferCallbacks:
            return report(reinterpret_cast<std::uint32_t>(sum),
                          reinterpret_cast<std::uint32_t>(fail),
                          reinterpret_cast<std::uint32_t>(module::dispatch));
        case Order::kOfferCalls:
            return report(reinterpret_cast<std::uint32_t>(make_calls),
                          reinterpret_cast<std::uint32_t>(compute), 0);
        case Order::kUseThreads:
            return use_threads();
        case Order::kUseStatic:
            return use_static_with_another();
        case Order::kUsePools:
            return use_pools();
        case Order::kUseOthers:
            return use_others();
        case Order::kLoop:
            loop(0);
            return 0;
        case Order::kLoopAll:
            start_urgent_loops();
            return 0;
        case Order::kWorkBesideLoops:
            work_beside_loops();
            return 0;
        case Order::kPoll:
            kernel::interrupts(kernel::Posture::kMasked);
            for (;;) kernel::tick_get();
        case Order::kYield:
            for (;;) kernel::thread_relinquish();
        case Order::kReportMasked:
            kernel::interrupts(kernel::Posture::kMasked);
            report(0, 0, 0);
            return kernel::interrupts(kernel::Posture::kOpen) != kernel::Posture::kMasked;
        case Order::kPassOn:
            pass_on_with_another();
            return 0;
        case Order::kResume:
            resume_each_other();
            return 0;
        case Order::kHold:
            hold_mutex();
            return 0;
        case Order::kSleep:
            return kernel::thread_sleep(kernel::kForever - 1);
        case Order::kWriteToNull:
            *reinterpret_cast<volatile std::uint32_t*>(zero) = 1;
            return 0;
        case Order::kJumpToNull:
            reinterpret_cast<void (*)()>(zero)();
            return 0;
        case Order::kWriteCode:
            *reinterpret_cast<volatile std::uint32_t*>(count) = 1;
            return 0;
        case Order::kDivideByZero:
            return 100 / zero;
        case Order::kOverflowStack:
            return overflow(&zero);
        case Order::kLoseStack:
            asm volatile("mov $16, %esp\n1: jmp 1b");
            return 0;
        case Order::kBadPointers:
            return use_bad_pointers();
        case Order::kOverwriteBlocks:
            return overwrite_blocks();
        case Order::kMakeTooMuch:
            return make_too_much();
        case Order::kUnknownService:
            return module::kernel_call(0xFFFF, 0, 0, 0) == kernel::kBadOption ? 0 : 1;
        case Order::kEndInReport:
            return end_in_report();
        case Order::kOddArithmetic:
            return report_with_odd_arithmetic();
        default:
            return ~0u;
    }
}

}  // namespace

void module_main() {
    std::uint32_t result = 0;
    for (;;) {
        const auto order = Order{module::kernel_call(probe::kNextOrder, result, 0, 0)};
        if (order == Order::kReturn) return;
        result = obey(order);
    }
}
