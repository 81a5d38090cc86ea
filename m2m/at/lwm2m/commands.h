// Inside the group: what its commands share.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "m2m/at/lwm2m/link.h"
#include "m2m/m2mb/atp/atp.h"

namespace at_lwm2m {

// The final result: OK, or the code of +CME ERROR.
enum Outcome : std::int32_t { kOk = 0, kNotAllowed = 3, kNotSupported = 4 };
constexpr Outcome ok_if(bool success) { return success ? kOk : kNotAllowed; }

inline constexpr std::size_t kLineSize = 1025;

struct Command {
    M2MB_ATP_T* parser;
    std::uint16_t instance;
    const char* name;
    const M2MB_ATP_PARAM_T& input;  // not behind a wait: the port may have been started anew
    Link& link;

    unsigned count() const { return input.count; }
    bool has(unsigned index) const;  // and it is not empty
    char* text(unsigned index) const { return index < count() ? input.parameters[index] : nullptr; }
    // Decimal digits, and nothing else. Zeros in front do not count.
    std::optional<std::uint32_t> number(unsigned index, std::uint32_t most) const;
    std::optional<std::uint8_t> digit(unsigned index) const;  // one character
    // In place. Null: a quote or an escape is not whole.
    char* unquoted(unsigned index) const;

    Outcome say_bytes(std::string_view line) const;
    [[gnu::format(printf, 2, 3)]] Outcome say(const char* format, ...) const;
    Outcome unserved() const;  // a form that the command does not have
};

void serve_modem_commands();

}  // namespace at_lwm2m

at_lwm2m::Outcome atlwm2mENACallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mACKCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mSTATCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mSTSCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mMONCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mNEWINSTCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mREADCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mWRITECallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mEXECCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mSETCallback(const at_lwm2m::Command& command);
at_lwm2m::Outcome atlwm2mGETCallback(const at_lwm2m::Command& command);
