// The table of the agents' tasks: ten records, each claimed by the first call that names its task.
// A call fails when the table is full or has not been set up. A record is live while its current
// action is not `kNoAction`. Pointers that are handed out stay good for the task's life.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/lwm2m/base/agent.h"

struct brant_lwm2m_client_record;
struct brant_lwm2m_task_record;

namespace lwm2m {

inline constexpr int kTaskRecords = 10;  // also the index of a task without a record
inline constexpr std::size_t kWorkingDirSize = 80;
inline constexpr int kLastCid = 6;  // data contexts count from 1

enum Slot : int {
    kInfoSlot = 0,
    kNetSlot = 1,
    kUtilsEventsSlot = 2,
    kNvSlot = 3,
    kNvEventsSlot = 4,
    kPdpSlot = 5,
    kPushSlot = 6,  // the push descriptor plus one: an empty slot reads 0
    kWakeSlot = 7,  // the event group that `brant_lwm2m_signal_all_tasks` sets
    kAtiSlot = 8,
    kFotaSlot = 9,
    kSmsSlot = 10,
    kSmsEventsSlot = 11,
    kSysSlot = 12,
    kSysEventsSlot = 13,
    kXmlSlot = 14,
    kPsmSlot = 15,
    kPsmEventsSlot = 16,
    kGnssSlot = 17,
    kAtpSlot = 18,
    kSlots = 19,
};

enum Action : std::uint8_t {
    kNoAction = 0,
    kStarting = 1,
    kRunning = 2,
    kTerminate = 3,
    kClientDestroyed = 4,
};

using InitFn = void (*)(TarnStaticClient* client, int object, int instance);
using TerminateFn = int (*)(TarnStaticClient* client, int object, int instance);
using DestroyCallback = void (*)(Lwm2mCoreContext* context);

// The object layer calls `terminate` for each instance of the object and forgets them. While
// nobody is registered, `terminate` is called once, with instance -1.
using ObjectRemover = int (*)(TarnStaticClient* client, TerminateFn terminate, int object);
void register_object_remover(ObjectRemover remover);

// What one agent would overwrite for another if there were only one of it.
struct Scratch {
    std::int16_t last_result;
    char path_text[64];
    char address_text[64];
};
// The calling task's; all tasks without a record share one. Claims no record and never waits.
Scratch& scratch();

// For who must not claim a record. The index of the task, or `kTaskRecords`; never waits.
int peek_task_index(Task task = nullptr);
AgentId peek_agent_id(Task task = nullptr);
void* peek_handle(Task task, int slot);

}  // namespace lwm2m

// ---- Start and end

// Once, before any agent runs: the mutexes, the shared block, the table, and the task of `time.h`.
void brant_lwm2m_task_mutexes_init();
bool brant_lwm2m_task_table_init_pending();  // until the above has returned
// `TerminateTask`, and the record is free again. The client record is not freed here.
int brant_lwm2m_reset_task(lwm2m::Task task);
int TerminateTask(lwm2m::Task task);  // uses up the terminate functions; fails when there are none

// ---- Records

lwm2m::Task brant_lwm2m_task_self();           // the number 10 for a thread of another layer
int brant_lwm2m_task_index(lwm2m::Task task);  // `kTaskRecords`: none
brant_lwm2m_task_record* brant_lwm2m_task_get_record(lwm2m::Task task);
int brant_lwm2m_agent_is_running(int agent);  // 0: a live record has this id; else -1
int brant_lwm2m_running_agent_count();

// A task that is not live gets that of a live one with the same agent id, if there is one.
brant_lwm2m_client_record* brant_lwm2m_task_get_client(lwm2m::Task task);
int brant_lwm2m_task_set_client(lwm2m::Task task, brant_lwm2m_client_record* client);
brant_lwm2m_client_record* brant_lwm2m_agent_get_client(int agent);  // of the first live record
// An array for `m2mb_os_free`; null and 0 when no agent runs.
brant_lwm2m_client_record** brant_lwm2m_running_client_records(int* count);

// ---- Identity

lwm2m::AgentId getTaskLwm2mAgentId(lwm2m::Task task);
int brant_lwm2m_task_set_agent(lwm2m::Task task, int agent);
const char* brant_lwm2m_task_agent_name(lwm2m::Task task);
// The registering agent, which names the task's directory.
lwm2m::AgentId getTaskLwm2mAgentIdByName(lwm2m::Task task);
int setTaskLwm2mAgentIdByName(lwm2m::Task task, const char* name);

