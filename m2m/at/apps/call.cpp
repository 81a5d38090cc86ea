#include "m2m/at/apps/call.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "m2m/at/task/atptask.h"
#include "m2m/m2mb/os/os.h"

namespace at_apps {

const M2MB_ATP_PARAM_T* input_of(M2MB_ATP_T* parser, std::uint16_t instance,
                                 std::string_view name) {
    M2MB_ATP_PARAM_T* input = nullptr;
    if (m2mb_atp_get_input_data(parser, instance, &input) != m2mb::kDone) return nullptr;
    return input->command == name ? input : nullptr;
}

void sleep_ms(std::uint32_t ms) { m2mb_os_taskSleep(m2mb_os_ms2ticks(ms)); }

bool send_line(const Call& call, std::string_view line) { return atptask_say(call.instance, line); }

bool say(const Call& call, const char* format, ...) {
    char line[160];
    va_list values;
    va_start(values, format);
    std::vsnprintf(line, sizeof line, format, values);
    va_end(values);
    return send_line(call, line);
}

void finish(M2MB_ATP_T* parser, std::uint16_t instance, bool success) {
    m2mb_atp_release(parser, instance, success ? M2MB_ATP_OK : M2MB_ATP_ERROR, 0);
}

std::optional<std::uint32_t> number(std::string_view text, std::uint32_t most) {
    std::uint32_t value = 0;
    const char* const end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, value);
    if (read.ec != std::errc{} || read.ptr != end || value > most) return {};
    return value;
}

char* delete_quote_from_file(char* name) {
    *std::remove(name, name + std::strlen(name), '"') = '\0';
    return name;
}

}  // namespace at_apps
