// The rules of the scheduler, written down as simply as they can be: every question is answered by
// looking at all threads again.
#include <algorithm>
#include <deque>
#include <optional>
#include <tuple>
#include <utility>

#include "platform/kernel/random_program.h"

namespace program {
namespace {

using namespace kernel;

constexpr int kNobody = -1;
constexpr std::uint64_t kNever = ~std::uint64_t{0};

// The order breaks ties: of two deadlines at tick 7, the one that was set first expires first. A
// default one never expires.
struct Deadline {
    std::uint64_t tick = kNever;
    int order = 0;
};

// One type stands for mutexes, semaphores, flags and queues. Waiters are indexes into `threads_`,
// the next to be served usually in front. A queue's waiters are receivers while it is empty and
// senders while it is full.
struct ModelObject {
    bool exists = true;
    std::vector<int> waiters;
    std::uint32_t value = 0;  // count, flags or nested gets
    std::deque<std::uint32_t> messages;
    bool inherit = false;
    int owner = kNobody;
    int taken = 0;  // a later one is larger
};

struct ModelThread {
    const ThreadPlan* plan = nullptr;
    ThreadState state = ThreadState::kReady;
    std::uint32_t priority = 0, threshold = 0, runs = 0;
    Ticks slice = 0, slice_left = 0;
    bool has_run = false;  // since it became ready
    bool suspend_later = false;
    bool masked = false;
    int place = 0;  // among those of its level, the smallest goes first
    // The level for which `place` was given; `note_levels` compares against it to find threads
    // that have moved.
    std::uint32_t last_level = 0;

    unsigned next_step = 0;
    // On the clock, not in ticks. It is set while a busy step lasts, also while the thread is
    // preempted.
    std::optional<std::uint64_t> busy_until;
    // Whoever ends a wait fills this in, but it is reported only when the thread itself goes on,
    // so what is seen has the time at which the thread noticed.
    std::optional<std::pair<Status, std::uint32_t>> answer;  // of the last step

    ModelObject* object = nullptr;
    // A copy of the step that waits: `flags` reads the wanted bits from it, and `receive` the
    // message of a blocked sender.
    Step request{};
    Status late{};
    Deadline deadline;

    bool ended() const {
        return state == ThreadState::kReturned || state == ThreadState::kTerminated;
    }
    bool waits() const { return state == ThreadState::kWaiting || state == ThreadState::kSleeping; }
};

bool all(const Step& step) {
    return step.option == GetOption::kAll || step.option == GetOption::kAllClear;
}
bool clears(const Step& step) {
    return step.option == GetOption::kAnyClear || step.option == GetOption::kAllClear;
}
// With flags 0101 and a request for 0110, "any" is satisfied by the shared bit 0100, "all" is not.
bool satisfied(const Step& step, std::uint32_t flags) {
    return all(step) ? (flags & step.value) == step.value : (flags & step.value) != 0;
}

// Plays a program on a clock of its own. `run` takes one small step at a time: due interrupts
// first, then a switch if one is called for, then one action of the running thread through `go_on`
// and `perform`. Levels and urgencies are worked out afresh from priorities, owners and waiters
// whenever they are asked for. Only the order among equals has to be remembered, in `place`, which
// is why `note_levels` must follow a change that can move a ready thread to another level.
class Model {
  public:
    // The model keeps a reference to the program and pointers to its plans, so the program has to
    // outlive it.
    Model(const Program& program, std::uint64_t start)
        : program_(program), start_(start), now_(start) {
        for (const ThreadPlan& plan : program.threads) {
            ModelThread thread;
            thread.plan = &plan;
            thread.priority = plan.priority;
            thread.threshold = plan.threshold;
            thread.slice = plan.slice;
            thread.place = ++counter_;
            threads_.push_back(thread);
        }
        for (unsigned i = 0; i < kMutexes; ++i) mutexes_[i].inherit = program.inherit[i];
        for (ModelObject& semaphore : semaphores_) semaphore.value = 1;
        for (const TimerPlan& timer : program.timers) {
            // A first delay of 0 counts as one tick, so no timer is due at the start itself.
            timers_.push_back({tick() + std::max<Ticks>(timer.initial, 1), ++counter_});
        }
        for (const InterruptPlan& plan : program.interrupts) {
            due_.push_back(start + plan.due);
        }
        // The threads get places for their real levels in the order of the plans, so equals start
        // in that order.
        note_levels();
    }

