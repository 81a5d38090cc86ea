// Satellite positions: the last report is kept for all agents.
#pragma once

#include <cstdint>

#include "m2m/m2mb/gnss/gnss.h"

int brant_lwm2m_utils_gnss_init();  // fails when it is open already
int brant_lwm2m_utils_gnss_deinit();
int brant_lwm2m_utils_gnss_start();  // opens it, too
int brant_lwm2m_utils_gnss_stop();   // and closes it

// Keeps the report, an M2MB_GNSS_POSITION_T. Always 0.
int brant_lwm2m_utils_gnss_cb(M2MB_GNSS_T* handle, std::uint32_t event, std::uint32_t size,
                              const void* report);

// The last report, all zeros before the first; its `third_component` is the speed that follows from
// the other two. The next report overwrites it, so read it before you wait.
int brant_lwm2m_utils_gnss_get_location(const M2MB_GNSS_POSITION_T** out);
