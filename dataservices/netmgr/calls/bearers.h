// The modem's two descriptions of a bearer, as the one number that clients get. 0 is unknown.
#pragma once

#include <cstdint>

#include "platform/modem/idl/wds.h"

namespace netmgr {

std::uint32_t bearer_number(const wds_extended_bearer& bearer);
std::uint32_t bearer_number(const wds_current_bearer& bearer);

}  // namespace netmgr