    std::vector<Seen> run() {
        while (!over_) {
            // The idle kernel takes interrupts too; only a running thread with its mask closed
            // holds them off. Taking them can reach the end of the program and set `over_`, hence
            // the second look at it.
            if (running_ == kNobody || !self().masked) take_interrupts();
            if (over_) break;
            if (running_ == kNobody) {
                if (first() == kNobody) {
                    // With nobody ready, time jumps to the next event. The maximum keeps the clock
                    // from going back.
                    now_ = std::max(now_, next_event());
                } else {
                    switch_to_first();
                }
            } else if (!self().masked && must_leave()) {
                // A thread that waits or is suspended gets no place here; it is given one when it
                // becomes ready again.
                if (self().state == ThreadState::kReady) preempt();
                leave();
            } else {
                go_on();
            }
        }
        return seen_;
    }

  private:
    ModelThread& self() { return threads_[running_]; }
    std::uint64_t tick() const { return now_ / kCountsPerTick; }

    // ---- Who runs

    std::uint32_t urgency(int thread) const {
        std::uint32_t result = threads_[thread].priority;
        for (const ModelObject& mutex : mutexes_) {
            if (mutex.owner != thread || !mutex.inherit) continue;
            for (const int waiter : mutex.waiters) result = std::min(result, urgency(waiter));
        }
        return result;
    }

    // With priority 10 and threshold 5, a thread queues at 10 until it has run; from then on only
    // levels below 5 preempt it, until it waits or gives way.
    std::uint32_t level(int thread) const {
        const ModelThread& it = threads_[thread];
        return it.has_run ? std::min(it.threshold, urgency(thread)) : urgency(thread);
    }

    // Counts up for the back and down for the front: after places 6 and 7, a preempted thread gets
    // -8 and goes before both, and one preempted later gets a still smaller number.
    int new_place(const ModelThread& thread) {
        ++counter_;
        return thread.has_run ? -counter_ : counter_;
    }

    // After each change: whoever is ready at another level than before has a new place there.
    void note_levels() {
        for (int i = 0; i < static_cast<int>(threads_.size()); ++i) {
            ModelThread& thread = threads_[i];
            // The running thread is left out: `preempt` or `relinquish` gives it a place when it
            // goes.
            if (thread.state != ThreadState::kReady || i == running_) continue;
            if (level(i) != thread.last_level) thread.place = new_place(thread);
            thread.last_level = level(i);
        }
    }

    int first() const {
        int best = kNobody;
        for (int i = 0; i < static_cast<int>(threads_.size()); ++i) {
            if (threads_[i].state != ThreadState::kReady || i == running_) continue;
            // Level first, then place. Places come from a counter that is raised for each, so no
            // two are equal and the choice is definite.
            if (best == kNobody || std::pair(level(i), threads_[i].place) <
                                       std::pair(level(best), threads_[best].place)) {
                best = i;
            }
        }
        return best;
    }

    bool is_kept_by_threshold() const { return level(running_) != urgency(running_); }

    // At level 10, another thread at 10 has to wait until the slice is over, while one at 9 goes
    // at once. When a threshold lifts the running thread above its urgency, the end of its slice
    // changes nothing.
    bool must_leave() {
        if (self().state != ThreadState::kReady) return true;
        const int other = first();
        if (other == kNobody) return false;
        if (level(other) < level(running_)) return true;
        return slice_over_ && !is_kept_by_threshold() && level(other) <= urgency(running_);
    }

