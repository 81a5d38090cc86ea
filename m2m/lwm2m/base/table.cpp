/*
 * Owns the fixed table of task records and finds them by task, by agent or by the address of a
 * slot. A task claims a record when it first asks through LockedRecord, which holds the table's
 * mutex for its scope; the record is live while its current action is set, and
 * brant_lwm2m_reset_task frees it again. The peek functions neither lock nor claim.
 * brant_lwm2m_task_mutexes_init has to run first, as it prepares the mutexes and empties the
 * records.
 */
#include "m2m/lwm2m/base/table.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "m2m/lwm2m/base/config.h"
#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/shared.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_task_table", TC_LWM2M);

namespace lwm2m {
namespace {

// Indexed by agent id, so the order matters: "ATT" is agent 2. Each id that is_agent accepts needs
// an entry.
constexpr const char* kAgentNames[] = {"BRN", "VZW", "ATT", "TMO", "ME2", "MWW"};
constexpr int kSharedMutexes = 4;
constexpr std::uintptr_t kForeignThread = 10;  // stands for the handle that it lacks

// is_pending starts as true, so a task that asks before the initialization has begun gets the same
// answer as during it.
struct {
    Record records[kTaskRecords];
    Scratch common_scratch;  // of the tasks without a record
    ObjectRemover remover = nullptr;
    bool is_pending = true;
} g;

Task or_self(Task task) { return task != nullptr ? task : brant_lwm2m_task_self(); }

template <typename Test>
Record* find_record(Test is_it) {
    Record* found = std::ranges::find_if(g.records, is_it);
    return found != std::end(g.records) ? found : nullptr;
}

// Needs the table's mutex, or two tasks could take the same vacant record. The task must not be
// null, which marks a free one. A full table gives null.
Record* claim(Task task) {
    if (Record* own = peek_record(task)) return own;
    Record* vacant = find_record([](const Record& record) { return record.task == nullptr; });
    if (vacant != nullptr) vacant->task = task;
    return vacant;
}

template <typename Function>
void free_functions(ListHead& list) {
    for (auto& entry : entries<ObjectFunction<Function>>(list)) m2mb_os_free(&entry);
}

void clear(Record& record) {
    free_functions<InitFn>(record.init_functions);
    free_functions<TerminateFn>(record.terminate_functions);
    m2mb_os_free(record.nv_data);
    // Saved first, because construct_at resets the whole record, task included, and so makes it
    // free. The client and the handles are dropped, not released.
    const Record::Lasting lasting = record.lasting;
    std::construct_at(&record)->lasting = lasting;
}

// Stricter than is_live, which accepts any action but kNoAction.
bool runs(const Record& record) {
    return record.current_action == kRunning && is_agent(record.agent);
}

// Moves the terminate functions into `taken`, and answers the client that they are for.
TarnStaticClient* take_terminate_functions(Task task, ListHead& taken) {
    const LockedRecord record(task);
    if (!record) return nullptr;
    // The entries are only moved here, so that TerminateTask can call the functions after this
    // lock is gone. Relinking needs just the ListHead part, not the function type.
    for (ListHead& entry : entries<ListHead>(record->terminate_functions)) {
        ListHead_Remove(&entry);
        ListHead_AddTail(&entry, &taken);
    }
    return record->client != nullptr ? record->client->client_info : nullptr;
}

}  // namespace

std::span<Record, kTaskRecords> records() { return g.records; }

Record* peek_record(Task task) {
    // Null must become a handle before the search, or it would match the first free record.
    task = or_self(task);
    return find_record([&](const Record& record) { return record.task == task; });
}

Record* live_record_of(int agent) {
    if (!is_agent(agent)) return nullptr;
    return find_record([&](const Record& one) { return one.is_live() && one.agent == agent; });
}

Record& serving_record(Record& record) {
    Record* live = record.is_live() ? nullptr : live_record_of(record.agent);
    return live != nullptr ? *live : record;
}

LockedRecord::LockedRecord(Task task, std::source_location at)
    : guard_(brant_lwm2m_task_table_mutex(), at) {
    if (guard_) record_ = claim(or_self(task));
}

void register_object_remover(ObjectRemover remover) { g.remover = remover; }

// Threads without a record share common_scratch. What one left there is out of its sight once it
// has claimed a record.
Scratch& scratch() {
    Record* record = peek_record(nullptr);
    return record != nullptr ? record->scratch : g.common_scratch;
}

int peek_task_index(Task task) {
    const Record* record = peek_record(task);
    return record != nullptr ? record - g.records : kTaskRecords;
}

AgentId peek_agent_id(Task task) {
    const Record* record = peek_record(task);
    return record != nullptr ? record->agent : kAgentUnset;
}

void* peek_handle(Task task, int slot) {
    const Record* record = peek_record(task);
    return record != nullptr && slot >= 0 && slot < kSlots ? record->handles[slot] : nullptr;
}

}  // namespace lwm2m

using namespace lwm2m;

const char* brant_lwm2m_agent_name(int agent) {
    return is_agent(agent) ? kAgentNames[agent] : "---";
}

AgentId brant_lwm2m_agent_of_name(const char* name) {
    // is_agent ends the loop after the last id, and a null name skips it altogether.
    for (int agent = 0; name != nullptr && is_agent(agent); ++agent) {
        if (std::strcmp(name, kAgentNames[agent]) == 0) return static_cast<AgentId>(agent);
    }
    return kAgentUnset;
}

int Lwm2m_GetLastError() { return scratch().last_result; }

// Kept in 16 bits, so only results from -32768 to 32767 read back unchanged.
void Lwm2m_SetLastError(int result) { scratch().last_result = static_cast<std::int16_t>(result); }

