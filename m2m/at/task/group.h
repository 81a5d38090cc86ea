// What both kinds of groups share: a task with a queue, and the road from the parser's task to it.
#pragma once

#include <cstdint>

#include "m2m/at/task/atptask.h"
#include "m2m/at/task/easy_at.h"

namespace at_group {

// A registered name. The parser hands it back with each event.
struct Command {
    const char* name;  // it must live on
    atptask_ctx group;
    atptask_command command;
    atptask_delegation delegation;       // of a plain group
    easy_at_delegation easy_delegation;  // of a table's
    easy_at_ctx* table;                  // null: a plain group
};

struct Message {
    M2MB_ATP_T* parser;
    std::uint8_t event;
    std::uint16_t size;
    void* data;  // the message's own copy
    union {
        const Command* command;
        atptask_job* job;  // for `kJob`
    };
};
inline constexpr std::uint8_t kJob = 0xFF;  // an event that the parser does not have
static_assert(sizeof(Message) == 16);

struct Setup {
    const char* name;  // of the task; it must live on
    std::uint32_t messages;
    std::uint32_t priority = 0;  // 0: the usual, also for the stack
    std::uint32_t stack_size = 0;
};

// Null, or what has found no memory, for the caller's log: "ATPTASK : %s failed; error %d".
const char* create(const Setup& setup, atptask_ctx** out);

// Gives `command` to the parser, which keeps a copy in the heap. As `m2mb_atp_register`.
int add(M2MB_ATP_T* parser, std::uint32_t flags, const Command& command);

}  // namespace at_group