    void preempt() {
        ModelThread& thread = self();
        // This has to come before `new_place`, which reads `has_run`: a thread that used up its
        // slice goes behind its equals, one that was merely preempted goes in front.
        if (slice_over_ && !is_kept_by_threshold()) thread.has_run = false;
        thread.place = new_place(thread);
        thread.last_level = level(running_);
    }

    void leave() {
        ModelThread& thread = self();
        const bool keeps_slice = thread.state == ThreadState::kReady && slice_end_.tick != kNever;
        // The end of the slice may have passed behind a closed mask; the minimum then gives 0
        // instead of wrapping around, and 0 means a whole slice next time.
        thread.slice_left = keeps_slice ? slice_end_.tick - std::min(slice_end_.tick, tick()) : 0;
        running_ = kNobody;
        slice_end_ = {};
        // The next thread is put on at once, not by the loop in `run`, so its turn is counted
        // before pending interrupts are taken.
        if (first() != kNobody) switch_to_first();
    }

    // Somebody must be ready: callers check `first` before, because its result is used as an
    // index.
    void switch_to_first() {
        running_ = first();
        ++self().runs;
        self().has_run = true;
        start_slice();
    }

    void start_slice() {
        slice_over_ = false;
        slice_end_ = {};
        if (self().slice == 0) return;
        const Ticks left = self().slice_left != 0 ? self().slice_left : self().slice;
        // The slice draws its order from the same counter as waits and timers, so at one tick it
        // expires after those that were set before it.
        slice_end_ = {tick() + left, ++counter_};
    }

    void make_ready(int thread) {
        ModelThread& it = threads_[thread];
        it.state = ThreadState::kReady;
        // One interrupt can suspend the running thread and the next resume it before it has left.
        // It then just goes on, with its threshold and slice as they were.
        if (thread == running_) return;
        it.has_run = false;
        it.place = new_place(it);
        it.last_level = level(thread);
    }

    // ---- Time and interrupts

    std::uint64_t next_event() const {
        // The end of the program is always a candidate, so an idle model still gets there when
        // nothing else is due.
        std::uint64_t next = start_ + kEnd;
        const auto consider = [&](const Deadline& deadline) {
            // An unset deadline must be skipped, since its tick would overflow when turned into
            // clock counts.
            if (deadline.tick != kNever) next = std::min(next, deadline.tick * kCountsPerTick);
        };
        for (const std::uint64_t due : due_) next = std::min(next, due);
        for (const ModelThread& thread : threads_) consider(thread.deadline);
        for (const Deadline& timer : timers_) consider(timer);
        consider(slice_end_);
        return next;
    }

    // The devices' lines go first, by their number, then the tick.
    void take_interrupts() {
        // Starts over after each interrupt: a busy step in a handler moves the clock, so a line
        // with a lower number or the end may have become due.
        for (;;) {
            if (now_ >= start_ + kEnd) return finish();
            const auto due =
                std::find_if(due_.begin(), due_.end(), [&](auto time) { return time <= now_; });
            if (due != due_.end()) {
                *due = kNever;
                const int n = due - due_.begin();
                in_interrupt(100 + n, program_.interrupts[n].step);
            } else if (!take_tick()) {
                return;
            }
        }
    }

    bool take_tick() {
        // Fixed on entry. Ticks that pass while these deadlines are handled are left for the next
        // round, in which the lines go first again.
        const std::uint64_t until = tick();
        bool any = false;
        for (;;) {
            Deadline* next = &slice_end_;
            const auto consider = [&](Deadline& it) {
                if (std::tie(it.tick, it.order) < std::tie(next->tick, next->order)) next = &it;
            };
            for (ModelThread& thread : threads_) consider(thread.deadline);
            for (Deadline& timer : timers_) consider(timer);
            // True makes `take_interrupts` look again; false means that neither a line nor a
            // deadline is left.
            if (next->tick > until) return any;
            any = true;
            expire(*next);
        }
    }

