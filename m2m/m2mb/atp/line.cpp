#include "m2m/m2mb/atp/line.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "m2m/m2mb/atp/modem_parser.h"
#include "m2m/m2mb/atp/questions.h"
#include "m2m/m2mb/atp/results.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace atp {
namespace {

constexpr std::uint32_t kLongestName = 1024;  // and the longest text for the modem
constexpr std::string_view kBlanks = " ";

void (*command_came)();

enum Fault : std::int32_t {
    kNone = 0,
    kNoName = -1,
    kNameTooLong = -2,
    kBadOperator = -3,
    kNoValue = -4,
    kOpenQuotes = -5,
    kTextBehind = -6,
    kTooLongForModem = -7,
    kModemRefused = -8,
};

constexpr bool is_name_character(char c) {
    return c == '!' || c == '%' || (c >= '-' && c <= ':') || (c >= 'A' && c <= 'Z') || c == '_' ||
           (c >= 'a' && c <= 'z');
}
constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_value_character(char c) {
    return is_digit(c) || c == ' ' || c == '=' || c == '?';
}

std::string_view rest_of(const M2MB_ATP_INSTANCE_T& instance) {
    return instance.current_line().substr(instance.position);
}

void skip(M2MB_ATP_INSTANCE_T& instance, std::string_view characters) {
    const std::string_view rest = rest_of(instance);
    instance.position += std::min(rest.find_first_not_of(characters), rest.size());
}

template <typename Wanted>
std::string_view take_while(M2MB_ATP_INSTANCE_T& instance, Wanted wanted) {
    const std::string_view rest = rest_of(instance);
    const auto end = std::ranges::find_if_not(rest, wanted);
    const auto length = static_cast<std::uint32_t>(end - rest.begin());
    instance.position += length;
    return rest.substr(0, length);
}

// Up to the next semicolon outside of quotes.
std::string_view take_text(M2MB_ATP_INSTANCE_T& instance, bool* quotes_open) {
    *quotes_open = false;
    return take_while(instance, [=](char c) {
        if (c == '"') *quotes_open = !*quotes_open;
        return c != ';' || *quotes_open;
    });
}

// ---- Names

struct Name {
    std::string_view text() const { return {upper_case, length}; }
    void add(std::string_view part) {
        const std::size_t taken = std::min(part.size(), sizeof upper_case - length);
        std::transform(part.begin(), part.begin() + taken, upper_case + length, to_upper);
        length += taken;
    }

