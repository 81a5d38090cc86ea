// What the files of the daemon know of each other.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/mutexes.h"
#include "core/mproc/pcx/lasting.h"
#include "core/services/msg/msg.h"
#include "dataservices/netmgr/atfwd/atfwd.h"
#include "platform/modem/idl/at.h"

namespace atfwd {

inline constexpr std::size_t kMostNames = 20;  // of one call
inline constexpr std::size_t kLongestName = 20;
inline constexpr std::size_t kShortParameters = 100, kLongParameters = 1500;

// How the daemon's own steps end.
enum Outcome : int {
    kDone = 0,
    kBadName = -22,
    kEmptyList = -30,
    kMissingArgument = -51,
    kMissingPayload = -53,
    kListFull = -60,
    kUnknownType = -80,
    kUnknownCall = -82,
    kNoMemory = 196,
    kTooManyNames = 202,
    kBadInput = 205,
    kModemFailed = 233,
    kTimerFailed = 234,
    kNotNow = 235,  // the modem may agree later
};

struct Handler {
    atfwd_handler function;
    std::uint32_t module;  // 0: the firmware's
};

bool same_name(std::string_view a, std::string_view b);

// ---- daemon.cpp

extern kron_mutex_t mutex;  // of the names, the queue, the waiting command and the flags

inline constexpr std::string_view kReset = "+CFUN", kPowerDown = "$DVPWRDN";

// ---- names.cpp. The first four are for any task.

bool has_ever_registered();
// `spelling` gets the name as it was registered, with its NUL: hosts write it as they like.
bool find_handler(std::string_view name, Handler* out, char* spelling = nullptr);
void orphan_names_of(std::uint32_t module);
void note_modem_gone();  // it forgets all names

Outcome register_names(const atfwd_cmd& command, std::uint32_t at_handle);
Outcome deregister_names(const atfwd_cmd& command);
void register_all_again();  // with a modem that has started anew
void deregister_orphans();

// ---- modem.cpp

using Names = std::span<const std::string_view>;

void open_client(const pcx::LastingOwner& owner);
Outcome ask_to_register(Names names, bool wants_extended);
// Until the modem agrees, or for a key that is forgotten. A modem that starts anew has none.
inline constexpr std::uint32_t kBuiltInNames = 0;
void insist_on(Names names, bool wants_extended, std::uint32_t key);
bool is_insisted_on(std::uint32_t key);
void forget_names(std::uint32_t key);
Outcome ask_to_deregister(Names names);

Outcome send_record(std::uint32_t at_handle, std::uint32_t result, at_part part);  // without text
// Frames the text, which may be null. `is_whole` tells that one record has held it.
Outcome send_response(std::uint32_t at_handle, std::uint32_t result, const char* text,
                      bool* is_whole);
Outcome send_urc(const char* name, const char* text);

// ---- modules.cpp

extern const kron_dxi_handler dxi_handler;

bool takes_extended(std::uint32_t module);
// `parameters` lies in a buffer of `kLongParameters` with zeros behind it; a notice has none.
// False: there is no room for them in the module.
bool call(const Handler& handler, atfwd_kind kind, const char* name,
          std::span<const char> parameters, std::uint32_t operation, std::uint32_t last);

}  // namespace atfwd
