#include "dataservices/iot_app/log/log.h"

#include <cstdarg>
#include <cstdio>

#include "core/services/msg/msg.h"

void iotapp_log_msg(const char* file, std::uint32_t line, std::uint32_t level, const char* format,
                    ...) {
    constexpr std::uint16_t kSubsystem = 65;
    char text[512];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    const msg_const_rec site{static_cast<std::uint16_t>(line), kSubsystem, level, "%s", file};
    const std::uint32_t word = reinterpret_cast<std::uint32_t>(text);
    msg_sprintf_nargs(&site, 1, &word);
}
