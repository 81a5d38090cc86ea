// The fields of one task's record.
#include "m2m/lwm2m/base/tasks.h"

#include <cstdio>
#include <cstring>

#include "m2m/lwm2m/base/files.h"
#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/table.h"
#include "m2m/lwm2m/base/time.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_task_data", TC_LWM2M);

using namespace lwm2m;

namespace {

// Guards both the handles and the user data, as each has kSlots places.
bool is_slot(int slot) { return slot >= 0 && slot < kSlots; }
// Context ids count from 1, so cid 1 uses pdp[0] and 0 is refused.
bool is_cid(int cid) { return cid >= 1 && cid <= kLastCid; }
// Relies on the order of the enum: kNoAction must stay its first value and kClientDestroyed its
// last.
bool is_action(int action) { return action >= kNoAction && action <= kClientDestroyed; }
bool has_mutex() { return brant_lwm2m_task_table_mutex() != nullptr; }

// Returns kFailed so that a setter can trace and leave in one statement; getters with another
// fallback ignore the result.
int refuse(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return kFailed;
}

// For the getters that read without the mutex. It is only taken to claim a record.
Record* unlocked_record(Task task) {
    // The common case ends with this peek. Only a task without a record goes on to the call that
    // locks, and it gets null if the table is full or the lock fails.
    Record* record = peek_record(task);
    return record != nullptr ? record : brant_lwm2m_task_get_record(task);
}

template <typename Function>
ObjectFunction<Function>* find_function(const ListHead& list, int object) {
    return find_entry<ObjectFunction<Function>>(
        list, [&](const auto& entry) { return entry.object == object; });
}

// Needs the table's mutex. An object has at most one function in a list: if object 3 is added
// twice, the second call succeeds but the first function stays.
template <typename Function>
bool add_function(ListHead& list, Function function, int object) {
    if (function == nullptr) return false;
    if (find_function<Function>(list, object) != nullptr) return true;
    auto entry = m2mb::make<ObjectFunction<Function>>();
    if (entry == nullptr) return false;
    entry->function = function;
    entry->object = object;
    // From here the list owns the entry. It is freed when the record is cleared or, for a
    // terminate function, after TerminateTask has dealt with it.
    ListHead_AddTail(entry.release(), &list);
    return true;
}

int refuse_nv_data(const LockedRecord& record) {
    AGENT_TRACE(ERROR, "NVData update fails: taskIndex %d ", record.index());
    return kFailed;
}

}  // namespace

brant_lwm2m_client_record* brant_lwm2m_task_get_client(Task task) {
    // A task that is not live gets the client of the live record with the same agent id, if there
    // is one. A null result can thus mean a failure or simply no client; only the failure is
    // traced.
    if (const LockedRecord record{task}) return serving_record(*record).client;
    refuse("Error. Not able to retrieve task data. ");
    return nullptr;
}

int brant_lwm2m_task_set_client(Task task, brant_lwm2m_client_record* client) {
    const LockedRecord record(task);
    if (!record) {
        AGENT_TRACE(ERROR, "Error. Not able to retrieve task data.taskIndex %d TaskHandle %x ",
                    record.index(), word(task));
        return kFailed;
    }
    // Goes into the task's own record, while the getter may answer from the serving one. The
    // record does not own the client, and a reset only forgets the pointer.
    record->client = client;
    return 0;
}

// ---- Identity

AgentId getTaskLwm2mAgentId(Task task) {
    const LockedRecord record(task);
    return record ? record->agent : kAgentUnset;
}

int brant_lwm2m_task_set_agent(Task task, int agent) {
    const LockedRecord record(task);
    if (!record) return refuse("Error. Not able to set task identifier. ");
    // This id links the task to others: serving_record and the lookups by agent compare it. The id
    // from setTaskLwm2mAgentIdByName is a separate field and does not change.
    record->agent = static_cast<AgentId>(agent);
    AGENT_TRACE(LOG, "New task indentifier for task 0x%x: %d [idx %d - state %d] ",
                word(record->task), agent, record.index(), record->current_action);
    return 0;
}

const char* brant_lwm2m_task_agent_name(Task task) {
    return brant_lwm2m_agent_name(getTaskLwm2mAgentId(task));
}

AgentId getTaskLwm2mAgentIdByName(Task task) {
    const LockedRecord record(task);
    return record ? record->registering_agent : kAgentUnset;
}

int setTaskLwm2mAgentIdByName(Task task, const char* name) {
    const LockedRecord record(task);
    if (!record) return kFailed;
    // An unknown or null name stores kAgentUnset and still returns 0, so a wrong name first shows
    // when brant_lwm2m_create_dir refuses it.
    record->registering_agent = brant_lwm2m_agent_of_name(name);
    return 0;
}

