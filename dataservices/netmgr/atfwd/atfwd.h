// AT commands that the modem's parser hands over: their names are registered here, their handlers
// are called in the daemon's task, and their answers go back to the port that asked.
//
//     daemon.cpp     the task, its queue, and the command that waits for its answer
//     names.cpp      who has registered what
//     modem.cpp      the messages of the modem's service
//     modules.cpp    requests of customer modules, and calls of their handlers
//
// Any task may call once the daemon has started. A call only queues, and copies its texts.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/ids.h"
#include "core/services/utils/queue.h"

enum atfwd_kind : std::uint32_t { kAtfwdNotice = 0, kAtfwdCommand = 1 };

enum atfwd_operation : std::uint32_t {
    kAtfwdNoOperation = 0,
    kAtfwdRefused = 1,  // with kAtfwdNotice
    kAtfwdNameOnly = 1,
    kAtfwdRead = 5,
    kAtfwdTest = 7,
    kAtfwdSet = 11,
};

// kind     parameters  operation     last
// command  given       the host's    the modem's port, 6 to 11; it waits for `atfwd_send_resp`
// command  null        none          the number of names that are registered now, `name` the last
// notice   null        none          `name` is deregistered
// notice   null        refused       the registration of `name` has failed
//
// Each parameter has a zero byte behind it, also one that is left out, and zeros fill the buffer:
// 1500 bytes for the firmware, at least 100 for a customer module. The texts last for the call.
// A customer module whose region has no room for the name of a notice gets null.
using atfwd_handler = void (*)(std::uint32_t kind, const char* name, const char* parameters,
                               std::uint32_t operation, std::uint32_t last);

enum atfwd_result : int {
    kAtfwdOk = 0,
    kAtfwdNothingRegistered = -1,
    kAtfwdBadArgument = -2,
    kAtfwdNoMemory = -3,
    kAtfwdNotRegistered = -7,
    kAtfwdNothingWaits = -8,
};

// Up to 20 names of up to 20 characters, joined by ";". Case does not count. A name is the
// firmware's or one customer module's, and only they can deregister it or answer for it.
int atfwd_reg_cmd(const char* names, atfwd_handler handler);
int atfwd_dereg_cmd(const char* names);
// Whether the modem hands that name over now. One that starts, or starts anew, answers it with
// ERROR until it has agreed to the registration.
bool atfwd_is_handed_over(const char* name);

inline constexpr std::uint32_t kAtfwdError = 0, kAtfwdSuccess = 1;
// Ends the oldest command of that name that has no answer yet. `text` may be null.
int atfwd_send_resp(const char* name, const char* text, std::uint32_t result);
int atfwd_send_urc(const char* name, const char* text);  // "NAME:TEXT" on every port

// ---- Customer modules have those four calls. Before it registers, a module offers a region of
// type `net::kRegionAtForwarding` under this handle; one of less than 1521 bytes gets no more than
// 99 bytes of parameters.

inline constexpr std::uint32_t kAtfwdRegionHandle = 0;

enum : std::uint32_t {
    kDxiAtfwdRegister = dxi::kAtForwardingIds.first,
    kDxiAtfwdDeregister,
    kDxiAtfwdSendResponse,
    kDxiAtfwdSendUrc,
};

// ---- For the serial bridge; at any time

// Called when the OK of a set command +IPR has gone to the modem.
void atfwd_reg_baud_rate_cb(void (*callback)(std::uint32_t value), std::uint32_t value);
// Called once, when names can be registered: at once if that is so already.
void atfwd_reg_service_ready_cb(void (*callback)());

// ---- For the table of the platform's own commands, which lies above this layer

enum atfwd_cmd_type : std::uint8_t {
    kAtfwdRegister = 0,
    kAtfwdDeregister = 1,
    kAtfwdResponse = 2,
    kAtfwdUrc = 3,
    kAtfwdTimeOut = 4,
    kAtfwdDispatch = 6,
    kAtfwdLwm2mEvent = 7,
    kAtfwdObjectChanges = 8,
};

// Of a deferred call. It and its texts, which may be null, are blocks of the default heap.
struct atfwd_payload {
    std::uint32_t kind;
    char* name;
    char* parameters;
    std::uint32_t operation;
    std::uint32_t last;
};

struct atfwd_cmd {  // a zeroed block of the default heap
    q_link_type link;
    atfwd_cmd_type type;
    bool is_orphan;  // its module has ended
    char* name;
    atfwd_handler handler;
    std::uint32_t result;
    char* text;
    atfwd_payload* payload;
    std::uint32_t module;  // who has posted it; 0: the firmware
    std::uint32_t serial;  // of the forwarded command that it answers
};
static_assert(sizeof(atfwd_cmd) == 36);

void atfwd_cmdq_put_cmd(atfwd_cmd* command);  // takes it over, with all that it points to
void atfwd_signal_daemon();

// Set before the daemon starts; null ones are skipped. They answer 0 or 1 for success.
struct atfwd_table {
    using Step = int (*)(const atfwd_payload& payload);

    void (*at_handler_start)();    // when the modem's service has come up
    Step at_handler_dispatch;      // kAtfwdDispatch
    Step lwm2m_at_event_urc;       // kAtfwdLwm2mEvent with kind 10 or 11
    Step lwm2m_at_req_urc;         // with another kind
    Step lwm2m_at_objchanges_urc;  // kAtfwdObjectChanges
};
extern atfwd_table atfwd_handler_table;

[[noreturn]] void atfwd_daemon();  // start-up row
