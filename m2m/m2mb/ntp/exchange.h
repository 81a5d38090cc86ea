// One query, from the server's name to its time. It runs in the caller's task.
#pragma once

#include "m2m/m2mb/ntp/ntp.h"

namespace ntp {

M2MB_NTP_RESULT ask_server(const M2MB_NTP_QUERY_T& query, std::uint8_t cid, M2MB_NTP_TIME_T& time);

}  // namespace ntp
