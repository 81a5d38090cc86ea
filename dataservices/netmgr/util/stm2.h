// State machines from tables. A machine is constant data and an array of instances; a state may
// have a child machine, whose instance of the same index is active while that state is and sees
// each input first. Nothing is locked here: all inputs of a machine come from one thread.
#pragma once

#include <cstdint>

enum stm2_result : int {
    kStmOk = 0,
    kStmBusy = -1,  // called from one of the instance's own functions
    kStmNoInstance = -2,
    kStmNotProcessed = -3,
    kStmInactive = -4,
    kStmBadState = -5,
};

inline constexpr int kStmSameState = -1;
inline constexpr int kStmDeactivated = -2;
inline constexpr int kStmNoInput = -1;

enum stm2_debug_kind : int {
    kStmMachineEntry = 0,
    kStmStateEntry = 1,
    kStmMachineExit = 2,
    kStmStateExit = 3,
    kStmBeforeTransition = 4,  // the value is the current state
    kStmAfterTransition = 5,   // the value is what the function returned
};

struct stm2_instance;

// Returns the next state, `kStmSameState` or `kStmDeactivated`.
using stm2_transition = int (*)(stm2_instance* sm, void* payload);

// Every function of the tables may be null.
struct stm2_state {
    const char* name;
    void (*entry)(stm2_instance* sm, int previous_state, void* payload) = nullptr;
    void (*exit)(stm2_instance* sm, int next_state, void* payload) = nullptr;
    stm2_instance* child = nullptr;  // the child machine's instances
};

struct stm2_input {
    const char* name;
    int value;
};

struct stm2_machine {
    unsigned instance_count;
    int state_count;
    const stm2_state* states;
    int input_count;
    const stm2_input* inputs;
    const stm2_transition* transitions;  // a row of `input_count` for each state
    void (*entry)(stm2_instance* sm, void* payload) = nullptr;
    void (*exit)(stm2_instance* sm, void* payload) = nullptr;
    void (*error)(stm2_result code, const char* file, unsigned line, stm2_instance* sm) = nullptr;
    void (*debug)(stm2_debug_kind kind, stm2_instance* sm, int value, void* payload) = nullptr;
    int initial_state = 0;
};

struct stm2_instance_const {
    const stm2_machine* const_data;
    const char* name;
    std::uint32_t identifier;
    unsigned index;
};

struct stm2_instance {
    const stm2_instance_const* pi_const_data = nullptr;
    int state = kStmDeactivated;
    int input_index = kStmNoInput;
    std::uint32_t tag = 0;
    bool propagate = false;
    bool busy = false;
    std::uint32_t user[2] = {};
};

// An instance without its constant data is fatal in every call.

stm2_result stm2_instance_init(stm2_instance* instances, unsigned index, void* payload);
stm2_result stm2_instance_exit(stm2_instance* instances, unsigned index, void* payload);
stm2_result stm2_process_input(std::uint32_t tag, stm2_instance* instances, unsigned index,
                               int input, void* payload);

// For a child's transition function: the parent gets this input too.
void stm2_propagate_input(stm2_instance* sm, bool propagate);

const char* stm2_get_name(const stm2_instance* sm);
std::uint32_t stm2_get_identifier(const stm2_instance* sm);
unsigned stm2_get_instance_count(const stm2_instance* sm);
unsigned stm2_get_instance(const stm2_instance* sm);
int stm2_get_state(const stm2_instance* sm);
int stm2_get_state_count(const stm2_instance* sm);
// `kStmSameState` names the current one in these two.
const char* stm2_get_state_name(const stm2_instance* sm, int state);
stm2_instance* stm2_get_state_child(const stm2_instance* sm, int state);
int stm2_get_input(const stm2_instance* sm);
const char* stm2_get_input_name(const stm2_instance* sm);
std::uint32_t stm2_get_tag(const stm2_instance* sm);
std::uint32_t stm2_get_user_word(const stm2_instance* sm, unsigned which);  // 0 or 1
void stm2_set_user_word(stm2_instance* sm, unsigned which, std::uint32_t value);

const char* stm2_get_error_string(int code);

// For a machine's own functions: stops the system over a missing pointer.
#define STM2_REQUIRE(pointer) \
    if ((pointer) == nullptr) \
    stm2_fatal("%s, %d - Fatal Error: '" #pointer " == NULL'", __FILE_NAME__, __LINE__)
[[noreturn]] void stm2_fatal(const char* format, const char* file, int line);
