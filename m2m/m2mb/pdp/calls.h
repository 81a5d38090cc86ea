// What contexts with and without IP do alike to start their data calls.
#pragma once

#include <cstdint>

#include "dataservices/iot_app/dss/dss.h"

void _m2mb_init_dss();  // before the first call of the data service

namespace pdp {

inline constexpr std::uint8_t kSlots = 20;  // one for each cid from 0

// False when the parameter is refused. An empty text is left out, as a new call has none.
bool set_number(dss_handle call, dss_parameter parameter, std::int32_t value);
bool set_text(dss_handle call, dss_parameter parameter, const char* text);

}  // namespace pdp