int brant_lwm2m_create_dir(Task task, bool with_prefix) {
    const LockedRecord record(task);
    // setTaskLwm2mAgentIdByName must have stored a known agent before, because its name becomes
    // the directory.
    if (!record || !is_agent(record->registering_agent)) return kFailed;
    // For "VZW" this gives "lwm2m/VZW/" with the prefix and "VZW/" without. The closing slash lets
    // a file name be appended directly.
    std::snprintf(record->working_dir, sizeof record->working_dir, "%s%s/",
                  with_prefix ? "lwm2m/" : "", brant_lwm2m_agent_name(record->registering_agent));
    // A failure is only a warning, since the directory may be left from an earlier run. The path
    // is kept and the call returns 0 in either case.
    if (m2mb_fs_mkdir(record->working_dir, kFileMode) != 0) {
        AGENT_TRACE(WARNING, "Directory %s already exists or cannot be created",
                    record->working_dir);
    }
    return 0;
}

const char* getTaskLwm2mPersistencePath(Task task) {
    const LockedRecord record(task);
    // The pointer leads into the record and is used after the lock has ended, so its text changes
    // when the directory is set anew or the record is reset. Before brant_lwm2m_create_dir it is
    // an empty string.
    return record ? serving_record(*record).working_dir : nullptr;
}

// ---- Services

void* getTaskLwm2mHandle(Task task, int slot) {
    const LockedRecord record(task);
    // Reads the task's own record, not the serving one. An empty slot also gives null, but without
    // the error trace below.
    if (record && is_slot(slot)) return record->handles[slot];
    AGENT_TRACE(ERROR,
                has_mutex() ? "getTaskLwm2mHandle Fails to set  for index %d. TaskIdx %d "
                            : "getTaskLwm2mHandle Fails to set for index %d. NULL MTX. TaskIdx %d ",
                slot, record.index());
    return nullptr;
}

int setTaskLwm2mHandle(Task task, int slot, void* handle) {
    const LockedRecord record(task);
    if (record && is_slot(slot)) {
        // The old handle is overwritten, not closed, so whoever made it has to release it.
        record->handles[slot] = handle;
        return 0;
    }
    AGENT_TRACE(ERROR,
                has_mutex() ? "setTaskLwm2mHandle Fails to set  for index %d. TaskIdx %d "
                            : "setTaskLwm2mHandle Fails to set for index %d. NULL MTX. TaskIdx %d ",
                slot, record.index());
    return kFailed;
}

// Answers the address of the slot, not its content, so the caller can change the data in place.
// The same address leads back to the task through brant_lwm2m_task_of_handle_data. It stays valid
// after a reset, as the records do not move.
void** getTaskLwm2mHandleData(Task task, int slot) {
    const LockedRecord record(task);
    if (record && is_slot(slot)) return &record->lasting.user_data[slot];
    AGENT_TRACE(ERROR,
                has_mutex() ? "getTaskLwm2mHandleData fails for index %d "
                            : "getTaskLwm2mHandleData fails for index %d. NULL MTX ",
                slot);
    return nullptr;
}

int setTaskLwm2mHandleData(Task task, int slot, void* data) {
    const LockedRecord record(task);
    if (record && is_slot(slot)) {
        // This data outlasts a reset, unlike the handle with the same slot number.
        record->lasting.user_data[slot] = data;
        return 0;
    }
    AGENT_TRACE(ERROR,
                has_mutex()
                    ? "setTaskLwm2mHandleData Fails to set new data %x for index %d "
                    : "setTaskLwm2mHandleData Fails to set new data %x for index %d. NULL MTX ",
                word(data), slot);
    return kFailed;
}

int getTaskLwm2mNvData(Task task, char* out, std::size_t size) {
    const LockedRecord record(task);
    // The zero after the bytes must fit too: data of length 10 needs a size of at least 11. Data
    // that was never set fails as well.
    if (!record || out == nullptr || record->nv_data == nullptr || record->nv_length >= size) {
        return refuse_nv_data(record);
    }
    // The extra byte is the terminating zero, so the caller can read the output as a string.
    std::memcpy(out, record->nv_data, record->nv_length + 1);
    return 0;
}

int setTaskLwm2mNvData(Task task, const void* data, std::size_t length) {
    const LockedRecord record(task);
    // The copy is made before the old data is freed. If it fails, the old data stays intact, and
    // data may even point into the old buffer.
    void* copy = record && data != nullptr ? copy_bytes(data, length) : nullptr;
    if (copy == nullptr) return refuse_nv_data(record);
    m2mb_os_free(record->nv_data);
    record->nv_data = static_cast<char*>(copy);
    record->nv_length = length;
    return 0;
}

