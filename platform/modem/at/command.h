// What a command of a line looks like to the function that runs it.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/modem/idl/at.h"

namespace modem {

struct Result {
    enum Kind : std::uint8_t {
        kOk,
        kError,
        kCme,    // an equipment error, shown as +CMEE says
        kCms,    // an error of the short messages
        kLater,  // the terminal gets the result from somebody else
    };
    Kind kind = kOk;
    std::uint16_t code = 0;
};

inline constexpr Result kOk{Result::kOk}, kError{Result::kError}, kLater{Result::kLater};
constexpr Result cme(std::uint16_t code) { return {Result::kCme, code}; }
constexpr Result cms(std::uint16_t code) { return {Result::kCms, code}; }

enum CmeError : std::uint16_t {
    kNotAllowed = 3,
    kNotSupported = 4,
    kNoSim = 10,
    kPinRequired = 11,
    kWrongPassword = 16,
    kInvalidIndex = 21,
    kMemoryFailure = 23,
    kNoNetwork = 30,
    kIncorrectParameters = 50,
};

enum CmsError : std::uint16_t {
    kMessageNotSupported = 303,
    kInvalidPdu = 304,
    kInvalidText = 305,
    kMessageMemoryFailure = 320,
    kInvalidMessageIndex = 321,
    kMemoryFull = 322,
    kNoNetworkForMessages = 331,
};

// The end of a command that changes what is kept.
constexpr Result ok_if_kept(bool is_kept) { return is_kept ? kOk : cme(kMemoryFailure); }

class Terminal {
  public:
    // Asks for a text: "> ", then everything up to Ctrl-Z. Escape ends it without a call.
    virtual void prompt(std::function<Result(Terminal&, std::string text)> take) = 0;
    virtual void connect() = 0;                   // data mode
    virtual void end(Result result) = 0;          // of a command that waited for the firmware
    virtual void say(std::string_view line) = 0;  // one line of the answer
    virtual std::uint32_t device() const = 0;     // 0 to 4

  protected:
    ~Terminal() = default;
};

struct Command {
    Terminal& terminal;
    at_operation operation;
    std::string_view name;                     // upper case
    std::vector<std::string_view> parameters;  // quotes kept

    bool has(std::size_t i) const { return i < parameters.size() && !parameters[i].empty(); }
    // Nothing when it is left out, is no number or out of range.
    std::optional<std::uint32_t> number(std::size_t i, std::uint32_t least,
                                        std::uint32_t most) const;
    // The same, but `otherwise` when it is left out.
    std::optional<std::uint32_t> number(std::size_t i, std::uint32_t least, std::uint32_t most,
                                        std::uint32_t otherwise) const;
    std::string text(std::size_t i) const;  // without its quotes; empty when it is left out

    [[gnu::format(printf, 2, 3)]] void say(const char* format, ...) const;
};

using RunCommand = Result (*)(const Command& command);

// Null: there is no such command.
RunCommand find_command(std::string_view name);

// The text behind "+CME ERROR: " when texts are wanted.
std::string_view cme_text(std::uint16_t code);

// ---- The rows of the table, by file

// identity.cpp
Result manufacturer(const Command&);
Result model(const Command&);
Result revision(const Command&);
Result serial_number(const Command&);
Result subscriber(const Command&);
Result own_number(const Command&);
Result information(const Command&);
Result pin(const Command&);

// network.cpp
Result functionality(const Command&);
Result operators(const Command&);
Result registered(const Command&);
Result signal_quality(const Command&);
Result attachment(const Command&);
Result clock(const Command&);
Result technologies(const Command&);
Result lte_modes(const Command&);
void network_changed();  // tells the terminals that asked for it

// messages.cpp
Result message_format(const Command&);
Result centre_address(const Command&);
Result new_message_indications(const Command&);
Result preferred_storage(const Command&);
Result list_messages(const Command&);
Result read_stored(const Command&);
Result delete_messages(const Command&);
Result write_stored(const Command&);
Result send_short_message(const Command&);

// contexts.cpp
Result define_context(const Command&);
Result activate_context(const Command&);
Result context_addresses(const Command&);

// settings.cpp
Result error_format(const Command&);
Result character_set(const Command&);
Result plain_setting(const Command&);
Result reset_profile(const Command&);
Result dial(const Command&);

// Writes an unsolicited line to every terminal that is open.
void broadcast(std::string_view line);

}  // namespace modem
