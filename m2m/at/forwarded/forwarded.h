// The platform's own commands. The modem's parser hands them to the daemon `atfwd`, and their
// handlers run in its task.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "dataservices/netmgr/atfwd/atfwd.h"

// Failures of a command. The host reads ERROR for each.
enum at_handler_error : int {
    kAtHandlerFailed = -20,
    kAtHandlerNoName = -30,
    kAtHandlerBadList = -50,
    kAtHandlerNoMemory = -60,
    kAtHandlerUnknown = -70,
    kAtHandlerBadForm = -80,
};

// As the host has typed them, with their quotes. None is empty, and each is terminated.
struct at_handler_params {
    static constexpr std::uint16_t kMost = 12;

    std::string_view operator[](std::uint16_t index) const {
        return index < count ? texts[index] : "";
    }

    const char* texts[kMost];
    std::uint16_t count;
};

// With 0 or 1 it has answered the host. For any other result the dispatcher answers ERROR.
using at_handler = int (*)(const char* name, const at_handler_params& parameters);

struct at_handler_cmd {
    const char* name;
    at_handler test, set, execute, read;  // null: the command has no such form
};
static_assert(sizeof(at_handler_cmd) == 20);

struct at_handler_cmd_list {
    at_handler_cmd_list* next;
    std::uint16_t count;
    const at_handler_cmd* rows;
};

extern std::span<const at_handler_cmd> at_handler_built_in;  // set before the daemon starts

// Before the start: takes the node over and clears `*node`. False for one without rows.
bool cmd_list_extend(at_handler_cmd_list** node);

// ---- For `atfwd_handler_table`

void at_handler_start();
int at_handler_dispatch(const atfwd_payload& command);

// ---- For handlers

// Queues a call for the daemon's task, and takes the record's texts over. 0 or -60.
int at_handler_post(atfwd_cmd_type event, const atfwd_payload& record);
int at_handler_ok(const char* name, const char* text = nullptr);  // answers the host; 0
