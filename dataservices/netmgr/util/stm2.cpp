#include "dataservices/netmgr/util/stm2.h"

#include <cstdio>

#include "core/kernel/threads.h"
#include "core/services/msg/msg.h"

namespace {

const stm2_machine& machine_of(const stm2_instance* sm) {
    STM2_REQUIRE(sm);
    STM2_REQUIRE(sm->pi_const_data);
    STM2_REQUIRE(sm->pi_const_data->const_data);
    return *sm->pi_const_data->const_data;
}

template <class Instance>
Instance& checked(Instance* sm) {
    machine_of(sm);
    return *sm;
}

stm2_result report(stm2_instance* sm, stm2_result code, unsigned line = __builtin_LINE()) {
    if (const auto error = machine_of(sm).error) {
        error(code, __FILE_NAME__, line, sm);
    } else {
        MSG(kMsgError, "NULL error function pointer");
    }
    return code;
}

void debug(stm2_debug_kind kind, stm2_instance* sm, int value, void* payload) {
    if (const auto tell = machine_of(sm).debug) tell(kind, sm, value, payload);
}

void enter_machine(stm2_instance* sm, void* payload) {
    debug(kStmMachineEntry, sm, kStmDeactivated, payload);
    if (const auto entry = machine_of(sm).entry) entry(sm, payload);
}

void exit_machine(stm2_instance* sm, void* payload) {
    debug(kStmMachineExit, sm, kStmDeactivated, payload);
    if (const auto exit = machine_of(sm).exit) exit(sm, payload);
}

// Enters the state, then activates its child.
stm2_result enter_state(stm2_instance* sm, int state, void* payload) {
    const stm2_state& row = machine_of(sm).states[state];
    const int previous = sm->state;
    sm->state = state;
    debug(kStmStateEntry, sm, previous, payload);
    if (row.entry != nullptr) row.entry(sm, previous, payload);
    if (row.child == nullptr) return kStmOk;
    return stm2_instance_init(row.child, stm2_get_instance(sm), payload);
}

void exit_state(stm2_instance* sm, int next, void* payload) {
    debug(kStmStateExit, sm, next, payload);
    if (const auto exit = machine_of(sm).states[sm->state].exit) exit(sm, next, payload);
}

void deactivate(stm2_instance* sm, void* payload) {
    exit_state(sm, kStmDeactivated, payload);
    sm->state = kStmDeactivated;
    exit_machine(sm, payload);
}

stm2_result change_state(stm2_instance* sm, int next, void* payload) {
    if (stm2_instance* child = machine_of(sm).states[sm->state].child) {
        const stm2_result result = stm2_instance_exit(child, stm2_get_instance(sm), payload);
        if (result != kStmOk) return report(sm, result);
    }
    if (next == kStmDeactivated) {
        deactivate(sm, payload);
        return kStmOk;
    }
    exit_state(sm, next, payload);
    const stm2_result result = enter_state(sm, next, payload);
    return result == kStmOk ? kStmOk : report(sm, result);
}

stm2_result activate(stm2_instance* sm, void* payload) {
    sm->input_index = kStmNoInput;
    sm->tag = 0;
    enter_machine(sm, payload);
    const stm2_result result = enter_state(sm, machine_of(sm).initial_state, payload);
    if (result == kStmOk) return kStmOk;
    deactivate(sm, payload);
    return report(sm, result);
}

// `otherwise` is the result when the current state has no function for the input.
stm2_result run_transition(std::uint32_t tag, stm2_instance* sm, int input, void* payload,
                           stm2_result otherwise) {
    const stm2_machine& machine = machine_of(sm);
    int index = 0;
    while (index < machine.input_count && machine.inputs[index].value != input) ++index;
    if (index == machine.input_count) return otherwise;
    const stm2_transition transition = machine.transitions[sm->state * machine.input_count + index];
    if (transition == nullptr) return otherwise;

    sm->input_index = index;
    sm->tag = tag;
    debug(kStmBeforeTransition, sm, sm->state, payload);
    const int next = transition(sm, payload);
    debug(kStmAfterTransition, sm, next, payload);

    if (next == kStmSameState || next == sm->state) return kStmOk;
    if (next < kStmDeactivated || next >= machine.state_count) return report(sm, kStmBadState);
    return change_state(sm, next, payload);
}

stm2_result process(std::uint32_t tag, stm2_instance* sm, int input, void* payload) {
    if (sm->state == kStmDeactivated) return report(sm, kStmInactive);
    sm->propagate = false;
    stm2_result result = kStmNotProcessed;
    if (stm2_instance* children = machine_of(sm).states[sm->state].child) {
        const unsigned index = stm2_get_instance(sm);
        result = stm2_process_input(tag, children, index, input, payload);
        if (result == kStmOk && !children[index].propagate) return kStmOk;
    }
    if (result != kStmOk && result != kStmNotProcessed && result != kStmInactive) {
        return report(sm, result);
    }
    return run_transition(tag, sm, input, payload, result);
}

// Runs `work` on that instance, which is busy meanwhile.
template <class Work>
stm2_result with_instance(stm2_instance* instances, unsigned index, Work work) {
    if (index >= machine_of(instances).instance_count) return report(instances, kStmNoInstance);
    stm2_instance* sm = &checked(instances + index);
    if (sm->busy) return report(sm, kStmBusy);
    sm->busy = true;
    const stm2_result result = work(sm);
    sm->busy = false;
    return result;
}

const stm2_state* state_row(const stm2_instance* sm, int state) {
    const stm2_machine& machine = machine_of(sm);
    if (state == kStmSameState) state = sm->state;
    return state >= 0 && state < machine.state_count ? &machine.states[state] : nullptr;
}

}  // namespace

