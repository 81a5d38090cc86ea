#include "dataservices/location/task/log.h"

#include <cstdarg>
#include <cstdio>

#include "core/services/msg/msg.h"
#include "core/services/time/time.h"

namespace loc {

LogSettings log_settings;

bool is_logged(iotapp_log_level level) {
    constexpr std::uint16_t kSubsystem = 65;
    if (level >= IOTAPP_LOG_ERROR) return log_settings.level >= 1;
    if (level == IOTAPP_LOG_HIGH) return log_settings.level >= 3;
    return log_settings.level >= (level == IOTAPP_LOG_MEDIUM ? 4 : 5) &&
           msg::is_wanted(kSubsystem, level);
}

void log(const char* file, std::uint32_t line, iotapp_log_level level, const char* format, ...) {
    char text[320];
    int used = 0;
    if (log_settings.timestamp != 0) {
        std::uint64_t ms = 0;
        time_get_uptime_ms(&ms);
        used = std::snprintf(text, sizeof text, "[%llu.%03llu] ", ms / 1000, ms % 1000);
    }
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text + used, sizeof text - used, format, arguments);
    va_end(arguments);
    iotapp_log_msg(file, line, level, "%s", text);
}

}  // namespace loc
