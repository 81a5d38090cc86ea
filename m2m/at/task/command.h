// One AT command, as its handler sees it, and the group that it belongs to:
//
//     Answer tell_id(const Command& command) {
//         if (command.input.type != M2MB_ATP_EXECUTE) return kNotSupported;
//         return command.say("#ID: %s", id);
//     }
//     constexpr easy_at_cmd kCommands[] = {{"#ID", kAlways, serve<tell_id>}};
//     start_group(parser, kCommands);
#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "m2m/at/task/easy_at.h"

namespace at_task {

// How a command ends: true is OK, and false is ERROR.
struct Answer {
    constexpr Answer(std::same_as<bool> auto success)
        : result(success ? M2MB_ATP_OK : M2MB_ATP_ERROR) {}
    constexpr Answer(M2MB_ATP_RESULT result_, std::int32_t code_) : result(result_), code(code_) {}
    bool operator==(const Answer&) const = default;

    std::int32_t result;  // as for `m2mb_atp_release`, also the code
    std::int32_t code = 0;
};
inline constexpr Answer kOk{true}, kError{false};
inline constexpr Answer kNotAllowed{M2MB_ATP_CME_ERROR, 3}, kNotSupported{M2MB_ATP_CME_ERROR, 4};
// The handler has ended the command itself, or will.
inline constexpr Answer kAnswered{M2MB_ATP_NO_RESULT, -2};

inline constexpr std::size_t kLineSize = 1025;

struct Command : easy_at_command {
    const char* name;               // as registered
    const M2MB_ATP_PARAM_T& input;  // not behind a wait: the port may have been started anew

    unsigned count() const { return input.count; }
    // As typed. Null: there is none; an empty one is there.
    char* text(unsigned index) const { return index < count() ? input.parameters[index] : nullptr; }
    bool has(unsigned index) const { return index < count() && *text(index) != '\0'; }
    // Decimal digits, and nothing else. Zeros in front do not count.
    std::optional<std::uint32_t> number(unsigned index, std::uint32_t most = UINT32_MAX) const;
    std::optional<std::uint8_t> digit(unsigned index) const;  // one character
    std::optional<bool> choice(unsigned index) const;         // 0 or 1; left out or empty: 0

    // One line of the answer, shorter than `kLineSize`. Waits for a slow host; false: it has not
    // read for a minute, or there is no port.
    [[gnu::format(printf, 2, 3)]] bool say(const char* format, ...) const;
    bool say_bytes(std::string_view line) const { return atptask_say(instance, line); }
};

// For a handler that has answered `kAnswered`, at any time.
void end(const easy_at_command& command, Answer answer);

// The `atptask_command` of a handler. `kFailure` is what a handler with a plain bool means by
// false.
template <auto kHandler, Answer kFailure = kError>
void serve(M2MB_ATP_T* parser, std::uint16_t instance) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone) return;
    const Command command{{parser, instance}, input->command, *input};
    const auto answer = kHandler(command);
    if constexpr (std::same_as<decltype(answer), const bool>) {
        end(command, answer ? kOk : kFailure);
    } else {
        end(command, answer);
    }
}

inline constexpr std::uint16_t kAlways = M2MB_ATP_WITHOUT_PIN | M2MB_ATP_WITHOUT_SIM;

// With a task of its own, or in that of `group`. Null: without memory, or when a name is taken; the
// others are registered.
atptask_ctx* start_group(M2MB_ATP_T* parser, std::span<const easy_at_cmd> rows,
                         atptask_ctx* group = nullptr);

}  // namespace at_task