void brant_lwm2m_task_mutexes_init() {
    g.is_pending = true;
    if (brant_lwm2m_mutexes_init() != 0) AGENT_TRACE(ERROR, "Init of Mutexes failed");
    reset_shared_block();
    for (int index = 0; index < kSharedMutexes; ++index) {
        if (initCommonDetailsMutex(index) != 0) {
            AGENT_TRACE(ERROR, "Init of common details %u mutex failed", index);
        }
    }
    for (Record& record : g.records) {
        // Emptied here because clear would carry it over.
        record.lasting = {};
        clear(record);
    }
    start_callback_task();
    g.is_pending = false;
}

bool brant_lwm2m_task_table_init_pending() { return g.is_pending; }

int brant_lwm2m_reset_task(Task task) {
    // Comes before the lock, since TerminateTask locks for itself and runs the functions
    // afterwards. Its kFailed for a task without such functions does not stop the reset.
    TerminateTask(task);
    const LockedRecord record(task);
    if (!record) {
        AGENT_TRACE(ERROR, "Error. Not able to retrieve task data. ");
        return kFailed;
    }
    AGENT_TRACE(LOG, "resetting task on index %d", record.index());
    clear(*record);
    return 0;
}

int TerminateTask(Task task) {
    AGENT_TRACE(LOG, "TerminateTask.");
    ListHead taken;
    TarnStaticClient* client = take_terminate_functions(task, taken);
    if (taken.empty()) return kFailed;
    for (auto& entry : entries<ObjectFunction<TerminateFn>>(taken)) {
        if (g.remover != nullptr) {
            g.remover(client, entry.function, entry.object);
        } else {
            entry.function(client, entry.object, -1);
        }
        m2mb_os_free(&entry);
    }
    return 0;
}

Task brant_lwm2m_task_self() {
    const Task self = m2mb_os_taskSelf();
    return self != nullptr ? self : reinterpret_cast<Task>(kForeignThread);
}

int brant_lwm2m_task_index(Task task) { return LockedRecord(task).index(); }

// The lock ends with the call, but the pointer stays valid as the table is static. The record may
// change hands after a reset.
Record* brant_lwm2m_task_get_record(Task task) {
    const LockedRecord record(task);
    return record ? &*record : nullptr;
}

// Answers 0 when the agent is live and kFailed when not, so the result must not be read as a bool.
int brant_lwm2m_agent_is_running(int agent) {
    AGENT_TRACE(LOG, "Check if task %d is already running.", agent);
    const Guard guard(brant_lwm2m_task_table_mutex());
    const Record* live = guard ? live_record_of(agent) : nullptr;
    if (live == nullptr) return kFailed;
    AGENT_TRACE(LOG, "Found same with handle %x. ", word(live->task));
    return 0;
}

int brant_lwm2m_running_agent_count() {
    const Guard guard(brant_lwm2m_task_table_mutex());
    return guard ? std::ranges::count_if(g.records, runs) : 0;
}

brant_lwm2m_client_record* brant_lwm2m_agent_get_client(int agent) {
    const Guard guard(brant_lwm2m_task_table_mutex());
    const Record* live = guard ? live_record_of(agent) : nullptr;
    return live != nullptr ? live->client : nullptr;
}

brant_lwm2m_client_record** brant_lwm2m_running_client_records(int* count) {
    if (count == nullptr) return nullptr;
    *count = 0;
    const Guard guard(brant_lwm2m_task_table_mutex());
    // The count locks the same mutex again while this guard holds it, so that mutex has to admit
    // its holder twice.
    const int running = guard ? brant_lwm2m_running_agent_count() : 0;
    if (running == 0) return nullptr;
    m2mb::Ptr<brant_lwm2m_client_record*[]> clients(static_cast<brant_lwm2m_client_record**>(
        m2mb_os_malloc(running * sizeof(brant_lwm2m_client_record*))));
    if (clients == nullptr) {
        AGENT_TRACE(ERROR, "Not enough heap space");
        return nullptr;
    }
    for (const Record& record : g.records) {
        // A running record without a client is skipped: with three running and one lacking a
        // client, the array has three places and count becomes 2.
        if (runs(record) && record.client != nullptr) clients[(*count)++] = record.client;
    }
    // The caller takes over the array, though not the clients in it. If no client was found, the
    // array is freed here.
    return *count != 0 ? clients.release() : nullptr;
}

Task brant_lwm2m_task_of_handle_data(const void* user_data) {
    const Record* record = find_record([&](const Record& one) {
        // Compares the address of the slot, as getTaskLwm2mHandleData returns it, not the pointer
        // stored there.
        return std::ranges::any_of(one.lasting.user_data,
                                   [&](void* const& data) { return &data == user_data; });
    });
    return record != nullptr ? record->task : nullptr;
}

void brant_lwm2m_signal_all_tasks(std::uint32_t bits) {
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (!guard) return;
    for (const Record& record : g.records) {
        if (!is_agent(record.agent)) continue;
        if (brant_lwm2m_ev_set(static_cast<M2MB_OS_EV_T*>(record.handles[kWakeSlot]), bits) != 0) {
            AGENT_TRACE(ERROR, "Error in SIGNAL");
        }
    }
}

int brant_lwm2m_mark_cid_up(int cid) {
    const Guard guard(brant_lwm2m_task_table_mutex());
    if (!guard) return kFailed;
    for (Record& record : g.records) {
        // Free records are marked too, since these fields outlast the task.
        if (record.lasting.cid == cid) record.lasting.cid_notify = 1;
    }
    return 0;
}

StateMachine* brant_lwm2m_get_agent_state_machine(int agent) {
    const Record* live = live_record_of(agent);
    return live != nullptr ? live->lasting.state_machine : nullptr;
}