stm2_result stm2_instance_init(stm2_instance* instances, unsigned index, void* payload) {
    return with_instance(instances, index, [=](stm2_instance* sm) {
        return sm->state == kStmDeactivated ? activate(sm, payload) : kStmOk;
    });
}

stm2_result stm2_instance_exit(stm2_instance* instances, unsigned index, void* payload) {
    return with_instance(instances, index, [=](stm2_instance* sm) {
        return sm->state == kStmDeactivated ? kStmOk : change_state(sm, kStmDeactivated, payload);
    });
}

stm2_result stm2_process_input(std::uint32_t tag, stm2_instance* instances, unsigned index,
                               int input, void* payload) {
    return with_instance(instances, index,
                         [=](stm2_instance* sm) { return process(tag, sm, input, payload); });
}

void stm2_propagate_input(stm2_instance* sm, bool propagate) { checked(sm).propagate = propagate; }

const char* stm2_get_name(const stm2_instance* sm) { return checked(sm).pi_const_data->name; }

std::uint32_t stm2_get_identifier(const stm2_instance* sm) {
    return checked(sm).pi_const_data->identifier;
}

unsigned stm2_get_instance_count(const stm2_instance* sm) { return machine_of(sm).instance_count; }

unsigned stm2_get_instance(const stm2_instance* sm) { return checked(sm).pi_const_data->index; }

int stm2_get_state(const stm2_instance* sm) { return checked(sm).state; }

int stm2_get_state_count(const stm2_instance* sm) { return machine_of(sm).state_count; }

const char* stm2_get_state_name(const stm2_instance* sm, int state) {
    if (const stm2_state* row = state_row(sm, state)) return row->name;
    return (state == kStmSameState ? sm->state : state) == kStmDeactivated ? "DEACTIVATED"
                                                                           : "Invalid State";
}

stm2_instance* stm2_get_state_child(const stm2_instance* sm, int state) {
    const stm2_state* row = state_row(sm, state);
    return row == nullptr || row->child == nullptr ? nullptr : row->child + stm2_get_instance(sm);
}

int stm2_get_input(const stm2_instance* sm) {
    const int index = checked(sm).input_index;
    return index == kStmNoInput ? kStmNoInput : machine_of(sm).inputs[index].value;
}

const char* stm2_get_input_name(const stm2_instance* sm) {
    const int index = checked(sm).input_index;
    return index == kStmNoInput ? "No Input Received" : machine_of(sm).inputs[index].name;
}

std::uint32_t stm2_get_tag(const stm2_instance* sm) { return checked(sm).tag; }

std::uint32_t stm2_get_user_word(const stm2_instance* sm, unsigned which) {
    return checked(sm).user[which != 0];
}

void stm2_set_user_word(stm2_instance* sm, unsigned which, std::uint32_t value) {
    checked(sm).user[which != 0] = value;
}

const char* stm2_get_error_string(int code) {
    switch (code) {
        case kStmOk:
            return "General Success/Input Processed";
        case kStmBusy:
            return "State Machine Busy";
        case kStmNoInstance:
            return "Nonexistent Instance";
        case kStmNotProcessed:
            return "Input Not Processed";
        case kStmInactive:
            return "State Machine Inactive";
        case kStmBadState:
            return "Invalid State Returned from Transition Function";
        default:
            return "Unknown error code";
    }
}

void stm2_fatal(const char* format, const char* file, int line) {
    static char text[96];
    std::snprintf(text, sizeof text, format, file, line);
    kron_abort_entry(text);
}