// Makes "lwm2m/ATT/", or "ATT/" without the prefix, the task's working directory. It is enough
// that the registering agent is known: a directory that cannot be made is only traced.
int brant_lwm2m_create_dir(lwm2m::Task task, bool with_prefix);
// A task that is not live gets that of a live one with the same agent id, if there is one.
const char* getTaskLwm2mPersistencePath(lwm2m::Task task);

// ---- Services

void* getTaskLwm2mHandle(lwm2m::Task task, int slot);
int setTaskLwm2mHandle(lwm2m::Task task, int slot, void* handle);
// A word for each slot, whose address a service gets as its user data.
void** getTaskLwm2mHandleData(lwm2m::Task task, int slot);
int setTaskLwm2mHandleData(lwm2m::Task task, int slot, void* data);
// The task whose word that is, or null. Claims no record and never waits.
lwm2m::Task brant_lwm2m_task_of_handle_data(const void* user_data);

// `out` gets the bytes and a terminator; fails when there are none or they do not fit.
int getTaskLwm2mNvData(lwm2m::Task task, char* out, std::size_t size);
int setTaskLwm2mNvData(lwm2m::Task task, const void* data, std::size_t length);
int getTaskLwm2mNvResult(lwm2m::Task task);  // -1 also without a record
int setTaskLwm2mNvResult(lwm2m::Task task, int result);

void brant_lwm2m_signal_all_tasks(std::uint32_t bits);  // in `kWakeSlot` of every agent

// ---- Actions

int setTaskLwm2mRequiredAction(lwm2m::Task task, int action);
int setTaskLwm2mCurrentAction(lwm2m::Task task, int action);
// `kRunning` without a record.
lwm2m::Action getTaskLwm2mRequiredAction(lwm2m::Task task);
lwm2m::Action getTaskLwm2mCurrentAction(lwm2m::Task task);
std::uint64_t getTaskLwm2mCurrentActionTime(lwm2m::Task task);  // of `Lwm2mCore_GetTickCountMs`

// ---- Data contexts and counters. A getter that returns its value gives 0 without a record.

int brant_lwm2m_task_cid(lwm2m::Task task);
int setTaskLwm2mCid(lwm2m::Task task, int cid);
int getTaskLwm2mCidNotify(lwm2m::Task task);
int setTaskLwm2mCidNotify(lwm2m::Task task, int flag);
int brant_lwm2m_mark_cid_up(int cid);  // raises that flag for every task on this context

int setTaskLwm2mPdpActivated(lwm2m::Task task, int cid, std::uint8_t status, std::uint64_t time_ms);
// `time_ms` may be null.
int getTaskLwm2mPdpActivated(lwm2m::Task task, int cid, std::uint8_t* status,
                             std::uint64_t* time_ms);

int getTaskLwm2mApnProfileFlag(lwm2m::Task task);                  // how many updates of the APN
int setTaskLwm2mApnProfileFlag(lwm2m::Task task, bool increment);  // false clears the count
int brant_lwm2m_task_poll_cycle();  // the calling task's counter, which then goes up
int getTaskLwm2mDeltaPending(lwm2m::Task task, std::uint8_t* out);
int setTaskLwm2mDeltaPending(lwm2m::Task task, std::uint8_t pending);

// ---- What the layers above leave here

lwm2m::StateMachine* brant_lwm2m_get_task_state_machine();
lwm2m::StateMachine* brant_lwm2m_get_agent_state_machine(int agent);
int brant_lwm2m_set_task_state_machine(lwm2m::StateMachine* machine);

int setDestroyCB(lwm2m::Task task, lwm2m::DestroyCallback callback);
lwm2m::DestroyCallback getTaskLwm2mRegistrationHook(lwm2m::Task task);  // what `setDestroyCB` set

// The first function for an object stays.
int addInitFn(lwm2m::Task task, lwm2m::InitFn function, int object);
int addTerminateFn(lwm2m::Task task, lwm2m::TerminateFn function, int object);
lwm2m::InitFn brant_lwm2m_get_init_fn(lwm2m::Task task, int object);
