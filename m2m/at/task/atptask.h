// AT groups: the commands of one group run one after another in a task of its own, so a slow one
// holds up nobody else's port. `easy_at.h` makes a group from a table.
//
//     atptask_ctx* group = nullptr;
//     if (atptask_init(&group) == 1) {
//         atptask_cmd_register(parser, "+IFC", M2MB_ATP_WITHOUT_SIM, on_ifc, nullptr, group);
//     }
//
// A handler reads its command with `m2mb_atp_get_input_data` and ends it with `m2mb_atp_release`.
#pragma once

#include <cstdint>
#include <string_view>

#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/os/os.h"

struct atptask_ctx {
    M2MB_OS_TASK_T* thread;
    M2MB_OS_Q_T* queue;
};

using atptask_command = void (*)(M2MB_ATP_T* parser, std::uint16_t instance);
// For M2MB_ATP_DATA; the last two are its `value` and `value32`.
using atptask_delegation = void (*)(M2MB_ATP_T* parser, std::uint16_t instance, std::uint8_t value,
                                    std::uint32_t value32);

// 0 for the priority or the stack's size: the usual ones. 1, or 0 without memory.
int atptask_init(atptask_ctx** out, std::uint32_t priority = 0, std::uint32_t stack_size = 0);
// For a group without registered names.
int atptask_deinit(atptask_ctx* group);

// As `m2mb_atp_register`: 1, or -1 when the name is taken. `delegation` may be null.
int atptask_cmd_register(M2MB_ATP_T* parser, const char* name, std::uint32_t flags,
                         atptask_command command, atptask_delegation delegation,
                         const atptask_ctx* group);

// One line of a command's answer, which may hold any byte. Waits while the port has no room. False:
// the host has not read for a minute, or there is no port.
[[nodiscard]] bool atptask_say(std::uint16_t instance, std::string_view line);

// Work for a group's task that no command starts. It must live on.
struct atptask_job {
    void (*run)();
    bool is_queued = false;
};
// Does not wait: for timers and drivers. A job that is queued already runs once.
void atptask_post(const atptask_ctx* group, atptask_job* job);
