// The log of the location services. A file names itself with IOTAPP_LOG_SOURCE.
//
//     LOC_LOG(ERROR, "Failed to get backoff time, err %d", error);
//
// Lines below HIGH come with every position, so they are put together only when a host wants them.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/log/log.h"

#define LOC_LOG(level, ...)                                                    \
    (loc::is_logged(IOTAPP_LOG_##level)                                        \
         ? loc::log(kIotappLogName, __LINE__, IOTAPP_LOG_##level, __VA_ARGS__) \
         : void())

namespace loc {

// DEBUG_LEVEL and TIMESTAMP of the configuration files.
struct LogSettings {
    std::uint32_t level = 5;      // 0 nothing, 1 and 2 errors, 3 HIGH, 4 MEDIUM, 5 LOW as well
    std::uint32_t timestamp = 0;  // 1: each line begins with the uptime
};
extern LogSettings log_settings;

bool is_logged(iotapp_log_level level);
[[gnu::format(printf, 4, 5)]] void log(const char* file, std::uint32_t line, iotapp_log_level level,
                                       const char* format, ...);

}  // namespace loc