int getTaskLwm2mNvResult(Task task) {
    const LockedRecord record(task);
    // A stored kFailed cannot be told from a missing record.
    return record ? record->nv_result : kFailed;
}

int setTaskLwm2mNvResult(Task task, int result) {
    const LockedRecord record(task);
    if (!record) return kFailed;
    record->nv_result = result;
    return 0;
}

// ---- Actions

int setTaskLwm2mRequiredAction(Task task, int action) {
    // Checked before the lock, so a bad number does not claim a record, and the cast below only
    // sees values of the enum.
    if (!is_action(action)) return kFailed;
    const LockedRecord record(task);
    if (!record) return refuse("Error. Not able to set task action data. ");
    // Only notes the request. The current action, which decides whether the record is live, stays
    // as it is.
    record->required_action = static_cast<Action>(action);
    AGENT_TRACE(LOG, "New required action for task %x: %d [idx %d - state %d] ", word(record->task),
                action, record.index(), record->current_action);
    return 0;
}

int setTaskLwm2mCurrentAction(Task task, int action) {
    if (!is_action(action)) return kFailed;
    // The clock is read before the lock, which keeps that call out of the locked part.
    const std::uint64_t now = Lwm2mCore_GetTickCountMs();
    const LockedRecord record(task);
    if (!record) return refuse("Error. Not able to set task action data. ");
    // This makes the record live or not: with kNoAction the lookups by agent no longer find it,
    // with any other action they do. The time is set along with it, even if the action is the same
    // as before.
    record->current_action = static_cast<Action>(action);
    record->current_action_ms = now;
    AGENT_TRACE(LOG, "New current action for task %x: %d [idx %d - state %d] ", word(record->task),
                action, record.index(), record->current_action);
    return 0;
}

Action getTaskLwm2mRequiredAction(Task task) {
    if (const Record* record = unlocked_record(task)) return record->required_action;
    refuse("Error. Not able to retrieve required task action data. ");
    // The fallback is kRunning rather than kNoAction, so a caller that cannot read its record sees
    // no request to stop.
    return kRunning;
}

Action getTaskLwm2mCurrentAction(Task task) {
    if (const Record* record = unlocked_record(task)) return record->current_action;
    refuse("Error. Not able to retrieve current task action data. ");
    // As above, a failed read looks like a running task.
    return kRunning;
}

std::uint64_t getTaskLwm2mCurrentActionTime(Task task) {
    if (const Record* record = unlocked_record(task)) return record->current_action_ms;
    refuse("Error. Not able to retrieve current task time data. ");
    return 0;
}

// ---- Data contexts and counters

int brant_lwm2m_task_cid(Task task) {
    const LockedRecord record(task);
    // 0 stands for a missing record and is also what an unset context reads as.
    return record ? record->lasting.cid : 0;
}

int setTaskLwm2mCid(Task task, int cid) {
    const LockedRecord record(task);
    if (!record) return refuse("Error. Not able to set context. ");
    record->lasting.cid = cid;
    return 0;
}

int getTaskLwm2mCidNotify(Task task) {
    const LockedRecord record(task);
    // brant_lwm2m_mark_cid_up sets this to 1 for the records of a context; it stays so until
    // setTaskLwm2mCidNotify changes it.
    return record ? record->lasting.cid_notify : 0;
}

int setTaskLwm2mCidNotify(Task task, int flag) {
    const LockedRecord record(task);
    if (!record) return refuse("Error. Not able to set context notify. ");
    record->lasting.cid_notify = flag;
    return 0;
}

int setTaskLwm2mPdpActivated(Task task, int cid, std::uint8_t status, std::uint64_t time_ms) {
    const LockedRecord record(task);
    if (!record || !is_cid(cid)) {
        // The last of the three texts also covers a cid out of range, when the record itself was
        // found.
        return refuse(record.why_not("Error. Not able to set pdp LwM2M activated info. INVALID MTX",
                                     "Error. Not able to set pdp LwM2M activated info. MTX ERR",
                                     "Error. Not able to set pdp LwM2M activated info."));
    }
    // cid 3 is kept in pdp[2].
    PdpRecord& pdp = record->lasting.pdp[cid - 1];
    AGENT_TRACE(LOG, "PDP LwM2M activated change status from %d to %d T %llu , cid %d", pdp.status,
                status, time_ms, cid);
    // Comes after the trace, which still needs the old status.
    pdp = {status, time_ms};
    return 0;
}