    void expire(Deadline& deadline) {
        // Cleared before anything acts on it, so it cannot be found a second time. The copy keeps
        // the tick for the reload.
        const Deadline expired = std::exchange(deadline, {});
        if (&deadline == &slice_end_) {
            // Only noted here; `must_leave` decides later whether anyone profits from it.
            slice_over_ = true;
            return;
        }
        for (int i = 0; i < static_cast<int>(threads_.size()); ++i) {
            if (&deadline == &threads_[i].deadline) return end_wait(i, threads_[i].late);
        }
        const int n = &deadline - timers_.data();
        const TimerPlan& plan = program_.timers[n];
        // Counts from the tick at which it was due, not from now: due at 10 with a reload of 5 and
        // handled at 12, it is next due at 15. It is set before the step, so it also precedes
        // deadlines that the step sets for the same tick.
        if (plan.reload != 0) deadline = {expired.tick + plan.reload, ++counter_};
        in_interrupt(200 + n, plan.step);
    }

    void in_interrupt(int who, const Step& step) {
        // A step of nobody always has an answer, since whatever would wait is refused, so the
        // result can be taken without a check.
        const auto [status, value] = *perform(kNobody, step);
        see(who, 0, status, value);
    }

    void see(int who, std::uint32_t step, std::uint32_t status, std::uint32_t value) {
        seen_.push_back({who, step, status, value, now_ - start_});
    }

    void finish() {
        over_ = true;
        for (int i = 0; i < static_cast<int>(threads_.size()); ++i) {
            const ModelThread& thread = threads_[i];
            const std::uint64_t end = thread.deadline.tick;
            // Zero stands both for no deadline and for one that has passed, which also keeps the
            // difference from wrapping.
            const std::uint32_t remaining = end == kNever || end < tick() ? 0 : end - tick();
            // The fields are used differently here: the remaining ticks stand in for the step, the
            // state for the status and the number of runs for the value.
            see(300 + i, remaining, static_cast<std::uint32_t>(thread.state), thread.runs);
        }
    }

    // ---- What the running thread does

    void go_on() {
        ModelThread& thread = self();
        // A busy step goes forward at most to the next event, then returns so that `run` can take
        // the interrupt. A step with 100 counts left and an event in 30 therefore needs at least
        // two passes.
        if (thread.busy_until) {
            if (now_ < *thread.busy_until) {
                // Behind a closed mask nothing can come in between.
                now_ =
                    thread.masked ? *thread.busy_until : std::min(*thread.busy_until, next_event());
                return;
            }
            thread.busy_until.reset();
            thread.answer = {kSuccess, 0};
        }
        if (thread.answer) {
            // Only a reported answer moves the thread to its next step; while it waits it still
            // stands at the one that made it wait.
            see(running_, thread.next_step++, thread.answer->first, thread.answer->second);
            thread.answer.reset();
        }
        if (thread.next_step == thread.plan->steps.size()) {
            end(running_, ThreadState::kReturned);
            return;
        }
        // Remembered because `perform` may already have switched: after a relinquish or its own
        // end, `running_` is somebody else or nobody.
        const int me = running_;
        const auto answer = perform(me, thread.plan->steps[thread.next_step]);
        if (answer) thread.answer = answer;
        // Applies to steps that left the thread waiting, sleeping or suspended, whatever its mask.
        // One that already gave way must not leave twice.
        if (running_ == me && thread.state != ThreadState::kReady) leave();
    }

