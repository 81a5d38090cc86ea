// The text logs of the USB layers. Any thread or interrupt may write; a line for a log that is not
// made yet is lost.
//
//     HSU_LOG(kBus, "%s, core_index %u", core);  // the first "%s" is the function's name
#pragma once

#include <cstdint>

#include "core/debugtools/err.h"
#include "core/debugtools/ulog/ulog.h"

#define HSU_LOG(type, format, ...) \
    hsu::log_line(hsu::Log::type, format, __func__ __VA_OPT__(, ) __VA_ARGS__)

// For what only a fault of the firmware can make false.
#define HSU_ASSERT(condition)                                          \
    do {                                                               \
        if (!(condition)) ERR_FATAL(__FILE_NAME__, __LINE__, 0, 0, 0); \
    } while (false)

namespace hsu {

enum class Log : std::uint32_t {
    kNetwork0 = 0,  // one for each of 16 network instances
    kBam = 16,
    kBus,
    kData,  // transfers
    kControl,
    kController,
    kSer4,
    kRegisters,  // also PHY, clocks and low power
    kAudio,
    kFailures,
    kEngineering,  // start-up and memory
};

// Where the names of a kind of value begin.
enum class Names : std::uint32_t {
    kNotification = 1,
    kBamEvent = 11,
    kBamState = 21,
    kSpeed = 31,
    kInterface = 36,
    kClock = 61,
    kCore = 65,
    kPowerEvent = 67,
    kStandardRequest = 73,
    kDescriptor = 87,
    kTransfer = 105,
    kControlEvent = 111,
};
const char* name_of(Names base, std::uint32_t value);  // past the last name: fatal

void start_text_logs();  // all but those of the network and audio
void create_log(Log type);
std::uint32_t log_bytes();  // of all that are made

ULogHandle log_handle(Log type);  // an unknown type is fatal

template <typename... Arguments>
void log_line(Log type, const char* format, Arguments... arguments) {
    static_assert(sizeof...(arguments) <= 8);
    HSU_ASSERT(format != nullptr);
    if (const ULogHandle log = log_handle(type)) ulog_print(log, format, arguments...);
}

}  // namespace hsu

void hsu_err_fatal();  // the crash callback
