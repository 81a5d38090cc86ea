/*
 * Holds 32 flags per object and the threads that wait for some of them. flags_get either succeeds
 * at once or waits with a Request on its own stack. When flags are added, release goes through the
 * waiters, writes the flags into the requests that are satisfied and ends those waits.
 */
#include "platform/kernel/threads.h"

namespace kernel {
namespace {

struct FlagsRecord final : Record {
    static constexpr Kind kKind = Kind::kFlags;

    std::uint32_t flags = 0;
};

struct Request {
    std::uint32_t wanted;
    GetOption option;
    std::uint32_t actual;

    bool satisfied(std::uint32_t flags) const {
        const bool all = option == GetOption::kAll || option == GetOption::kAllClear;
        // With flags 0b0100 and 0b0110 wanted, any is satisfied and all is not. When no flag is
        // wanted, all is satisfied at once and any never is.
        return all ? (flags & wanted) == wanted : (flags & wanted) != 0;
    }
    std::uint32_t cleared() const {
        const bool clear = option == GetOption::kAnyClear || option == GetOption::kAllClear;
        return clear ? wanted : 0;
    }
};

// All whom the flags satisfy get them, also those that others of them clear.
void release(FlagsRecord& record) {
    // Everyone is tested against this copy. With flags 0b11, one waiter that takes and clears 0b01
    // and another that wants 0b01 both succeed and see 0b11; 0b10 remains.
    const std::uint32_t flags = record.flags;
    ThreadRecord* next = nullptr;
    for (ThreadRecord* thread = record.waiters.first(); thread != nullptr; thread = next) {
        // Read first, because ending the wait takes the thread out of the list.
        next = thread->next;
        auto& request = *static_cast<Request*>(thread->request);
        if (!request.satisfied(flags)) continue;
        request.actual = flags;
        record.flags &= ~request.cleared();
        end_wait(*thread, kSuccess);
    }
}

}  // namespace

Status flags_create(EventFlags* flags, const char* name, std::size_t block_size) {
    const KernelCall call;
    return enter(flags, std::make_unique<FlagsRecord>(), name, block_size);
}

Status flags_delete(EventFlags* flags) {
    const KernelCall call;
    return remove_object<FlagsRecord>(flags);
}

Status flags_set(EventFlags* flags, std::uint32_t bits, SetOption option) {
    const KernelCall call;
    auto* record = find<FlagsRecord>(flags);
    if (record == nullptr) return not_found(flags);
    if (option == SetOption::kAnd) {
        // This can only clear flags, which satisfies no waiter, so nobody is released.
        record->flags &= bits;
    } else if (option == SetOption::kOr) {
        record->flags |= bits;
        release(*record);
    } else {
        return kBadOption;
    }
    return kSuccess;
}

Status flags_get(EventFlags* flags, std::uint32_t wanted, GetOption option, std::uint32_t* actual,
                 Ticks wait) {
    const KernelCall call;
    auto* record = find<FlagsRecord>(flags);
    if (record == nullptr) return not_found(flags);
    if (actual == nullptr) return kNullArgument;
    if (option > GetOption::kAllClear) return kBadOption;

    Request request{wanted, option, record->flags};
    if (request.satisfied(record->flags)) {
        record->flags &= ~request.cleared();
        *actual = request.actual;
        return kSuccess;
    }
    const Status status = wait_for(*record, wait, kNoEvents, &request);
    // Filled in by release, with the flags from before any clearing. After a failed wait the
    // caller's variable stays untouched.
    if (status == kSuccess) *actual = request.actual;
    return status;
}

Status flags_info(const EventFlags* flags, ObjectInfo* info) {
    const KernelCall call;
    const auto* record = find<FlagsRecord>(flags);
    return record != nullptr ? describe(*record, record->flags, info) : not_found(flags);
}

}  // namespace kernel