    void end(int thread, ThreadState state) {
        ModelThread& it = threads_[thread];
        // Comes first so that the thread no longer lends its urgency to the owner of a mutex it
        // waited for.
        stop_waiting(thread);
        it.state = state;
        it.suspend_later = false;
        // Gives its mutexes back, the latest first: taken at 4, 9 and 6, they go in the order 9,
        // 6, 4. `pass_on` changes the owner, so each round has one fewer to find.
        for (;;) {
            ModelObject* latest = nullptr;
            for (ModelObject& mutex : mutexes_) {
                const bool later = latest == nullptr || mutex.taken > latest->taken;
                if (mutex.owner == thread && later) latest = &mutex;
            }
            if (latest == nullptr) break;
            pass_on(*latest);
        }
        if (thread != running_) return;
        const bool masked = it.masked;
        leave_for_good(masked);
    }

    // Pending interrupts come after the next thread when the mask was closed, else before it.
    void leave_for_good(bool masked) {
        // Without a mask, `run` now finds nobody running and takes interrupts before it chooses.
        running_ = kNobody;
        slice_end_ = {};
        if (masked && first() != kNobody) switch_to_first();
    }

    // ---- Waits

    using Answer = std::optional<std::pair<Status, std::uint32_t>>;

    Answer wait(int me, ModelObject& object, const Step& step, Status late, bool in_front = false) {
        // Forever is tested first, since taking the exact bit out of it would turn it into a
        // finite time.
        const Ticks ticks = step.wait == kForever ? kForever : step.wait & ~kExact;
        // Comes before the test of the caller: an interrupt that does not want to wait learns that
        // the semaphore is empty, for instance, and not that it may not wait.
        if (ticks == 0) return {{late, 0}};
        if (me == kNobody) return {{kBadWait, 0}};
        ModelThread& thread = threads_[me];
        thread.state = ThreadState::kWaiting;
        thread.object = &object;
        thread.request = step;
        thread.late = late;
        if (ticks != kForever) thread.deadline = {tick() + ticks, ++counter_};
        object.waiters.insert(in_front ? object.waiters.begin() : object.waiters.end(), me);
        // The new waiter may lend its urgency to the owner, and through it to others further
        // along, which moves them between levels.
        note_levels();
        return {};
    }

    void stop_waiting(int thread) {
        ModelThread& it = threads_[thread];
        // A sleeping thread has no object but does have a deadline, so this goes before the early
        // return.
        it.deadline = {};
        if (it.object == nullptr) return;
        std::erase(it.object->waiters, thread);
        it.object = nullptr;
        note_levels();
    }

    void end_wait(int thread, Status status, std::uint32_t value = 0) {
        ModelThread& it = threads_[thread];
        stop_waiting(thread);
        it.answer = {status, value};
        // A suspension asked for during the wait takes effect now. The answer is kept and reported
        // once the thread is resumed and runs.
        if (std::exchange(it.suspend_later, false)) {
            it.state = ThreadState::kSuspended;
        } else {
            make_ready(thread);
        }
    }

    // Each `end_wait` takes the first waiter out of the list, which is what ends the loop.
    void end_all_waits(ModelObject& object, Status status) {
        while (!object.waiters.empty()) end_wait(object.waiters.front(), status);
    }

    // Of equally urgent waiters the one in front wins, since the first minimum is returned. There
    // must be at least one.
    int most_urgent(const ModelObject& object) const {
        return *std::min_element(object.waiters.begin(), object.waiters.end(),
                                 [&](int a, int b) { return urgency(a) < urgency(b); });
    }

    void own(ModelObject& mutex, int thread) {
        mutex.owner = thread;
        mutex.value = 1;
        mutex.taken = ++counter_;
    }

    void pass_on(ModelObject& mutex) {
        mutex.owner = kNobody;
        // The former owner loses what it inherited before the next one becomes ready, so their new
        // places are given in that order.
        note_levels();
        if (mutex.waiters.empty()) return;
        const int next = mutex.inherit ? most_urgent(mutex) : mutex.waiters.front();
        // The new owner is still among the waiters until `end_wait` takes it out. No urgency may
        // be asked for in between, or it would follow the thread to itself without end.
        own(mutex, next);
        end_wait(next, kSuccess);
    }

