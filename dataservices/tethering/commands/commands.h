// The commands for one task, which runs them in their order. Any thread may post.
#pragma once

#include <new>

#include "core/debugtools/err.h"
#include "core/kernel/signals.h"
#include "core/memory/heap.h"
#include "core/services/msg/msg.h"
#include "core/services/utils/queue.h"

namespace tethering {

template <typename Command>
class CommandQueue {
  public:
    void init() {
        q_init(&records_);
        kron_signal_init(&signal_);
    }

    [[nodiscard]] bool try_post(const Command& command) {
        void* block = heap::malloc(sizeof(Record));
        if (block == nullptr) {
            MSG_ERROR("Command buffer allocation faled");
            return false;
        }
        auto* record = new (block) Record{{}, command};
        q_put(&records_, q_link(record, &record->link));
        MSG(kMsgLow, "Num commands in internal Q now: %d", static_cast<int>(q_cnt(&records_)));
        kron_signal_set(&signal_, kPosted);
        return true;
    }

    // For what must not be lost.
    void post(const Command& command) {
        if (try_post(command)) return;
        MSG_ERROR("Cannot obtain command buffer. Assert");
        ERR_FATAL("tethering", __LINE__, command.id, 0, 0);
    }

    [[noreturn]] void serve(void (*run)(const Command& command)) {
        for (;;) {
            kron_signal_wait(&signal_, kPosted, kSignalClear);
            while (const heap::Ptr<Record> record{static_cast<Record*>(q_get(&records_))}) {
                run(record->command);
            }
        }
    }

  private:
    static constexpr std::uint32_t kPosted = 1;

    struct Record {
        q_link_type link;
        Command command;
    };

    q_type records_;
    kron_signal_t signal_;
};

}  // namespace tethering
