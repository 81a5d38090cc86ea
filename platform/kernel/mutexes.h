// Ownership and what an owner inherits from those who wait for it.
#pragma once

#include "platform/kernel/threads.h"

namespace kernel {

struct MutexRecord final : Record {
    static constexpr Kind kKind = Kind::kMutex;

    ~MutexRecord() override;
    void waiters_changed() override;

    bool inherit = false;
    std::uint32_t gets = 0;  // of its owner
    ThreadRecord* owner = nullptr;
    MutexRecord* next_owned = nullptr;
};

// The owner has it no longer; the next waiter does.
void pass_on(MutexRecord& mutex);

// After a change of its priority, its mutexes or their waiters.
void settle_urgency(ThreadRecord& thread);

}  // namespace kernel
