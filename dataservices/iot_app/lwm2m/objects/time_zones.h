// The name that the Device object gives to an offset from UTC.
#pragma once

#include <string_view>

namespace lwm2m_client {

const char* find_time_zone(std::string_view offset, bool is_daylight_saving);  // "-03:30"; or null

}  // namespace lwm2m_client
