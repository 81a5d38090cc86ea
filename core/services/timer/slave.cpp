/*
 * Runs timer callbacks in a task of their own, fed from a fixed set of records. `slave_post` moves
 * a record from the free list to the end of the posted list and signals the task, which takes out
 * the oldest command under the mutex, calls it without the mutex, and only then gives back the
 * place of a module's timer. A timer has at most one record waiting.
 */
#include "core/services/timer/slave.h"

#include <optional>

#include "core/debugtools/err.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/services/msg/msg.h"
#include "core/services/timer/history.h"
#include "core/services/timer/schedule.h"
#include "core/services/timer/system_clock.h"
#include "core/services/utils/queue.h"

namespace {

constexpr std::uint32_t kRecords = kTimerEntries;  // all may be due in one pass
constexpr std::uint32_t kPosted = 1;
constexpr std::uint64_t kLongCallback = 4'687;  // counts, a quarter of a millisecond

struct Record {
    SlaveCommand command;
    Record* next;
};

// Both lists are guarded by the timer mutex.
Record records[kRecords];
Record* free_records;
Record* posted;  // the oldest first
kron_signal_t signal;

// The link to that timer's record; the null link at the end when it has none.
Record** find(const timer_type* timer) {
    // Walks the links rather than the records, so that the caller can unlink the record found or,
    // at the null link, append one.
    Record** link = &posted;
    while (*link != nullptr && (*link)->command.timer != timer) link = &(*link)->next;
    return link;
}

SlaveCommand remove(Record** link) {
    Record* record = *link;
    *link = record->next;
    record->next = free_records;
    free_records = record;
    // A copy, since the record can be posted again as soon as the mutex is given up.
    return record->command;
}

std::optional<SlaveCommand> next_command() {
    Lock lock(timer_mutex);
    if (posted == nullptr) return std::nullopt;
    return remove(&posted);
}

void end(const SlaveCommand& command) {
    if (command.place == nullptr) return;
    // `slave_withdraw` gets here with the mutex already held by its caller, so the mutex must
    // allow nesting.
    Lock lock(timer_mutex);
    --command.place->calls;
}

void call(const SlaveCommand& command) {
    const std::uint64_t start = timer_now();
    timer_call(command.notify, command.elapsed_ms);
    const std::uint64_t ticks = timer_now() - start;
    timer_history.callbacks.add({command.timer, start, ticks});
    if (ticks > kLongCallback) {
        MSG(kMsgHigh, "a callback took %u ticks", std::uint32_t(ticks));
    }
}

}  // namespace

void timer_call(const timer_notification& notify, std::uint64_t elapsed_ms) {
    if (notify.type == kTimerNotifyFunc1) {
        notify.func1(notify.data);
    } else {
        notify.func2(static_cast<std::uint32_t>(elapsed_ms), notify.data);
    }
}

void slave_init() {
    kron_signal_init(&signal);
    for (Record& record : records) {
        record.next = free_records;
        free_records = &record;
    }
}

void slave_serve(std::uint32_t) {
    rcinit_task_ready();
    for (;;) {
        kron_signal_wait(&signal, kPosted, kSignalClear);
        // Empties the list at each wake, since several posts may leave only one signal bit behind.
        while (const auto command = next_command()) {
            call(*command);
            end(*command);
        }
    }
}

void slave_post(std::uint32_t slave, const SlaveCommand& command) {
    if (slave != kTimerFirstSlave) {
        MSG_ERROR("no slave %u", slave);
        return;
    }
    Record** link = find(command.timer);
    // The waiting command keeps its own elapsed time, and the place is not counted a second time.
    if (*link != nullptr) return;
    Record* record = free_records;
    if (record == nullptr) ERR_FATAL("timer.c", __LINE__, 0, kRecords, 0);
    free_records = record->next;
    *record = {command, nullptr};
    *link = record;
    if (command.place != nullptr) ++command.place->calls;
    kron_signal_set(&signal, kPosted);
}

// A callback that the task has already taken off the list is not stopped, and the answer is then
// false.
bool slave_withdraw(const timer_type& timer) {
    Record** link = find(&timer);
    if (*link == nullptr) return false;
    // That callback will not run, so the place held for it is given back here.
    end(remove(link));
    return true;
}
