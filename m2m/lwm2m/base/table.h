// Inside `base`: the records of the task table.
//
// `table.cpp` sets them up, finds and resets them; `tasks.cpp` has the calls for their fields.
#pragma once

#include <span>

#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/base/locks.h"
#include "m2m/lwm2m/base/tasks.h"

namespace lwm2m {

template <typename Function>
struct ObjectFunction : ListHead {
    Function function;
    int object;
};

struct PdpRecord {
    std::uint8_t status;
    std::uint64_t time_ms;
};

}  // namespace lwm2m

struct brant_lwm2m_task_record {
    bool is_live() const { return current_action != lwm2m::kNoAction; }

    lwm2m::Task task = nullptr;  // null: the record is free
    lwm2m::AgentId agent = lwm2m::kAgentUnset;
    lwm2m::AgentId registering_agent = lwm2m::kAgentUnset;
    void* handles[lwm2m::kSlots] = {};
    char* nv_data = nullptr;  // owned; a zero follows the bytes
    std::size_t nv_length = 0;
    int nv_result = 0;
    lwm2m::Action current_action = lwm2m::kNoAction;
    lwm2m::Action required_action = lwm2m::kNoAction;
    std::uint64_t current_action_ms = 0;
    brant_lwm2m_client_record* client = nullptr;
    ListHead terminate_functions;  // of `ObjectFunction<TerminateFn>`
    ListHead init_functions;       // of `ObjectFunction<InitFn>`
    char working_dir[lwm2m::kWorkingDirSize] = "";
    int apn_updates = 0;
    std::uint8_t delta_pending = 0;
    lwm2m::Scratch scratch = {};

    // What a reset leaves for the record's next task.
    struct Lasting {
        void* user_data[lwm2m::kSlots];
        lwm2m::StateMachine* state_machine;
        lwm2m::DestroyCallback destroy_callback;
        int cid;
        int cid_notify;
        unsigned poll_cycle;
        lwm2m::PdpRecord pdp[lwm2m::kLastCid];
    } lasting = {};
};

namespace lwm2m {

using Record = brant_lwm2m_task_record;

std::span<Record, kTaskRecords> records();

// None of these locks or claims. They make no kernel call while they read, so no task comes
// between.
Record* peek_record(Task task);
Record* live_record_of(int agent);
// The record itself while it is live, or when no live one has its agent id; else that one.
Record& serving_record(Record& record);

// A task's record for a scope, claimed if need be, with the table locked.
class LockedRecord {
  public:
    explicit LockedRecord(Task task, std::source_location at = std::source_location::current());

    explicit operator bool() const { return record_ != nullptr; }
    Record* operator->() const { return record_; }
    Record& operator*() const { return *record_; }
    int index() const { return record_ != nullptr ? record_ - records().data() : kTaskRecords; }

    // One of three texts, by why there is no record.
    const char* why_not(const char* no_mutex, const char* not_locked, const char* full) const {
        if (brant_lwm2m_task_table_mutex() == nullptr) return no_mutex;
        return guard_ ? full : not_locked;
    }

  private:
    Guard guard_;
    Record* record_ = nullptr;
};

// Steps of `brant_lwm2m_task_mutexes_init`.
M2MB_OS_MTX_T* make_named_mutex(const char* name, const char* user_name);
void reset_shared_block();
void start_callback_task();

AgentId operator_agent();

}  // namespace lwm2m
