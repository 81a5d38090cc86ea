// The buffers of the diagnostic service's transports.
#pragma once

#include <cstdint>

#include "core/memory/dsm/dsm.h"

enum diagdsm_pool : std::uint8_t {
    kDiagdsmHostReceive,
    kDiagdsmHostTransmit,
    kDiagdsmPeripheral,
    kDiagdsmDuplicates1,
    kDiagdsmControlReceive,
    kDiagdsmCommand,
    kDiagdsmCommandReceive,
    kDiagdsmCommandTransmit,
    kDiagdsmDuplicates2,
    kDiagdsmDuplicates3,
    kDiagdsmPools
};

void diagdsm_init();
dsm_pool_mgmt_type& diagdsm_get(diagdsm_pool pool);
std::uint32_t diagdsm_bytes(diagdsm_pool pool);  // all its items together: the marks of its queues
