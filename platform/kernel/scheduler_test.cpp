// The scheduler against a simple model of it: the same random program runs in both, and everything
// that its threads, interrupts and timers see must be the same. KERNEL_SEED repeats one run.
#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/kernel/kernel.h"
#include "platform/kernel/random_program.h"

namespace {

using namespace kernel;
using namespace program;

// Seeds 1 to 3000 are tried when KERNEL_SEED is not set.
constexpr std::uint32_t kRuns = 3000;
constexpr unsigned kMost = 40;

// These are globals because the handlers below are lambdas without captures: they get one number
// and look up the rest here.
Program plan;
std::vector<Seen> record;
bool over;
// Clock reading at the start of a run. Recorded times and due times count from it.
std::uint64_t started;

Thread threads[kMost];
Timer timers[kMost];
hw::Alarm alarms[kMost];
Mutex mutexes[kMutexes];
Semaphore semaphores[kSemaphores];
EventFlags flags[kFlags];
Queue queues[kQueues];
std::uint32_t areas[kQueues][kQueueRoom];
// All threads are handed this one array. thread_create only wants it non-null and takes the stack
// that the thread really runs on from stack_take.
char stack[1024];

// The step's value carries the kind of object, and a kind that is neither mutex nor semaphore is
// taken for a queue.
Status prioritise(const Step& step) {
    switch (step.value) {
        case kMutexKind:
            return mutex_prioritise(&mutexes[step.object]);
        case kSemaphoreKind:
            return semaphore_prioritise(&semaphores[step.object]);
        default:
            return queue_prioritise(&queues[step.object]);
    }
}

Status remove(const Step& step) {
    switch (step.value) {
        case kMutexKind:
            return mutex_delete(&mutexes[step.object]);
        case kSemaphoreKind:
            return semaphore_delete(&semaphores[step.object]);
        case kQueueKind:
            return queue_delete(&queues[step.object]);
        default:
            return flags_delete(&flags[step.object]);
    }
}

// Turns one step into one kernel call. What the call yields besides its status goes to value,
// which otherwise keeps what the caller put there.
Status perform(const Step& step, std::uint32_t* value) {
    const unsigned n = step.object;
    switch (step.what) {
        case Do::kBusy:
            hw::busy_wait(step.value);
            return kSuccess;
        case Do::kSleep:
            // A sleep of kForever is cut to one tick, so thread_sleep is not asked for an endless
            // one.
            return thread_sleep(step.wait == kForever ? 1 : step.wait);
        case Do::kRelinquish:
            thread_relinquish();
            return kSuccess;
        case Do::kMask:
            *value = static_cast<std::uint32_t>(interrupts(Posture::kMasked));
            return kSuccess;
        case Do::kUnmask:
            *value = static_cast<std::uint32_t>(interrupts(Posture::kOpen));
            return kSuccess;
        case Do::kMutexGet:
            return mutex_get(&mutexes[n], step.wait);
        case Do::kMutexPut:
            return mutex_put(&mutexes[n]);
        case Do::kSemaphoreGet:
            return semaphore_get(&semaphores[n], step.wait);
        case Do::kSemaphorePut:
            return semaphore_put(&semaphores[n]);
        case Do::kSemaphorePutBelow:
            return semaphore_put_below(&semaphores[n], step.value);
        case Do::kFlagsSet:
            return flags_set(&flags[n], step.value, SetOption::kOr);
        case Do::kFlagsClear:
            // The step names the bits to clear, so the mask is their complement: a value of 6
            // clears bits 1 and 2 and keeps the others.
            return flags_set(&flags[n], ~step.value, SetOption::kAnd);
        case Do::kFlagsGet:
            return flags_get(&flags[n], step.value, step.option, value, step.wait);
        case Do::kSend:
            return queue_send(&queues[n], &step.value, step.wait);
        case Do::kSendFront:
            return queue_send_front(&queues[n], &step.value, step.wait);
        case Do::kReceive:
            return queue_receive(&queues[n], value, step.wait);
        case Do::kFlush:
            return queue_flush(&queues[n]);
        case Do::kPrioritise:
            return prioritise(step);
        case Do::kDelete:
            return remove(step);
        case Do::kSuspend:
            return thread_suspend(&threads[n]);
        case Do::kResume:
            return thread_resume(&threads[n]);
        case Do::kAbort:
            return thread_wait_abort(&threads[n]);
        case Do::kTerminate:
            return thread_terminate(&threads[n]);
        case Do::kReset:
            return thread_reset(&threads[n]);
        case Do::kPriority:
            // The old priority lands in value and so in the record. A refused change leaves value
            // at 0, because the kernel writes it only after its checks.
            return thread_priority_change(&threads[n], step.value, value);
        case Do::kThreshold:
            return thread_threshold_change(&threads[n], step.value, value);
        case Do::kSlice:
            return thread_slice_change(&threads[n], step.value, value);
        default:
            return kBadOption;
    }
}

// The entry is added once the step has returned, so the record is in order of completion and a
// step that blocked carries the time at which its wait was over. Threads are numbered from 0,
// interrupts from 100, timers from 200 and the closing snapshots from 300.
void perform_and_record(int who, std::uint32_t number, const Step& step) {
    // Once finish has run, steps that still come up are neither performed nor recorded.
    if (over) return;
    std::uint32_t value = 0;
    const Status status = perform(step, &value);
    record.push_back({who, number, status, value, hw::clock_now() - started});
}

void finish(void*) {
    over = true;
    for (unsigned i = 0; i < plan.threads.size(); ++i) {
        ThreadInfo info;
        thread_info(&threads[i], &info);
        // The snapshot borrows the fields of a step: remaining wait for the step number, state for
        // the status, run count for the value. Thread 5 appears as 305.
        record.push_back({300 + static_cast<int>(i), info.remaining,
                          static_cast<std::uint32_t>(info.state), info.run_count,
                          hw::clock_now() - started});
    }
    // A second loop, because ending a thread overwrites its state and may pass its mutexes to
    // others, which would spoil snapshots not yet taken.
    for (unsigned i = 0; i < plan.threads.size(); ++i) thread_terminate(&threads[i]);
    stop(0);
}

// The line number serves as index into alarms and, cast to a pointer that is never followed, as
// context for both the alarm and the handler. When the alarm fires it raises the line, and that
// brings the handler in.
void set_interrupt(unsigned line, std::uint64_t due, void (*handler)(void* context)) {
    hw::interrupt_register(line, handler, reinterpret_cast<void*>(line), hw::Trigger::kRisingEdge);
    alarms[line].context = reinterpret_cast<void*>(line);
    alarms[line].fire = [](void* context) {
        hw::interrupt_raise(reinterpret_cast<std::uintptr_t>(context));
    };
    hw::alarm_set(alarms[line], started + due);
}

// Handed to run() as its before_scheduling step. The objects come before the threads that use
// them.
void create_everything() {
    for (unsigned i = 0; i < kMutexes; ++i) {
        mutex_create(&mutexes[i], "mutex", plan.inherit[i], sizeof(Mutex));
    }
    for (Semaphore& one : semaphores) semaphore_create(&one, "semaphore", 1, sizeof one);
    for (EventFlags& one : flags) flags_create(&one, "flags", sizeof one);
    for (unsigned i = 0; i < kQueues; ++i) {
        queue_create(&queues[i], "queue", 1, areas[i], sizeof areas[i], sizeof(Queue));
    }
    for (unsigned i = 0; i < plan.threads.size(); ++i) {
        const ThreadPlan& thread = plan.threads[i];
        // The input is the thread's index in the plan. A thread that is reset and resumed enters
        // here again, so its step numbers start over from 0.
        const auto entry = [](std::uint32_t self) {
            const std::vector<Step>& steps = plan.threads[self].steps;
            for (unsigned n = 0; n < steps.size(); ++n) perform_and_record(self, n, steps[n]);
        };
        // The final true is auto_start: the thread is made ready as soon as it is created.
        const ThreadSetup setup{
            "thread",         entry,        i,   stack, sizeof stack, thread.priority,
            thread.threshold, thread.slice, true};
        ASSERT_EQ(thread_create(&threads[i], setup, sizeof(Thread)), kSuccess);
    }
    for (unsigned i = 0; i < plan.timers.size(); ++i) {
        const auto expired = [](std::uint32_t n) {
            // A timer has a single step, so its number is always 0, also when the timer reloads
            // and expires again.
            perform_and_record(200 + static_cast<int>(n), 0, plan.timers[n].step);
        };
        timer_create(&timers[i], "timer", expired, i, plan.timers[i].initial, plan.timers[i].reload,
                     true, sizeof(Timer));
    }
    for (unsigned i = 0; i < plan.interrupts.size(); ++i) {
        set_interrupt(i + 1, plan.interrupts[i].due, [](void* context) {
            const unsigned n = reinterpret_cast<std::uintptr_t>(context) - 1;
            perform_and_record(100 + static_cast<int>(n), 0, plan.interrupts[n].step);
        });
    }
    set_interrupt(0, kEnd, finish);
}

// Goes over all slots, not just those of the present plan. The statuses are ignored, since a slot
// may be unused and a step may already have deleted its object.
void remove_everything() {
    for (unsigned i = 0; i < kMost; ++i) {
        // The alarm goes first, since it could otherwise raise the line again after the line was
        // cleared.
        hw::alarm_clear(alarms[i]);
        hw::interrupt_clear(i);
        hw::interrupt_deregister(i);
        timer_delete(&timers[i]);
    }
    for (Mutex& one : mutexes) mutex_delete(&one);
    for (Semaphore& one : semaphores) semaphore_delete(&one);
    for (EventFlags& one : flags) flags_delete(&one);
    for (Queue& one : queues) queue_delete(&one);
}

std::vector<Seen> run_in_kernel() {
    record.clear();
    // The last run left this true, and with it no step would be performed.
    over = false;
    run({.before_scheduling = create_everything});
    remove_everything();
    return record;
}

// Finds the first entry where the two differ. A record that is merely the beginning of the other
// one is a difference too.
testing::AssertionResult same(const std::vector<Seen>& kernel, const std::vector<Seen>& model) {
    std::size_t at = 0;
    while (at < kernel.size() && at < model.size() && kernel[at] == model[at]) ++at;
    if (at == kernel.size() && at == model.size()) return testing::AssertionSuccess();
    auto result = testing::AssertionFailure() << text(plan);
    // Up to twelve common entries lead up to the difference: 8 to 19 when it is at 20, and 0 to 4
    // when it is at 5. The test against 12 keeps the unsigned subtraction from wrapping.
    for (std::size_t i = at < 12 ? 0 : at - 12; i < at; ++i)
        result << "  " << text(kernel[i]) << "\n";
    result << "kernel: " << (at < kernel.size() ? text(kernel[at]) : "nothing more") << "\n";
    result << "model:  " << (at < model.size() ? text(model[at]) : "nothing more") << "\n";
    return result;
}

void compare(std::uint32_t seed) {
    plan = make(seed);
    // Every other run starts with a tick.
    const std::uint64_t now = hw::clock_now();
    // Even seeds wait for the next multiple of kCountsPerTick. If a tick had 1000 counts and the
    // clock stood at 12300, that would be 700 counts; on an exact multiple it is a whole tick.
    hw::busy_wait(seed % 2 != 0 ? 12'345 : kCountsPerTick - now % kCountsPerTick);
    // Read after the wait and given to the model too, so both count from the same moment.
    started = hw::clock_now();
    const std::vector<Seen> model = simulate(plan, started);
    EXPECT_TRUE(same(run_in_kernel(), model)) << "KERNEL_SEED=" << seed;
}

TEST(Scheduler, DoesWhatTheModelDoes) {
    if (const char* seed = std::getenv("KERNEL_SEED")) {
        // Base 0 lets the seed be written in decimal, in hex with 0x or in octal with a leading 0.
        compare(std::strtoul(seed, nullptr, 0));
        return;
    }
    // Stops at the first seed that fails, so the output shows one difference only.
    for (std::uint32_t seed = 1; seed <= kRuns && !HasFailure(); ++seed) compare(seed);
}

}  // namespace
