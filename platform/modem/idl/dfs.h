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

inline constexpr pcx_idl::Message kDfsMessages[] = {
    pcx_idl::request<0x21, dfs_bind_req, 32>(),
    pcx_idl::response<0x21>(),
    pcx_idl::request<0x37, dfs_remove_filters_req, 1024>(),
    pcx_idl::response<0x37>(),
    pcx_idl::request<0x38, dfs_add_filters_req, 44888>(),
    pcx_idl::response<0x38, dfs_add_filters_resp, 3088>(),
};

PCX_SERVICE(pcx_dfs_get_service_object, 0xA1, 1, 11, 6, kDfsMessages)