    char upper_case[kLongestName + 1];  // one more character tells that there were too many
    std::size_t length = 0;
    bool is_extended = false;
};

// At least one character is left.
Fault take_name(M2MB_ATP_INSTANCE_T& instance, Name& name) {
    const std::string_view first = rest_of(instance).substr(0, 1);
    ++instance.position;
    name.length = 0;
    name.add(first);
    name.is_extended = std::string_view("+$^*#").find(first) != std::string_view::npos;
    if (name.is_extended) {
        skip(instance, kBlanks);
        const std::string_view characters = take_while(instance, is_name_character);
        if (characters.empty()) return kNoName;
        name.add(characters);
        if (name.length > kLongestName) return kNameTooLong;
    } else if (std::string_view("&%\\").find(first) != std::string_view::npos) {
        if (rest_of(instance).empty()) return kNoName;
        name.add(rest_of(instance).substr(0, 1));
        ++instance.position;
    }
    return kNone;
}

// ---- Values of a registered command

// Blanks between the characters count for nothing.
Fault take_operator(M2MB_ATP_INSTANCE_T& instance, M2MB_ATP_TYPE* type) {
    const std::string_view typed =
        take_while(instance, [](char c) { return c == ' ' || c == '=' || c == '?'; });
    char signs[2];
    std::size_t count = 0;
    for (const char c : typed) {
        if (c == ' ') continue;
        if (count == 2) return kBadOperator;
        signs[count++] = c;
    }
    constexpr struct {
        std::string_view signs;
        M2MB_ATP_TYPE type;
    } kOperators[] = {
        {"", M2MB_ATP_EXECUTE}, {"=", M2MB_ATP_SET}, {"?", M2MB_ATP_READ}, {"=?", M2MB_ATP_TEST}};
    for (const auto& one : kOperators) {
        if (one.signs != std::string_view(signs, count)) continue;
        *type = one.type;
        return kNone;
    }
    return kBadOperator;
}

void keep_text(M2MB_ATP_INSTANCE_T& instance, std::string_view text) {
    std::ranges::copy(text, instance.text.begin());
    instance.text[text.size()] = '\0';
    instance.input.length = static_cast<std::uint16_t>(text.size());
}

// At each comma outside of quotes. The last parameter keeps what is too much.
void split_parameters(M2MB_ATP_INSTANCE_T& instance, std::string_view text) {
    std::ranges::copy(text, instance.split.begin());
    instance.split[text.size()] = '\0';
    bool quoted = false;
    std::uint16_t count = 0;
    instance.parameters[count++] = instance.split.data();
    for (std::size_t i = 0; i < text.size() && count < kMostParameters; ++i) {
        if (text[i] == '"') quoted = !quoted;
        if (text[i] != ',' || quoted) continue;
        instance.split[i] = '\0';
        instance.parameters[count++] = &instance.split[i + 1];
    }
    instance.input.count = count;
}

Fault take_value(M2MB_ATP_INSTANCE_T& instance, const M2MB_ATP_CMD_T& command) {
    bool quotes_open;
    const std::string_view text = take_text(instance, &quotes_open);
    if (quotes_open) return kOpenQuotes;
    if (text.empty()) {
        const bool may_be_empty =
            command.name[0] == '#' || (command.flags & M2MB_ATP_EMPTY_VALUE) != 0;
        if (!may_be_empty) return kNoValue;
        instance.input.type = M2MB_ATP_SET_EMPTY;
        return kNone;
    }
    keep_text(instance, text);
    split_parameters(instance, text);
    return kNone;
}

Fault take_extended(M2MB_ATP_INSTANCE_T& instance, const M2MB_ATP_CMD_T& command) {
    M2MB_ATP_TYPE type;
    if (const Fault fault = take_operator(instance, &type); fault != kNone) return fault;
    instance.input.type = type;
    if (type == M2MB_ATP_SET) return take_value(instance, command);
    const std::string_view rest = rest_of(instance);
    return rest.empty() || rest[0] == ';' ? kNone : kTextBehind;
}

// "E1V1" are two commands.
void take_number(M2MB_ATP_INSTANCE_T& instance) {
    const std::string_view digits = take_while(instance, is_digit);
    if (digits.empty()) return;
    keep_text(instance, digits);
    split_parameters(instance, digits);
}

// ---- Running

// False: the SIM does not allow it, and the host was told.
bool pass_sim(M2MB_ATP_INSTANCE_T& instance, const M2MB_ATP_CMD_T& command) {
    constexpr std::int32_t kNotInserted = 10, kPinRequired = 11;
    constexpr std::uint32_t kAlways = M2MB_ATP_WITHOUT_SIM | M2MB_ATP_WITHOUT_PIN;
    if ((command.flags & kAlways) == kAlways) return true;
    SimState sim;
    if (!read_sim_state(&sim)) return true;
    std::int32_t error = 0;
    if (!sim.present && (command.flags & M2MB_ATP_WITHOUT_SIM) == 0) {
        error = kNotInserted;
    } else if (sim.needs_pin && (command.flags & M2MB_ATP_WITHOUT_PIN) == 0) {
        error = kPinRequired;
    }
    if (error == 0) return true;
    m2mb_atp_send_message(instance, M2MB_ATP_CME_ERROR, error, nullptr);
    return false;
}

// From now on the command may be deregistered at any time.
void adopt(M2MB_ATP_INSTANCE_T& instance, M2MB_ATP_CMD_T* command) {
    ++command->users;
    let_go(instance.command);
    instance.command = command;
    instance.input = {.command = command->name,
                      .type = M2MB_ATP_EXECUTE,
                      .length = 0,
                      .text = instance.text.data(),
                      .count = 0,
                      .parameters = instance.parameters.data()};
}

void call(const M2MB_ATP_INSTANCE_T& instance, const M2MB_ATP_CMD_T& command) {
    const std::uint32_t number = instance.number;
    command.callback(command.owner, M2MB_ATP_COMMAND, sizeof number, &number, command.user_data);
}

// Of a letter, or "&" or "\" and another. What is dialled ends only with the line, and the modem
// may have whole names behind other signs.
bool is_basic(const Name& name) {
    const char first = name.upper_case[0];
    return (first >= 'A' && first <= 'Z' && first != 'D') || first == '&' || first == '\\';
}

// Basic commands need no semicolon between them, so one of ours may stand behind the modem's. Where
// it begins; nothing: the rest is the modem's, and its last name is in `name`. The position is
// behind the first name.
std::optional<std::uint32_t> find_own_command(M2MB_ATP_INSTANCE_T& instance, Name& name) {
    while (is_basic(name)) {
        take_while(instance, is_value_character);
        const std::uint32_t begin = instance.position;
        if (rest_of(instance).empty() || rest_of(instance)[0] == ';') break;
        if (take_name(instance, name) != kNone) break;
        if (find_command(name.text()) != nullptr) return begin;
    }
    return {};
}

Fault forward_text(M2MB_ATP_INSTANCE_T& instance, std::uint32_t begin, Name& name) {
    const auto own = find_own_command(instance, name);
    instance.position = begin;
    bool quotes_open;
    std::string_view text = take_text(instance, &quotes_open);
    if (own) {
        text = text.substr(0, *own - begin);
        instance.position = *own;
    } else if (name.text() == "D" && !rest_of(instance).empty()) {
        // Without its semicolon a telephone call is one for data.
        text = {text.data(), text.size() + 1};
    }
    if (text.size() > kLongestName) return kTooLongForModem;
    return forward_command(instance.number, text) ? kNone : kModemRefused;
}

Answer report(M2MB_ATP_INSTANCE_T& instance, Fault fault) {
    if (fault == kNone) return Answer::kRunning;
    TRACE(DEBUG, "AT Parser Debug Inst:%u State:%u OldState:%u Pos:%u Val:%d",
          unsigned(instance.number), unsigned(instance.state), unsigned(instance.old_state),
          unsigned(instance.position), int(fault));
    m2mb_atp_send_message(instance, M2MB_ATP_ERROR, 0, nullptr);
    return Answer::kAbort;
}

}  // namespace

