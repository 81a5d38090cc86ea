// What all of the thermal monitor shares: its logs, results and the kind of chip.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string_view>

#include "core/debugtools/ulog/ulog.h"
#include "platform/log/log.h"

namespace thermal {

inline constexpr int kNotRead = -5;
inline constexpr int kInvalid = -14;  // a device, a client, an operation, or the file's syntax
inline constexpr int kBadValue = -22;
inline constexpr int kBadArguments = -24;

inline constexpr std::uint16_t kPriority = 110;  // of every thread here
inline constexpr std::uint32_t kStackBytes = 4096;
inline constexpr std::size_t kNameLength = 32;

enum LogLevel : unsigned { kError, kInfo, kDebug, kStats };

void create_logs();               // without buffers
int enable_logs(unsigned up_to);  // a level above `kStats` is refused
ULogHandle log_of(LogLevel level);

// Texts must live on.
template <typename... Arguments>
void log(LogLevel level, const char* format, Arguments... arguments) {
    ulog_print(log_of(level), format, arguments...);
}
// What is wrong with the user's file stands in the host log too.
template <typename... Arguments>
void complain(const char* format, Arguments... arguments) {
    log(kError, format, arguments...);
    char line[200];
    std::snprintf(line, sizeof line, format, arguments...);
    log_line("thermal: %s", line);
}
// A copy of a word that lives on, for the logs; "?" when there is no more room.
const char* kept(std::string_view word);

// Logs, and gives `kBadArguments`.
int bad_arguments(const char* function);

std::uint32_t target_id();  // 1 to 6 by the chip's family; 0 for an unknown one

}  // namespace thermal
