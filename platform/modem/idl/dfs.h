// Filters for exceptional uplink data.
#pragma once

#include "platform/modem/idl/endpoint.h"

// clang-format off

PCX_MESSAGE(dfs_bind_req,
    optional(0x10, u32(family)),  // 4 or 6
    optional(0x11, group(endpoint, pcx_endpoint)),
    optional(0x12, u8(mux_id)),
    reserved(10))

// The caller's own lists; the modem does not look into them.
PCX_MESSAGE(dfs_remove_filters_req,
    required(0x01, bytes(filters, 1020)))
PCX_MESSAGE(dfs_add_filters_req,
    required(0x01, bytes(filters, 44884)))
PCX_MESSAGE(dfs_add_filters_resp,
    result(),
    required(0x01, u32(accepted)),
    reserved(3076))

enum dfs_message_id : std::uint16_t {
    kDfsBind = 0x21,
    kDfsRemoveFilters = 0x37,
    kDfsAddFilters = 0x38,
};

inline constexpr pcx_idl::Message kDfsMessages[] = {
    pcx_idl::request<kDfsBind, dfs_bind_req, 32>(),
    pcx_idl::response<kDfsBind>(),
    pcx_idl::request<kDfsRemoveFilters, dfs_remove_filters_req, 1024>(),
    pcx_idl::response<kDfsRemoveFilters>(),
    pcx_idl::request<kDfsAddFilters, dfs_add_filters_req, 44888>(),
    pcx_idl::response<kDfsAddFilters, dfs_add_filters_resp, 3088>(),
};

PCX_SERVICE(kDfsService, pcx_dfs_get_service_object, 0xA1, 1, 11, 6, kDfsMessages)
