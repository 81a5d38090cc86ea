// The AT parser: takes command lines from the module's ports and runs them command by command.
//
// There are five instances, 0 to 4, each at a port of its own. A command whose name is registered
// goes to the callback; every other one goes to the modem's parser, whose output is passed on:
//
//     m2mb_atp_register(parser, "+IFC", M2MB_ATP_WITHOUT_SIM, on_command, nullptr);
//     ... in a task of the command's own, after the event M2MB_ATP_COMMAND:
//     m2mb_atp_get_input_data(parser, instance, &input);
//     m2mb_atp_msgout(parser, instance, "+IFC: 0,0");
//     m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
//
// Every command ends with one `m2mb_atp_release`; until then the instance runs nothing else.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/m2mb/atp/profiles.h"

// Flags of a registered name
inline constexpr std::uint32_t M2MB_ATP_WITHOUT_PIN = 0x01;    // while the SIM waits for its PIN
inline constexpr std::uint32_t M2MB_ATP_WITHOUT_SIM = 0x02;    // while there is no SIM
inline constexpr std::uint32_t M2MB_ATP_HIDDEN = 0x80;         // not in the list of commands
inline constexpr std::uint32_t M2MB_ATP_EMPTY_VALUE = 0x0200;  // "=" alone, as for names with '#'

enum M2MB_ATP_EVENT : std::uint32_t {
    M2MB_ATP_COMMAND = 0,  // data: the instance, 16 bits of 32
    M2MB_ATP_DATA = 1,     // data: M2MB_ATP_DATA_T; input waits in `m2mb_atp_rx`
};
struct M2MB_ATP_DATA_T {
    std::uint16_t instance;
    std::uint8_t value;
    std::uint16_t value16;
    std::uint32_t value32;
};
static_assert(sizeof(M2MB_ATP_DATA_T) == 12);

// Runs in the parser's task: it must not wait. `data` is good during the call.
using M2MB_ATP_CALLBACK = void (*)(M2MB_ATP_T* handle, std::uint32_t event, std::uint32_t size,
                                   const void* data, void* user_data);

enum M2MB_ATP_TYPE : std::uint8_t {
    M2MB_ATP_SET = 0,
    M2MB_ATP_READ = 1,
    M2MB_ATP_TEST = 2,
    M2MB_ATP_EXECUTE = 3,
    M2MB_ATP_SET_EMPTY = 4,  // "=" alone
};

// The command that runs. Texts keep their quotes.
struct M2MB_ATP_PARAM_T {
    const char* command;  // upper case, with its sign: "+IFC"
    std::uint8_t type;    // M2MB_ATP_TYPE
    std::uint16_t length;
    const char* text;  // all that was typed behind "=", not terminated
    std::uint16_t count;
    char** parameters;  // at most 32
};
static_assert(sizeof(M2MB_ATP_PARAM_T) == 20 && offsetof(M2MB_ATP_PARAM_T, text) == 8);

// All calls below answer 1 for success and -1 for an argument that can never be right. There is one
// parser: what takes a handle accepts any, unless it says otherwise.

// Starts the parser, once; everybody gets its one handle. The first caller must give a callback.
int m2mb_atp_init(M2MB_ATP_T** out, M2MB_ATP_CALLBACK callback, void* user_data);
int m2mb_atp_deinit(M2MB_ATP_T* handle);        // in customer modules: the names stay registered
int m2mb_atp_get_atp_handle(M2MB_ATP_T** out);  // 0 before the start

// Names are compared without regard to case. 0: no callback; -1: the name is taken.
int m2mb_atp_register(M2MB_ATP_T* handle, const char* name, std::uint32_t flags,
                      M2MB_ATP_CALLBACK callback, void* user_data);
int m2mb_atp_deregister(M2MB_ATP_T* handle, const char* name);  // with the handle it came with

// Writes the registered names into the file "clac.txt", newest first. Each `m2mb_atp_deregister`
// does so, too.
void m2mb_atp_clac_list_init();

// ---- For the command that runs on the instance

// Its texts are good until the release.
int m2mb_atp_get_input_data(M2MB_ATP_T* handle, std::uint32_t instance, M2MB_ATP_PARAM_T** out);

// One line of the answer, without line ends. 0: the port has no room for it. One that is longer
// than what the port holds goes out in pieces, as the host reads them, and is cut off with 0 when
// the host reads nothing for a minute.
int m2mb_atp_msgout(M2MB_ATP_T* handle, std::uint32_t instance, const char* text);
// The same for a line that may hold any byte. Not in customer modules.
int m2mb_atp_msgout_bytes(std::uint32_t instance, const char* bytes, std::size_t size);

enum M2MB_ATP_RESULT : std::int32_t {
    M2MB_ATP_NO_RESULT = -1,  // with the code -1 the line goes on, else it ends here
    M2MB_ATP_OK = 0,          // the next command of the line runs
    M2MB_ATP_ERROR = 1,
    M2MB_ATP_CME_ERROR = 2,  // with a code, as +CMEE says
    M2MB_ATP_CMS_ERROR = 3,
};
// `text`, of at most 60 characters, stands in place of the code's own. 0: no command runs.
int m2mb_atp_release(M2MB_ATP_T* handle, std::uint32_t instance, std::int32_t result,
                     std::int32_t code, const char* text = nullptr);