int getTaskLwm2mPdpActivated(Task task, int cid, std::uint8_t* status, std::uint64_t* time_ms) {
    // Only the status is required. A null time_ms is allowed and skips the time.
    if (status == nullptr) {
        refuse("Error. Not able to get pdp LwM2M activated info. Invalid ARGS");
        return kBadArgument;
    }
    const LockedRecord record(task);
    if (!record || !is_cid(cid)) {
        return refuse(record.why_not("Error. Not able to get pdp LwM2M activated info. INVALID MTX",
                                     "Error. Not able to get pdp LwM2M activated info. MTX ERR",
                                     "Error. Not able to get pdp LwM2M activated info."));
    }
    const PdpRecord& pdp = record->lasting.pdp[cid - 1];
    *status = pdp.status;
    if (time_ms != nullptr) *time_ms = pdp.time_ms;
    return 0;
}

int getTaskLwm2mApnProfileFlag(Task task) {
    const LockedRecord record(task);
    return record ? record->apn_updates : 0;
}

int setTaskLwm2mApnProfileFlag(Task task, bool increment) {
    const LockedRecord record(task);
    if (!record) return refuse("Error. Not able to set apn updates. ");
    // A counter in spite of the name: from 2, true gives 3 and false gives 0.
    record->apn_updates = increment ? record->apn_updates + 1 : 0;
    return 0;
}

int brant_lwm2m_task_poll_cycle() {
    // Answers the old count and then adds one, so the first call after the initialization gives 0
    // and the next 1. Being unsigned, the counter may wrap. A reset does not restart it, and a
    // failure gives 0 as well.
    if (const LockedRecord record{nullptr}) return static_cast<int>(record->lasting.poll_cycle++);
    refuse("Error. Not able to retrieve current task polling cycle");
    return 0;
}

int getTaskLwm2mDeltaPending(Task task, std::uint8_t* out) {
    // Tested before the lock, so a null pointer gives kBadArgument without claiming a record.
    if (out == nullptr) {
        refuse("Error. Not able to get delta info. NULL PTR");
        return kBadArgument;
    }
    const LockedRecord record(task);
    if (!record) {
        return refuse(record.why_not("Error. Not able to get delta info. INVALID MTX",
                                     "Error. Not able to get delta info. MTX ERR",
                                     "Error. Not able to get delta info."));
    }
    *out = record->delta_pending;
    return 0;
}

int setTaskLwm2mDeltaPending(Task task, std::uint8_t pending) {
    const LockedRecord record(task);
    if (!record) {
        return refuse(record.why_not("Error. Not able to set delta info. INVALID MTX",
                                     "Error. Not able to set delta info. MTX ERR",
                                     "Error. Not able to set delta info."));
    }
    record->delta_pending = pending;
    return 0;
}

// ---- What the layers above leave here

StateMachine* brant_lwm2m_get_task_state_machine() {
    // Null means the calling task. brant_lwm2m_get_agent_state_machine reads the same field for an
    // agent's live record.
    const LockedRecord record(nullptr);
    return record ? record->lasting.state_machine : nullptr;
}

int brant_lwm2m_set_task_state_machine(StateMachine* machine) {
    const LockedRecord record(nullptr);
    if (!record) return kFailed;
    // Only the pointer is kept, and it outlasts a reset, so the machine must live on or be
    // replaced here before it goes.
    record->lasting.state_machine = machine;
    return 0;
}

int setDestroyCB(Task task, DestroyCallback callback) {
    const LockedRecord record(task);
    if (!record) return refuse("setDestroyCB FAILS. ");
    // Stored among the lasting fields, so it can still be read after the task's record was reset.
    record->lasting.destroy_callback = callback;
    return 0;
}

DestroyCallback getTaskLwm2mRegistrationHook(Task task) {
    // Reads what setDestroyCB stored, mostly without the mutex. Null means no callback or no
    // record.
    const Record* record = unlocked_record(task);
    return record != nullptr ? record->lasting.destroy_callback : nullptr;
}

int addInitFn(Task task, InitFn function, int object) {
    const LockedRecord record(task);
    // A null function or a lack of memory fails here just as a missing record does.
    if (record && add_function(record->init_functions, function, object)) return 0;
    AGENT_TRACE(ERROR, "addInitFn. ObjID %d. FAILS. ", object);
    return kFailed;
}

int addTerminateFn(Task task, TerminateFn function, int object) {
    const LockedRecord record(task);
    // The functions run in the order they were added, when TerminateTask empties the list.
    if (record && add_function(record->terminate_functions, function, object)) return 0;
    AGENT_TRACE(ERROR, "addTerminateFn. ObjID %d. FAILS. ", object);
    return kFailed;
}

InitFn brant_lwm2m_get_init_fn(Task task, int object) {
    const LockedRecord record(task);
    // The entry is read while the record is still locked; only the function pointer leaves this
    // scope, so a later reset cannot leave the caller with a freed entry.
    const auto* entry = record ? find_function<InitFn>(record->init_functions, object) : nullptr;
    return entry != nullptr ? entry->function : nullptr;
}
