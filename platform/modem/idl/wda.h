// The format of the data on the links. A setting is answered with every element as it was sent.
#pragma once

#include "platform/modem/idl/endpoint.h"

// clang-format off

PCX_GROUP(wda_limits,
    u32(datagrams),
    u32(size))

#define WDA_DATA_FORMAT                              \
    optional(0x10, u8(qos_format)),                  \
    optional(0x11, u32(link_protocol)),              \
    optional(0x12, u32(uplink_aggregation)),         \
    optional(0x13, u32(downlink_aggregation)),       \
    optional(0x14, group(endpoint, pcx_endpoint)),   \
    optional(0x15, group(uplink, wda_limits)),       \
    optional(0x16, group(downlink, wda_limits)),     \
    optional(0x17, u32(qos_header)),                 \
    optional(0x18, u32(padding)),                    \
    optional(0x19, u8(flow_control))
PCX_MESSAGE(wda_set_data_format_req, WDA_DATA_FORMAT, reserved(18))
PCX_MESSAGE(wda_data_format_resp, result(), WDA_DATA_FORMAT, reserved(10))
#undef WDA_DATA_FORMAT
PCX_MESSAGE(wda_get_data_format_req,
    optional(0x14, group(endpoint, pcx_endpoint)))

PCX_MESSAGE(wda_set_aggregation_req,
    optional(0x10, u8(flow_control)),
    optional(0x11, group(endpoint, pcx_endpoint)))
PCX_MESSAGE(wda_aggregation_resp,
    result(),
    optional(0x10, u8(flow_control)),
    reserved(2))
PCX_MESSAGE(wda_get_aggregation_req,
    optional(0x11, group(endpoint, pcx_endpoint)))

enum wda_message_id : std::uint16_t {
    kWdaSetDataFormat = 0x20,
    kWdaGetDataFormat = 0x21,
    kWdaSetAggregation = 0x2B,
    kWdaGetAggregation = 0x2C,
};

inline constexpr pcx_idl::Message kWdaMessages[] = {
    pcx_idl::request<kWdaSetDataFormat, wda_set_data_format_req, 96>(),
    pcx_idl::response<kWdaSetDataFormat, wda_data_format_resp, 96>(),
    pcx_idl::request<kWdaGetDataFormat, wda_get_data_format_req>(),
    pcx_idl::response<kWdaGetDataFormat, wda_data_format_resp, 96>(),
    pcx_idl::request<kWdaSetAggregation, wda_set_aggregation_req, 12>(),
    pcx_idl::response<kWdaSetAggregation, wda_aggregation_resp, 12>(),
    pcx_idl::request<kWdaGetAggregation, wda_get_aggregation_req>(),
    pcx_idl::response<kWdaGetAggregation, wda_aggregation_resp, 12>(),
};

PCX_SERVICE(kWdaService, pcx_wda_get_service_object, 0x1A, 1, 21, 6, kWdaMessages)