enum M2MB_ATP_INPUT_MODE : std::uint32_t {
    M2MB_ATP_INPUT_LINES = 0,
    M2MB_ATP_INPUT_PROMPT = 1,  // shows "> "; input comes as M2MB_ATP_DATA, here and below
    M2MB_ATP_INPUT_PROMPT_TOO = 2,
    M2MB_ATP_INPUT_SCRIPT = 3,  // shows ">>> " and changes nothing else
    M2MB_ATP_INPUT_ONLINE = 4,  // shows "CONNECT"
    M2MB_ATP_INPUT_ONLINE_QUIET = 5,
};
int m2mb_atp_change_input_mode(M2MB_ATP_T* handle, std::uint32_t instance, std::uint32_t mode);

// The number of bytes moved. With a null buffer and size -1: how many wait, or have room. A channel
// of the multiplexer does not tell how many wait, and answers a negative number. In a customer
// module `m2mb_atp_rx` answers -1 once the command's host has gone, except behind ">>> ". The room
// for the command's result stays free: wait for no more than 1791 bytes at once, which is all that
// a channel has.
int m2mb_atp_rx(M2MB_ATP_T* handle, std::uint32_t instance, void* buffer, std::int32_t size);
int m2mb_atp_tx(M2MB_ATP_T* handle, std::uint32_t instance, const void* buffer, std::int32_t size);

// ---- At any time

// A line that nobody asked for. It waits until no command is typed or run; with `not_online` 1 it
// is dropped while the instance is in data mode. 0: too many wait, as where a host has been off for
// long. The other ports show what was for all, so it is not to be repeated. A serial port shows
// 7,900 bytes of a line, an AT interface 3,800 and a channel of the multiplexer 1,700: the rest is
// cut off.
int m2mb_atp_unsolicited_instance(M2MB_ATP_T* handle, std::uint32_t instance, const char* text,
                                  std::uint32_t not_online);
int m2mb_atp_unsolicited_broadcast(M2MB_ATP_T* handle, const char* text, std::uint32_t not_online);
// One that takes a place only while fewer than `most` lines wait for its port. Not in customer
// modules.
inline constexpr std::uint32_t M2MB_ATP_ALL_INSTANCES = UINT32_MAX;
int m2mb_atp_unsolicited_limited(std::uint32_t instance, const char* text, std::uint32_t not_online,
                                 std::uint32_t most);
// For all instances, a line that says all when it comes once: no port has it waiting twice. These
// are counted apart from all others, and a thousand may wait. Not in customer modules.
void m2mb_atp_unsolicited_once(const char* text);

// Sends "AT", the text and a carriage return to the modem; without a text, the instance's line. The
// modem also ends the command that the caller runs there. 0: it did not take all of it, or is not
// ready to set a bit rate (+IPR), or it was a customer module's while somebody else's command runs
// there.
int m2mb_atp_forward_parser(M2MB_ATP_T* handle, std::uint32_t instance, const char* text);
// Whether the host has a line there that has not ended. Not in customer modules.
bool m2mb_atp_runs_line(std::uint32_t instance);
// How often the instance has lost its host: it has hung up, or another port has the instance.
// Nobody waits for an answer that was begun before. Not in customer modules.
std::uint32_t m2mb_atp_hang_ups(std::uint32_t instance);

// Settings by the beginning of `text`: "E?" and "+CMEE?" store a value, "E0", "E1", "&K0" and "&K1"
// to "&K3" set one. 0: refused; -1: none of these.
int m2mb_atp_at_command_conf(M2MB_ATP_T* handle, std::uint32_t instance, const char* text,
                             std::uint32_t count, std::int32_t* value);
int m2mb_atp_set_flow_ctrl(M2MB_ATP_T* handle, std::uint32_t instance, std::uint32_t enable);
int m2mb_atp_get_flow_ctrl(M2MB_ATP_T* handle, std::uint32_t instance, std::uint8_t* enabled);

// ---- Ports (`m2m/m2mb/vsd`)

// As the port configuration has them; either may be null.
int m2mb_atp_get_port_map(M2MB_ATP_T* handle, std::uint32_t instance, std::uint32_t* user_port,
                          std::uint32_t* lower_port);
std::uint32_t m2mb_atp_get_user_port(std::uint32_t instance);  // 0: no such instance
// Start the instance anew at that user port, with or without a lower one. A command that still runs
// ends unheard, and so does data mode. 1: attached.
int activate_instance_port(std::uint32_t instance, std::uint32_t user_port,
                           std::uint32_t lower_port);
int deactivate_instance_port(std::uint32_t instance, std::uint32_t user_port);
// The same for one that only visits another port: it keeps the settings that it has.
int move_instance(std::uint32_t instance, std::uint32_t lower_port);
// The instance is back at the port where the command that still runs was begun: the result is heard
// there.
void resume_instance(std::uint32_t instance);

// ---- For the main task

// Joins the instances to the modem's parser. Until then only registered names are known.
void m2mb_extatp_start(M2MB_ATP_T* handle);

// Called in the parser's task for each command of a line.
void m2mb_atp_register_activity(void (*command_came)());