    // ---- The steps. No answer: it comes later, or never.

    Answer perform(int me, const Step& step) {
        const Answer done{{kSuccess, 0}};
        switch (step.what) {
            case Do::kBusy:
                if (me == kNobody) {
                    // A handler cannot be interrupted here, so its time passes at once; a thread
                    // only notes when it will be done.
                    now_ += step.value;
                    return done;
                }
                threads_[me].busy_until = now_ + step.value;
                return {};
            case Do::kSleep:
                // Sleeping forever is played as a sleep of one tick.
                return sleep(me, step.wait == kForever ? 1 : step.wait & ~kExact);
            case Do::kRelinquish:
                return relinquish(me);
            case Do::kMask:
            case Do::kUnmask:
                if (me == kNobody) return done;
                // The answer is the former state of the mask, 1 for closed, so closing it twice
                // gives 0 and then 1.
                return {{kSuccess,
                         std::exchange(threads_[me].masked, step.what == Do::kMask) ? 1u : 0u}};
            case Do::kMutexGet:
            case Do::kMutexPut:
                return mutex(me, mutexes_[step.object], step);
            case Do::kSemaphoreGet:
            case Do::kSemaphorePut:
            case Do::kSemaphorePutBelow:
                return semaphore(me, semaphores_[step.object], step);
            case Do::kFlagsSet:
            case Do::kFlagsClear:
            case Do::kFlagsGet:
                return flags(me, flags_[step.object], step);
            case Do::kSend:
            case Do::kSendFront:
            case Do::kReceive:
            case Do::kFlush:
                return queue(me, queues_[step.object], step);
            case Do::kPrioritise:
            case Do::kDelete:
                return any_object(object(step), step);
            default:
                return thread(me, step);
        }
    }

    ModelObject& object(const Step& step) {
        switch (step.value) {
            case kMutexKind:
                return mutexes_[step.object];
            case kSemaphoreKind:
                return semaphores_[step.object];
            case kQueueKind:
                return queues_[step.object];
            default:
                return flags_[step.object];
        }
    }

    Answer sleep(int me, Ticks ticks) {
        if (ticks == 0) return {{kSuccess, 0}};
        if (me == kNobody) return {{kBadCaller, 0}};
        // With no object set, only the deadline, an abort or a termination ends this.
        threads_[me].state = ThreadState::kSleeping;
        threads_[me].late = kSuccess;
        threads_[me].deadline = {tick() + ticks, ++counter_};
        return {};
    }

    Answer relinquish(int me) {
        if (me == kNobody || threads_[me].masked) return {{kSuccess, 0}};
        const int other = first();
        // Compares with the urgency and not the level: at priority 10 with threshold 5, a thread
        // at 8 that could not preempt gets its turn here.
        if (other != kNobody && level(other) <= urgency(me)) {
            threads_[me].has_run = false;
            threads_[me].place = new_place(threads_[me]);
            threads_[me].last_level = level(me);
            // Clearing the end makes `leave` store 0, so the thread has a whole slice when it
            // returns.
            slice_end_ = {};
            leave();
        }
        return {{kSuccess, 0}};
    }

    Answer mutex(int me, ModelObject& it, const Step& step) {
        if (!it.exists) return {{kBadObject, 0}};
        if (step.what == Do::kMutexPut) {
            if (me == kNobody) return {{kBadCaller, 0}};
            if (it.owner != me) return {{kNotOwned, 0}};
            // Gets nest: after two gets the first put only lowers the count to 1, and the second
            // passes the mutex on.
            if (--it.value == 0) pass_on(it);
            return {{kSuccess, 0}};
        }
        // An interrupt cannot own a mutex, so even a free one is treated as taken.
        if (me == kNobody || (it.owner != kNobody && it.owner != me)) {
            return wait(me, it, step, kNotAvailable);
        }
        if (it.owner == me) {
            ++it.value;
        } else {
            own(it, me);
        }
        return {{kSuccess, 0}};
    }

