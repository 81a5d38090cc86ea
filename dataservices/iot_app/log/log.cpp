/*
 * Formats a log line into a buffer on the stack and hands it to the platform's debug messages as
 * one string argument, with the file name, the line and the level describing its origin.
 */
#include "dataservices/iot_app/log/log.h"

#include <cstdarg>
#include <cstdio>

#include "core/services/msg/msg.h"

namespace {

constexpr std::uint16_t kSubsystem = 65;

// The site's own format takes the finished text.
void send(const msg_const_rec& site, const char* format, std::va_list arguments) {
    char text[512];
    std::vsnprintf(text, sizeof text, format, arguments);
    // The text travels as a 32-bit address, which is valid only until this function returns.
    const std::uint32_t word = reinterpret_cast<std::uint32_t>(text);
    msg_sprintf_nargs(&site, 1, &word);
}

}  // namespace

void iotapp_log_msg(const char* file, std::uint32_t line, std::uint32_t level, const char* format,
                    ...) {
    std::va_list arguments;
    va_start(arguments, format);
    // Only the low 16 bits of the line number are kept.
    send({static_cast<std::uint16_t>(line), kSubsystem, level, "%s", file}, format, arguments);
    va_end(arguments);
}

void lwm2m_log_msg(const char* file, std::uint32_t line, std::uint32_t level, const char* format,
                   ...) {
    std::va_list arguments;
    va_start(arguments, format);
    send({static_cast<std::uint16_t>(line), kSubsystem, level, "LWM2M_LOG: %s", file}, format,
         arguments);
    va_end(arguments);
}
