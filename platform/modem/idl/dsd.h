// Which data system the module prefers at the moment.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

PCX_GROUP(dsd_system,
    u32(technology),  // 0 3GPP
    u32(rat),         // 1 WCDMA, 2 GSM, 3 LTE
    u64(so_mask))     // 0x2000: TDD

// The first one is the preferred.
#define DSD_SYSTEM_STATUS optional(0x10, list(systems, dsd_system, 15))
PCX_MESSAGE(dsd_system_status_resp, result(), DSD_SYSTEM_STATUS)
PCX_MESSAGE(dsd_system_status_ind, DSD_SYSTEM_STATUS)
#undef DSD_SYSTEM_STATUS

PCX_MESSAGE(dsd_register_req,
    optional(0x10, u8(system_status)))

enum dsd_message_id : std::uint16_t {
    kDsdGetSystemStatus = 36,
    kDsdRegister = 37,
    kDsdSystemStatus = 38,
};

inline constexpr pcx_idl::Message kDsdMessages[] = {
    pcx_idl::request<kDsdGetSystemStatus>(),
    pcx_idl::response<kDsdGetSystemStatus, dsd_system_status_resp>(),
    pcx_idl::request<kDsdRegister, dsd_register_req>(),
    pcx_idl::response<kDsdRegister>(),
    pcx_idl::indication<kDsdSystemStatus, dsd_system_status_ind>(),
};

PCX_SERVICE(kDsdService, dsd_pcx_get_service_object, 0xA3, 1, 23, 6, kDsdMessages)