    Answer semaphore(int me, ModelObject& it, const Step& step) {
        if (!it.exists) return {{kBadObject, 0}};
        if (step.what == Do::kSemaphoreGet) {
            if (it.value == 0) return wait(me, it, step, kNoInstance);
            --it.value;
            return {{kSuccess, 0}};
        }
        if (step.what == Do::kSemaphorePutBelow && it.value >= step.value) {
            return {{kCeilingExceeded, 0}};
        }
        if (it.waiters.empty()) {
            ++it.value;
        } else {
            // The instance goes straight to the first waiter and the count stays 0, so no later
            // get can snatch it.
            end_wait(it.waiters.front(), kSuccess);
        }
        return {{kSuccess, 0}};
    }

    Answer flags(int me, ModelObject& it, const Step& step) {
        if (!it.exists) return {{kBadObject, 0}};
        if (step.what == Do::kFlagsClear) {
            it.value &= ~step.value;
        } else if (step.what == Do::kFlagsSet) {
            // All waiters are tested against this one snapshot. If 11 is set and two of them want
            // 01 and clear it, both are served, both see 11, and 10 remains.
            const std::uint32_t present = it.value |= step.value;
            // Works on a copy because `end_wait` takes served waiters out of the list.
            for (const int waiter : std::vector<int>(it.waiters)) {
                const Step& request = threads_[waiter].request;
                if (!satisfied(request, present)) continue;
                if (clears(request)) it.value &= ~request.value;
                end_wait(waiter, kSuccess, present);
            }
        } else {
            if (!satisfied(step, it.value)) return wait(me, it, step, kNoEvents);
            const std::uint32_t present = it.value;
            if (clears(step)) it.value &= ~step.value;
            return {{kSuccess, present}};
        }
        return {{kSuccess, 0}};
    }

    Answer queue(int me, ModelObject& it, const Step& step) {
        if (!it.exists) return {{kBadObject, 0}};
        if (step.what == Do::kReceive) return receive(me, it, step);
        if (step.what == Do::kFlush) {
            // Waiters at an empty queue are receivers, and a flush does not end their wait.
            if (it.messages.empty()) return {{kSuccess, 0}};
            it.messages.clear();
            // Blocked senders are told of success although their messages are dropped like the
            // queued ones.
            end_all_waits(it, kSuccess);
            return {{kSuccess, 0}};
        }
        const bool front = step.what == Do::kSendFront;
        if (it.messages.size() == kQueueRoom) return wait(me, it, step, kQueueFull, front);
        // The queue is not full, so these are receivers and there are no messages. The first gets
        // this one directly, which keeps the order.
        if (!it.waiters.empty()) {
            end_wait(it.waiters.front(), kSuccess, step.value);
        } else if (front) {
            it.messages.push_front(step.value);
        } else {
            it.messages.push_back(step.value);
        }
        return {{kSuccess, 0}};
    }

    Answer receive(int me, ModelObject& it, const Step& step) {
        if (it.messages.empty()) return wait(me, it, step, kQueueEmpty);
        if (!it.waiters.empty()) {
            // The first sender's message joins the others, at the end that it asked for.
            const Step& sent = threads_[it.waiters.front()].request;
            // With 1 and 2 in a full queue and 9 blocked, a front send makes this receive return 9
            // and leaves 1, 2; an ordinary send makes it return 1 and leaves 2, 9.
            if (sent.what == Do::kSendFront) {
                it.messages.push_front(sent.value);
            } else {
                it.messages.push_back(sent.value);
            }
        }
        const std::uint32_t message = it.messages.front();
        it.messages.pop_front();
        // The sender goes on only now that its message has a place; the queue is as full as
        // before.
        if (!it.waiters.empty()) end_wait(it.waiters.front(), kSuccess);
        return {{kSuccess, message}};
    }

