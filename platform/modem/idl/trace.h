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

enum trace_message_id : std::uint16_t {
    kTraceSetProcessor = 0x20,
    kTraceGetProcessor = 0x21,
    kTraceSetSoftware = 0x22,
    kTraceGetSoftware = 0x23,
    kTraceSetEntity = 0x24,
    kTraceGetEntity = 0x25,
    kTraceSetEvent = 0x26,
    kTraceSetHardwareEvents = 0x27,
};

inline constexpr pcx_idl::Message kTraceMessages[] = {
    pcx_idl::request<kTraceSetProcessor, trace_set_req>(),
    pcx_idl::response<kTraceSetProcessor>(),
    pcx_idl::request<kTraceGetProcessor, trace_get_req>(),
    pcx_idl::response<kTraceGetProcessor, trace_get_resp>(),
    pcx_idl::request<kTraceSetSoftware, trace_set_req>(),
    pcx_idl::response<kTraceSetSoftware>(),
    pcx_idl::request<kTraceGetSoftware, trace_get_req>(),
    pcx_idl::response<kTraceGetSoftware, trace_get_resp>(),
    pcx_idl::request<kTraceSetEntity, trace_numbered_req>(),
    pcx_idl::response<kTraceSetEntity>(),
    pcx_idl::request<kTraceGetEntity, trace_numbered_req>(),
    pcx_idl::response<kTraceGetEntity, trace_get_resp>(),
    pcx_idl::request<kTraceSetEvent, trace_numbered_req>(),
    pcx_idl::response<kTraceSetEvent>(),
    pcx_idl::request<kTraceSetHardwareEvents, trace_hardware_req>(),
    pcx_idl::response<kTraceSetHardwareEvents>(),
};

PCX_SERVICE(kTraceService, pcx_trace_get_service_object, 0xA8, 1, 0, 6, kTraceMessages)
