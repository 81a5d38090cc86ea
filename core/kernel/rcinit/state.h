// The state of start-up, shared by the files of this folder and read after a crash.
#pragma once

#include <cstdint>

#include "core/debugtools/err.h"
#include "core/kernel/rcinit/rcevt.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/kernel/signals.h"

#define RCINIT_FATAL(p1, p2, p3) ERR_FATAL(__FILE_NAME__, __LINE__, p1, p2, p3)

namespace rcinit {

enum class Phase : std::uint32_t {
    kEntered = 1,
    kPolicy = 2,
    kStackSizing = 3,
    kStackAllocation = 4,
    kStackAssignment = 5,
    kFunctions = 6,
    kTasks = 7,
    kWaiting = 8,
    kReleasing = 9,
    kShutdownWait = 10,
    kTerminating = 11,
    kTerminated = 254,
    kStarted = 255,
};

// Bits of the signals below.
inline constexpr std::uint32_t kWork = 1;    // worker: run the group's functions
inline constexpr std::uint32_t kWorked = 2;  // worker: done
inline constexpr std::uint32_t kTaskReady = 4;

// Signalled when the group has started, and again when it has ended. Its termination callbacks
// stand under the same name.
inline constexpr const char* kGroupNames[kRcinitGroups] = {
    "rci:group_0", "rci:group_1", "rci:group_2", "rci:group_3",
    "rci:group_4", "rci:group_5", "rci:group_6", "rci:group_7"};
inline constexpr std::uint32_t kGroupEnded = 2;

inline constexpr std::uintptr_t kNoEntry = 1;  // in a task's context: it runs none

struct StackBlock {
    void* block;
    std::uint8_t* start;  // on an 8-byte boundary
};

struct State {
    rcinit_table table;
    rcinit_setting_reader settings;
    std::uint32_t policy;  // its number: the place in the table
    bool policy_switched;
    const rcinit_group* groups;  // of the policy
    unsigned group = kRcinitGroups;
    Phase phase;
    const rcinit_info* function;  // that runs now

    StackBlock stacks[kRcinitGroups];
    std::uint32_t stack_bytes;  // of all groups so far

    int task_key = -1;                       // thread-local: the task's row
    rcevt_event* define;                     // "rci:define": a task is ready
    rcevt_event* release;                    // "rci:defack": a group's tasks may go on
    rcevt_event* milestones[kRcinitGroups];  // by `kGroupNames`
    kron_signal_t worker;
    kron_signal_t started_task;  // of `rcinit_start_task`
};
extern State state;

// The row must exist.
const rcinit_info& row(const char* name);

// "rcinit: group 0: dsr (00006ba2) starts"
void log_row(const rcinit_info& info, const char* what);

// Creates a thread with the priority and stack size of a task's row.
int create_thread(kron_thread_t* out, const rcinit_info& task, const char* name,
                  void (*entry)(void* argument), void* argument);

// The rows of a group, for range loops.
struct Rows {
    struct End {};
    struct Iterator {
        rcinit_group at;
        const rcinit_info& operator*() const { return **at; }
        Iterator& operator++() { return ++at, *this; }
        bool operator!=(End) const { return at != nullptr && *at != nullptr; }
    };
    rcinit_group list;
    Iterator begin() const { return {list}; }
    End end() const { return {}; }
};

void run_worker(void*);     // the thread `rcinit_worker`
void start_groups();        // phases 2 to 9, eight times
void read_term_settings();  // phase 1
void end_groups();          // phase 11

}  // namespace rcinit
