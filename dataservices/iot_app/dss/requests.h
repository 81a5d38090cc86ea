// The data-call requests of customer modules. Their arguments are those of the calls in dss.h.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/dxi.h"

enum : std::uint32_t {
    kDxiDssInit = dxi::kDataCallIds.first,
    kDxiDssRelease,
    kDxiDssGetHandle,  // and the module's dispatcher
    kDxiDssReleaseHandle,
    kDxiDssSetParameter,
    kDxiDssStart,
    kDxiDssStop,
    kDxiDssGetStatistics,
    kDxiDssResetStatistics,
    kDxiDssGetEndReason,
    kDxiDssGetCallTechnology,
    kDxiDssGetBearer,
    kDxiDssGetDeviceName,
    kDxiDssGetPortName,
    kDxiDssGetAddressCount,
    kDxiDssGetAddresses,
    kDxiDssGetMtu,
    kDxiDssGetAddressOfFamily,
    kDxiDssNipdSend,
    kDxiDssAddFilters,
    kDxiDssRemoveFilters,
    kDxiDssSetTransferStatus,
    kDxiDssGetMtuOfFamily,
};

// A module can use only the handles that it got itself; they are released at its end.
extern const kron_dxi_handler dxi_DSS_Handler;

// For other services that take a handle from a module: it belongs to another one than the caller.
bool dss_is_foreign_handle(std::uint32_t handle);