    Answer any_object(ModelObject& it, const Step& step) {
        if (!it.exists) return {{kBadObject, 0}};
        if (step.what == Do::kDelete) {
            end_all_waits(it, kDeleted);
            it.exists = false;
            // Without an owner, a thread that ends later does not try to pass the deleted mutex
            // on.
            it.owner = kNobody;
            note_levels();
        } else if (!it.waiters.empty()) {
            // Moves the most urgent waiter to the front and leaves the others in their order.
            const int best = most_urgent(it);
            std::erase(it.waiters, best);
            it.waiters.insert(it.waiters.begin(), best);
        }
        return {{kSuccess, 0}};
    }

    Answer thread(int me, const Step& step) {
        const int n = step.object;
        ModelThread& it = threads_[n];
        Status status = kSuccess;
        std::uint32_t old = 0;
        switch (step.what) {
            case Do::kSuspend:
                if (it.ended()) {
                    status = kNotSuspended;
                } else if (it.waits()) {
                    it.suspend_later = true;
                } else {
                    it.state = ThreadState::kSuspended;
                }
                break;
            case Do::kResume:
                // Takes back a suspension that has not happened yet; the thread just keeps
                // waiting.
                if (std::exchange(it.suspend_later, false)) break;
                if (it.state != ThreadState::kSuspended) {
                    status = kNotSuspended;
                } else {
                    make_ready(n);
                }
                break;
            case Do::kAbort:
                if (it.waits()) {
                    end_wait(n, kWaitAborted);
                } else {
                    status = kNotWaiting;
                }
                break;
            case Do::kTerminate:
                if (!it.ended()) end(n, ThreadState::kTerminated);
                // A thread that ended itself has no one left to report the answer to.
                if (n == me) return {};
                break;
            case Do::kReset:
                if (!it.ended()) {
                    status = kNotDone;
                    break;
                }
                // It starts from its first step, but only after a resume. Priority, threshold,
                // slice length and the number of runs stay as they were.
                it.state = ThreadState::kSuspended;
                it.next_step = 0;
                it.masked = false;
                it.slice_left = 0;
                it.busy_until.reset();
                it.answer.reset();
                break;
            case Do::kPriority:
                old = std::exchange(it.priority, step.value);
                // A new priority sets the threshold too, so an earlier, more urgent threshold is
                // lost.
                it.threshold = step.value;
                note_levels();
                break;
            case Do::kThreshold:
                // A smaller number is more urgent: at priority 10 a threshold of 12 is refused,
                // and 5 is accepted.
                if (step.value > it.priority) {
                    status = kBadThreshold;
                    break;
                }
                old = std::exchange(it.threshold, step.value);
                note_levels();
                break;
            default:
                old = std::exchange(it.slice, step.value);
                it.slice_left = 0;
                // The running thread begins its new slice now; the others do when they are next
                // put on.
                if (n == running_) start_slice();
                break;
        }
        return {{status, old}};
    }

    const Program& program_;
    const std::uint64_t start_;
    std::uint64_t now_;
    // In clock counts. A line that has fired is set to never, so it comes once.
    std::vector<std::uint64_t> due_;
    std::vector<ModelThread> threads_;
    std::vector<Deadline> timers_;
    ModelObject mutexes_[kMutexes], semaphores_[kSemaphores], flags_[kFlags], queues_[kQueues];

    int running_ = kNobody;
    // That of the running thread; what is left of it moves to `slice_left` when a ready thread
    // leaves.
    Deadline slice_end_;
    bool slice_over_ = false;
    // One sequence for places, ties between deadlines and the order of taking mutexes.
    int counter_ = 0;
    bool over_ = false;
    std::vector<Seen> seen_;
};

}  // namespace

std::vector<Seen> simulate(const Program& program, std::uint64_t start) {
    return Model(program, start).run();
}

}  // namespace program
