// Threads of modules: creation, module code in them, and their end.
#include <algorithm>
#include <utility>

#include "platform/kernel/scheduler.h"
#include "platform/log/log.h"
#include "platform/modules/module.h"
#include "platform/modules/services.h"

namespace modules {
namespace {

// Host code needs more than the target's.
constexpr std::uint32_t kSmallestStack = 64 * 1024;

// Module code that was called from a request that module code has made, and so on.
constexpr std::uint32_t kDeepest = 8;

// In ticks of the host. A thread that leaves no time to others for longer gets only what nobody
// else wants: one that computes, or asks again and again whether something has happened.
constexpr std::uint32_t kLongRun = 10;

// A thread as urgent as that keeps the tasks of the timers and of the watchdog from running.
constexpr std::uint32_t kVital = 15;

// How long a module may keep interrupts masked at least, likewise.
constexpr std::uint32_t kLongestMask = 2;

std::unordered_map<const kernel::Thread*, Thread*>& threads() {
    static auto& all = *new std::unordered_map<const kernel::Thread*, Thread*>;
    return all;
}

void begin_turn(Thread& thread) {
    thread.rested = thread.fully_rested = thread.masked = host_ticks();
}

void note_rest(Thread& thread) {
    const std::uint32_t rests = kernel::scheduler.running->rest_count;
    const std::uint32_t full_rests = kernel::scheduler.running->full_rest_count;
    if (std::exchange(thread.rests, rests) != rests) thread.rested = thread.masked = host_ticks();
    if (std::exchange(thread.full_rests, full_rests) != full_rests) {
        thread.fully_rested = thread.rested;
    }
}

// How long nobody has run who is less urgent than the running thread, if that keeps the watchdog
// waiting: the threads that do so have one long run together, whatever module they are of.
std::uint32_t vital_run() {
    static struct {
        std::uint64_t last_turn;
        std::uint32_t since;
    } below[kVital + 1];
    const std::uint32_t urgency = kernel::scheduler.running->urgency;
    if (urgency > kVital) return 0;
    std::uint64_t last_turn = kernel::scheduler.last_turn_below(kVital);
    for (std::uint32_t level = kVital;; --level) {
        if (std::exchange(below[level].last_turn, last_turn) != last_turn) {
            below[level].since = host_ticks();
        }
        if (level == urgency) return host_ticks() - below[level].since;
        last_turn = std::max(last_turn, kernel::scheduler.turns[level]);
    }
}

void thread_main(std::uint32_t input) {
    Thread& thread = *reinterpret_cast<Thread*>(input);
    static_cast<Side&>(thread) = {};
    thread.requests = 0;
    thread.ends = thread.suspends = thread.is_parked = thread.is_served = false;
    thread.wake = nullptr;
    kernel::scheduler.running->is_limited = true;
    begin_turn(thread);
    bring_forward(thread);
    thread.body(thread);
}

void report(const Thread& thread, const Side& side) {
    log_line("module %s: %s at 0x%08x, pc 0x%08x, ends thread %s", thread.module.file_name.c_str(),
             side.fault, side.fault_address, side.fault_pc, thread.name.c_str());
}

bool takes_calls(const Thread& thread) { return &thread == thread.module.callback_thread.get(); }

// What others have asked of the thread while it was in the firmware.
void obey(Thread& thread) {
    wait_while_held(thread);
    if (thread.ends) {
        if (thread.requests != 0) abandon_module(thread);
        if (takes_calls(thread) && thread.module.state == Module::State::kRunning) {
            in_firmware(thread, [&] { fail_calls(thread.module); });
        }
        kernel::thread_terminate(&thread.control);
    }
    if (!std::exchange(thread.suspends, false)) return;
    bring_forward(thread);  // whoever resumes it expects it at once
    kernel::thread_suspend(&thread.control);
    wait_while_held(thread);
}

// Looks at the time since the thread has waited.
void limit_run(Thread& thread) {
    note_rest(thread);
    const std::uint32_t now = host_ticks();
    if (kernel::interrupts_posture() == kernel::Posture::kMasked) {
        if (now - thread.masked <= kLongestMask) return;
        kernel::interrupts(kernel::Posture::kOpen);
    }
    // One that only always has another request for the firmware keeps its priority: where others
    // keep the firmware busy, too, it must not wait for the end of that.
    if (now - thread.rested >= kLongRun && !thread.set_back) {
        thread.set_back = urgency(thread);
        kernel::thread_priority_change(&thread.control, kernel::kLowestPriority, nullptr);
    }
    // The idle thread has work, too. That takes longer than most calls, and so does the look at the
    // turns of others: once a tick is enough.
    if (thread.gave_way == now) return;
    const bool runs_long = now - thread.fully_rested >= kLongRun;
    // Briefly, where others may be the reason.
    if (runs_long || vital_run() >= kLongRun) kernel::yield_to_all(!runs_long);
    thread.gave_way = host_ticks();  // its own turn begins here
}

RequestHook g_hook;
void (*g_lost)(const kernel::Thread* thread);

}  // namespace

Urgency urgency(const Thread& thread) {
    if (thread.set_back) return *thread.set_back;
    kernel::ThreadInfo info;
    kernel::thread_info(&thread.control, &info);
    return {info.priority, info.threshold};
}

void bring_forward(Thread& thread) {
    if (!thread.set_back) return;
    const Urgency before = *std::exchange(thread.set_back, std::nullopt);
    kernel::thread_priority_change(&thread.control, before.priority, nullptr);
    kernel::thread_threshold_change(&thread.control, before.threshold, nullptr);
}

void set_request_hook(RequestHook hook) { g_hook = hook; }

void on_thread_lost(void (*lost)(const kernel::Thread* thread)) { g_lost = lost; }

bool is_ending() {
    const Thread* thread = thread_of(kernel::current());
    return thread != nullptr && thread->ends;
}

void set_waker(void (*wake)(void* context), void* context) {
    Thread* thread = thread_of(kernel::current());
    if (thread == nullptr) return;
    thread->wake = wake;
    thread->wake_context = context;
}

void note_request(std::uint32_t detail) {
    if (Thread* thread = thread_of(kernel::current())) thread->detail = detail;
}

Thread::~Thread() {
    forget_stop(*this);
    threads().erase(&control);
    if (stack != 0) module.window->release(stack);
}

Thread* thread_of(const kernel::Thread* control) {
    const auto found = threads().find(control);
    return found != threads().end() ? found->second : nullptr;
}

kernel::Status create_thread(Thread& thread, const ThreadPlan& plan) {
    thread.stack_size = std::max(plan.settings.stack_size, kSmallestStack);
    thread.given_stack_size = plan.settings.stack_size;
    thread.stack = thread.module.window->allocate(thread.stack_size, Page::kData);
    if (thread.stack == 0) return kernel::kNoMemory;
    thread.name = plan.name;
    thread.body = plan.body;

    kernel::ThreadSetup setup;
    setup.name = thread.name.c_str();
    setup.entry = thread_main;
    setup.input = reinterpret_cast<std::uint32_t>(&thread);
    // What the firmware's side of its requests needs does not depend on the module.
    setup.stack = reinterpret_cast<void*>(thread.stack);
    setup.priority = plan.settings.priority;
    setup.threshold = plan.threshold;
    setup.time_slice = plan.time_slice;
    setup.auto_start = false;
    const kernel::Status status =
        kernel::thread_create(&thread.control, setup, sizeof thread.control);
    if (status == kernel::kSuccess) threads()[&thread.control] = &thread;
    return status;
}

std::optional<std::uint32_t> run(Thread& thread, std::uint32_t function,
                                 std::span<const std::uint32_t> words) {
    wait_while_held(thread);
    const Side outer = thread;  // of the module code that led here, if any
    const std::uint32_t top =
        outer.module_sp != 0 ? outer.module_sp : thread.stack + thread.stack_size;
    const std::uint32_t size = (words.size() * sizeof(std::uint32_t) + 15) / 16 * 16;
    const std::uint32_t arguments = (top & ~15u) - size;
    const std::uint32_t sp = arguments - sizeof(std::uint32_t);

    Side& side = thread;
    std::uint32_t result = 0;
    if (thread.requests > kDeepest) {
        side.fault = "too many calls within calls";
    } else if (may_access(thread.module, sp, size + sizeof sp, Access::kWrite)) {
        std::ranges::copy(words, reinterpret_cast<std::uint32_t*>(arguments));
        *reinterpret_cast<std::uint32_t*>(sp) = return_address();
        side.module_sp = sp;
        result = enter_module(side, function);
        bring_forward(thread);  // the next function may follow a wait
    } else {
        side.fault = "no stack";
        side.fault_address = sp;
    }
    const Side inner = std::exchange(side, outer);
    if (inner.fault == nullptr) return result;
    if (!thread.ends) {
        report(thread, inner);
        if (g_lost != nullptr && !takes_calls(thread)) {
            in_firmware(thread, [&] { g_lost(&thread.control); });
        }
    }
    thread.ends = true;
    return std::nullopt;
}

bool has_ended(const Thread& thread) {
    kernel::ThreadInfo info;
    return kernel::thread_info(&thread.control, &info) != kernel::kSuccess ||
           info.state == kernel::ThreadState::kReturned ||
           info.state == kernel::ThreadState::kTerminated;
}

void ask_to_end(Thread& thread) {
    thread.ends = true;
    if (thread.is_parked || thread.is_served) kernel::thread_wait_abort(&thread.control);
    if (const auto wake = std::exchange(thread.wake, nullptr)) wake(thread.wake_context);
}

bool end_thread(Thread& thread, kernel::Ticks patience) {
    // Only while this one sleeps, the module may delete it and make another one in its place.
    const kernel::InterruptLock masked;
    const kernel::Thread* control = &thread.control;
    ask_to_end(thread);
    for (kernel::Ticks i = 0; thread.requests != 0; ++i) {
        if (has_ended(thread)) return true;
        if (i == patience) return false;
        kernel::thread_sleep(1);
        const Thread* now = thread_of(control);
        if (now == nullptr || !now->ends) return true;
        ask_to_end(thread);  // it may have been on its way into a wait
    }
    kernel::thread_terminate(&thread.control);
    return true;
}

void park(Thread& thread) {
    static kernel::Semaphore never;
    [[maybe_unused]] static const auto made =
        kernel::semaphore_create(&never, "debugger", 0, sizeof never);
    thread.is_parked = true;
    kernel::semaphore_get(&never, kernel::kForever);
    thread.is_parked = false;
    begin_turn(thread);
}

void unpark_all() {
    const kernel::InterruptLock masked;
    for (const auto& [control, thread] : threads()) {
        if (thread->is_parked) kernel::thread_wait_abort(&thread->control);
    }
}

std::uint32_t serve_call(Side& side, std::uint32_t id, std::uint32_t p0, std::uint32_t p1,
                         std::uint32_t p2) {
    auto& thread = static_cast<Thread&>(side);
    // A thread that is to end asks for nothing any more: what it made would be left behind.
    if (thread.ends) obey(thread);
    bring_forward(thread);
    std::uint32_t result;
    if (id < kFirstRequest) {
        thread.is_served = true;
        result = serve(thread, id, p0, p1, p2);
        thread.is_served = false;
    } else {
        ++thread.requests;
        const std::uint32_t outer = std::exchange(thread.request, id);
        const std::uint32_t outer_detail = std::exchange(thread.detail, 0);
        // The firmware's services wait, which is fatal with interrupts masked.
        const kernel::Posture posture = kernel::interrupts(kernel::Posture::kOpen);
        result = g_hook != nullptr ? g_hook(id - kFirstRequest, p0, p1, p2) : ~0u;
        kernel::interrupts(posture);
        thread.request = outer;
        thread.detail = outer_detail;
        --thread.requests;
    }
    limit_run(thread);
    obey(thread);
    return result;
}

void pause_module(Side& side) {
    auto& thread = static_cast<Thread&>(side);
    limit_run(thread);
    kernel::settle();
    obey(thread);
}

}  // namespace modules
