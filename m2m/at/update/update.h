// The commands with which a host updates the firmware. They belong to the group of m2m/at/apps:
//
//     init_m2mapps_AT_cmd({register_OTAUPW, register_OTAUP});
#pragma once

#include <cstdint>

#include "m2m/at/task/atptask.h"

// Both are hidden from the list of commands. 1: registered.
int register_OTAUPW(M2MB_ATP_T* parser, const atptask_ctx* group, std::uint32_t flags);  // stores
int register_OTAUP(M2MB_ATP_T* parser, const atptask_ctx* group, std::uint32_t flags);   // installs

namespace at_update {

// Somebody else's package lies where the host's last one was. It is told once, so that the host can
// still install that one.
bool is_sent_package_replaced();

}  // namespace at_update
