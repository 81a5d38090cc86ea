// The log of the application framework and of the location services:
//
//     IOTAPP_LOG_SOURCE("iotapp_dam_app_load");
//     ...
//     IOTAPP_LOG(ERROR, "Module name %s failed to open file\n", name);
#pragma once

#include <cstdint>

enum iotapp_log_level : std::uint32_t {
    IOTAPP_LOG_LOW = 1,
    IOTAPP_LOG_MEDIUM = 2,
    IOTAPP_LOG_HIGH = 4,
    IOTAPP_LOG_ERROR = 8,
    IOTAPP_LOG_FATAL = 16,
};

// Once in a file, behind its includes: the name under which its lines appear.
#define IOTAPP_LOG_SOURCE(name) [[maybe_unused]] static constexpr char kIotappLogName[] = name

#define IOTAPP_LOG(level, ...) \
    iotapp_log_msg(kIotappLogName, __LINE__, IOTAPP_LOG_##level, __VA_ARGS__)

// The same for the platform's LwM2M client and what serves it: its lines begin with "LWM2M_LOG: ".
#define LWM2M_LOG(level, ...) \
    lwm2m_log_msg(kIotappLogName, __LINE__, IOTAPP_LOG_##level, __VA_ARGS__)

// One debug message, cut at 511 characters.
[[gnu::format(printf, 4, 5)]] void iotapp_log_msg(const char* file, std::uint32_t line,
                                                  std::uint32_t level, const char* format, ...);
[[gnu::format(printf, 4, 5)]] void lwm2m_log_msg(const char* file, std::uint32_t line,
                                                 std::uint32_t level, const char* format, ...);
