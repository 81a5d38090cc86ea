// What an update tells the host. Lines are cut to 109 characters.
#pragma once

#include <cstdarg>
#include <cstdint>

#include "m2m/fota/package/sha256.h"

struct M2MB_ATP_T;

// ---- "#OTAUP" lines: for the command that has asked for a check, and the log

[[gnu::format(printf, 3, 4)]] void m2mb_fota_urc(std::uint16_t level, int unused,
                                                 const char* format, ...);
void m2mb_fota_urc_digest(std::uint32_t partition, const fota::Digest& digest);

namespace fota {

inline constexpr std::uint16_t kAlwaysReported = 0xFFF0;

// From now on the calling task's lines go to that instance; with a null parser, nowhere.
void report_to(M2MB_ATP_T* parser, std::uint16_t instance);

}  // namespace fota

// ---- "[OTA]" lines: for all ports, while images are installed. Each call blinks the pin.

namespace fota {
enum TraceLevel : std::uint16_t { kOutline = 0, kSteps = 1, kFlashAccess = 2 };
}

// Lines of the levels below `verbose` are shown from now on; before this call, none.
int m2mb_fota_printfInit(std::uint16_t speed, std::uint16_t verbose);
[[gnu::format(printf, 3, 4)]] void m2mb_fota_trace(std::uint16_t level, int unused,
                                                   const char* format, ...);
// 0: the line could not be formatted.
[[gnu::format(printf, 3, 0)]] int m2mb_fota_progress_urc(std::uint16_t level, int unused,
                                                         const char* format, std::va_list values);
void m2mb_fota_progress(int unused, std::uint32_t percent);
