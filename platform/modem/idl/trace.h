// What the modem's processors trace.
#pragma once

#include "platform/modem/idl/service.h"

// clang-format off

enum trace_hardware_operation : std::uint32_t {
    kTraceDisable = 0,
    kTraceEnable = 1,
    kTraceDetectMask = 2,
    kTraceTriggerMask = 3,
    kTraceRegister = 4,
};

PCX_MESSAGE(trace_set_req,
    required(0x01, u32(subsystem)),
    required(0x02, u32(setting)))
PCX_MESSAGE(trace_get_req,
    required(0x01, u32(subsystem)))
PCX_MESSAGE(trace_get_resp,
    result(),
    optional(0x10, u32(setting)))

// Of a software entity or a software event.
PCX_GROUP(trace_numbered_setting,
    u32(number),
    u32(setting))
PCX_MESSAGE(trace_numbered_req,
    required(0x01, u32(subsystem)),
    required(0x02, group(one, trace_numbered_setting)))

PCX_GROUP(trace_hardware_events,
    u32(operation),
    u32(address),
    u32(value))
PCX_MESSAGE(trace_hardware_req,
    required(0x01, u32(subsystem)),
    required(0x02, group(events, trace_hardware_events)))

inline constexpr pcx_idl::Message kTraceMessages[] = {
    pcx_idl::request<0x20, trace_set_req>(),  // processor trace
    pcx_idl::response<0x20>(),
    pcx_idl::request<0x21, trace_get_req>(),
    pcx_idl::response<0x21, trace_get_resp>(),
    pcx_idl::request<0x22, trace_set_req>(),  // software trace
    pcx_idl::response<0x22>(),
    pcx_idl::request<0x23, trace_get_req>(),
    pcx_idl::response<0x23, trace_get_resp>(),
    pcx_idl::request<0x24, trace_numbered_req>(),  // a software entity
    pcx_idl::response<0x24>(),
    pcx_idl::request<0x25, trace_numbered_req>(),
    pcx_idl::response<0x25, trace_get_resp>(),
    pcx_idl::request<0x26, trace_numbered_req>(),  // a software event
    pcx_idl::response<0x26>(),
    pcx_idl::request<0x27, trace_hardware_req>(),
    pcx_idl::response<0x27>(),
};

PCX_SERVICE(pcx_trace_get_service_object, 0xA8, 1, 0, 6, kTraceMessages)
