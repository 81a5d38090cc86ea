#include "m2m/at/task/command.h"

#include <cstdarg>
#include <cstdio>

namespace at_task {

std::optional<std::uint32_t> Command::number(unsigned index, std::uint32_t most) const {
    std::uint32_t value = 0;
    if (easy_at_str_to_uint(text(index), &value) != 0 || value > most) return std::nullopt;
    return value;
}

std::optional<std::uint8_t> Command::digit(unsigned index) const {
    if (!has(index) || text(index)[1] != '\0') return std::nullopt;
    return number(index);
}

std::optional<bool> Command::choice(unsigned index) const {
    if (!has(index)) return false;
    const auto value = digit(index);
    if (!value || *value > 1) return std::nullopt;
    return *value == 1;
}

bool Command::say(const char* format, ...) const {
    char line[kLineSize];
    std::va_list values;
    va_start(values, format);
    std::vsnprintf(line, sizeof line, format, values);
    va_end(values);
    return say_bytes(line);
}

void end(const easy_at_command& command, Answer answer) {
    if (answer == kAnswered) return;
    m2mb_atp_release(command.parser, command.instance, answer.result, answer.code);
}

atptask_ctx* start_group(M2MB_ATP_T* parser, std::span<const easy_at_cmd> rows,
                         atptask_ctx* group) {
    if (group == nullptr && atptask_init(&group) != m2mb::kDone) return nullptr;
    bool has_all = true;
    for (const easy_at_cmd& row : rows) {
        has_all &= atptask_cmd_register(parser, row.name, row.flags, row.command, nullptr, group) ==
                   m2mb::kDone;
    }
    return has_all ? group : nullptr;
}

}  // namespace at_task
