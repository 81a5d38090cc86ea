// What the files of this folder know of each other.
#pragma once

#include <cstring>
#include <span>

#include "dataservices/netservice/ssl/ssl.h"
#include "m2m/fota/api/downloads.h"

namespace fota {

inline constexpr std::uint32_t kDownloadPriority = 230;
inline constexpr std::uint32_t kStartDelayMs = 5000, kRetryDelayMs = 5000;
// In the middle of a package. Behind it the server may have restarted or moved, which nobody tells
// a client that only receives, so the rest is asked for over a new connection.
inline constexpr std::uint32_t kLongestSilenceMs = 90'000;

int m2mb_fota_http_start(const Download& download, M2MB_OS_TASK_T** slot);
int m2mb_fota_ftp_task_create(const Download& download, M2MB_OS_TASK_T** slot);

// Fills the zeroed `config`, and gives the object the root certificate when the server is to be
// checked. False: what is asked for cannot be done.
[[nodiscard]] bool m2mb_fota_http_set_ssl_config(const M2MB_FOTA_HTTP_T& where, ssl_obj_hndl object,
                                                 ssl_config& config);

std::span<const std::uint8_t> built_in_root();  // DER

inline void sleep_for(std::uint32_t ms) { m2mb_os_taskSleep(m2mb_os_ms2ticks(ms)); }

template <std::size_t kSize>
bool has_end(const char (&text)[kSize]) {
    return std::memchr(text, '\0', kSize) != nullptr;
}

}  // namespace fota