Answer start_next_command(M2MB_ATP_INSTANCE_T& instance) {
    instance.response_started = instance.text_sent = false;
    skip(instance, " ;");
    if (rest_of(instance).empty()) return Answer::kEndOfLine;
    instance.suppress_final = false;
    if (command_came != nullptr) command_came();

    const std::uint32_t begin = instance.position;
    static Name name;  // there is one task that reads lines
    if (const Fault fault = take_name(instance, name); fault != kNone) {
        return report(instance, fault);
    }
    // The last one of a deaf port hangs. Parameters may be a PIN.
    TRACE(LOG, "AT instance %u starts %.*s", unsigned(instance.number), int(name.length),
          name.upper_case);
    M2MB_ATP_CMD_T* command = find_command(name.text());
    if (command == nullptr) return report(instance, forward_text(instance, begin, name));

    adopt(instance, command);
    if (!pass_sim(instance, *command)) return Answer::kAbort;
    if (name.is_extended) {
        const Fault fault = take_extended(instance, *command);
        if (fault != kNone) return report(instance, fault);
    } else {
        take_number(instance);
    }
    call(instance, *command);
    return Answer::kRunning;
}

bool has_next_command(const M2MB_ATP_INSTANCE_T& instance) {
    return rest_of(instance).find_first_not_of(" ;") != std::string_view::npos;
}

void register_activity(void (*came)()) { command_came = came; }

}  // namespace atp
