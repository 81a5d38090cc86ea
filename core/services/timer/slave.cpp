#include "core/services/timer/slave.h"

#include "core/debugtools/err.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/services/msg/msg.h"
#include "core/services/timer/history.h"
#include "core/services/timer/system_clock.h"
#include "core/services/utils/queue.h"

namespace {

constexpr std::uint32_t kRecords = kTimerEntries;  // all may be due in one pass
constexpr std::uint32_t kPosted = 1;
constexpr std::uint64_t kLongCallback = 4'687;  // counts, a quarter of a millisecond

struct Record {
    q_link_type link;
    SlaveCommand command;
};

Record records[kRecords];
q_type free_records;
q_type posted;
kron_signal_t signal;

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
    q_init(&free_records);
    q_init(&posted);
    for (Record& record : records) q_put(&free_records, q_link(&record, &record.link));
}

void slave_serve(std::uint32_t) {
    rcinit_task_ready();
    for (;;) {
        kron_signal_wait(&signal, kPosted, kSignalClear);
        while (auto* record = static_cast<Record*>(q_get(&posted))) {
            const SlaveCommand command = record->command;
            q_put(&free_records, &record->link);
            call(command);
        }
    }
}

void slave_post(std::uint32_t slave, const SlaveCommand& command) {
    if (slave != kTimerFirstSlave) {
        MSG_ERROR("no slave %u", slave);
        return;
    }
    auto* record = static_cast<Record*>(q_get(&free_records));
    if (record == nullptr) {
        ERR_FATAL("timer.c", __LINE__, q_cnt(&free_records), q_cnt(&posted), 0);
    }
    record->command = command;
    q_put(&posted, &record->link);
    kron_signal_set(&signal, kPosted);
}
